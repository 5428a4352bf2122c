/*
 * Routes voice requests from pages to a `VoiceRuntime` and announces changes to the windows. Reads
 * go straight through. Setting or clearing the active model and setting the GPU profile first wait
 * for the runtime, then send an event that doesn't carry the new value, so a page has to ask
 * again. What a page sends is untyped: the model descriptor to delete and the GPU profile are
 * rebuilt field by field, but the types of those fields aren't checked, so they stay unknown.
 */
import { recordOf } from '#common/json/read.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { NativeChannels } from './channels.ts'

/** How fast speech models run on one graphics processor. */
export interface GpuProfile {
  fingerprint: { vendor: unknown; architecture: unknown; device: unknown }
  backend: unknown
  dtype: unknown
  tinyMsPerSecondOfAudio: unknown
  benchmarkedAt: unknown
  candidates: { dtype: unknown; backend: unknown; msPerSecondOfAudio: unknown }[]
}

/** Speech models that run on this computer. */
export interface VoiceRuntime {
  ensureVadRuntime(): Promise<unknown>
  getActiveModel(): unknown
  setActiveModel(model: unknown): Promise<unknown>
  clearActiveModel(): Promise<unknown>
  deleteModel(descriptor: unknown): Promise<unknown>
  getGpuProfile(): unknown
  setGpuProfile(profile: GpuProfile): Promise<unknown>
  /** Takes over what an earlier version kept among the settings. */
  migrateGpuProfile(stored: unknown): Promise<unknown>
  /** Answers with a file of a speech model. */
  serveModelFile(request: Request): Promise<Response>
}

/** `tellPages` reaches every window. They read anew what has changed. */
export function createVoiceRuntimeChannels(runtime: VoiceRuntime, tellPages: (event: string) => void): NativeChannels {
  // The event goes out after the change has settled, so a window that reads at once doesn't read
  // ahead of it. If the change rejects, the await throws, no event is sent and the caller gets the
  // error.
  const thenTell = async <Answer>(change: Promise<Answer>, event: string) => {
    const answer = await change
    tellPages(event)
    return answer
  }
  const { voiceModelChanged, voiceGpuProfileChanged } = windowEvents
  return {
    'native:voice-runtime:ensure-vad': () => runtime.ensureVadRuntime(),
    'native:voice-runtime:get-active-model': () => runtime.getActiveModel(),
    'native:voice-runtime:set-active-model': (_page, model) =>
      thenTell(runtime.setActiveModel(model), voiceModelChanged),
    'native:voice-runtime:clear-active-model': () => thenTell(runtime.clearActiveModel(), voiceModelChanged),
    'native:voice-runtime:delete-model': (_page, given) => {
      const { size, modelId, revision, downloadedAt } = recordOf(given) ?? {}
      return runtime.deleteModel({ size, modelId, revision, downloadedAt })
    },
    'native:voice-runtime:get-gpu-profile': () => runtime.getGpuProfile(),
    'native:voice-runtime:set-gpu-profile': (_page, profile) =>
      thenTell(runtime.setGpuProfile(copyGpuProfile(profile)), voiceGpuProfileChanged),
  }
}

/** The profile's known fields and no others, whatever the page sent along. */
export function copyGpuProfile(value: unknown): GpuProfile {
  const profile = recordOf(value) ?? {}
  const { vendor, architecture, device } = recordOf(profile.fingerprint) ?? {}
  // Anything but an array counts as no candidates, so the map below can't throw on it.
  const candidates = Array.isArray(profile.candidates) ? profile.candidates : []
  return {
    fingerprint: { vendor, architecture, device },
    backend: profile.backend,
    dtype: profile.dtype,
    tinyMsPerSecondOfAudio: profile.tinyMsPerSecondOfAudio,
    benchmarkedAt: profile.benchmarkedAt,
    candidates: candidates.map((each) => {
      // An entry that isn't an object keeps its place with three undefined fields, so two entries
      // given are two entries returned.
      const { dtype, backend, msPerSecondOfAudio } = recordOf(each) ?? {}
      return { dtype, backend, msPerSecondOfAudio }
    }),
  }
}
