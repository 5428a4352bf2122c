/*
 * Turns a benchmark into a profile that names the fastest way to run speech models, and reads and
 * stores that profile for components. An application that offers its own storage for profiles is
 * used in place of the page's settings. What is read passes a check of its shape first, and
 * anything else counts as never measured.
 */
import { useEffect, useState } from 'react'
import { isVoiceBenchmarkRecord, type VoiceBenchmarkRecord } from '#common/records/speech-model.ts'
import { whisperWasmDtype } from '#contract/voice-models/whisper.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import type { GpuBenchmark } from '#ui/voice/workers/messages.ts'

/** How fast this machine's graphics processor runs speech models. */
export type GpuProfile = VoiceBenchmarkRecord

const settingKey = 'voice.gpuProfile'

/**
 * Picks the candidate with the least time per second of audio: of 40 and 25 ms, the one with 25.
 * Without candidates the profile falls back to `wasm`. The sort works on a copy, so the candidates
 * keep their order.
 */
export function profileOf({ candidates, ...benchmark }: GpuBenchmark, benchmarkedAt: number): GpuProfile {
  const [fastest] = candidates.toSorted((one, other) => one.msPerSecondOfAudio - other.msPerSecondOfAudio)
  const { backend, dtype } = fastest ?? { backend: 'wasm', dtype: whisperWasmDtype }
  return { ...benchmark, candidates: [...candidates], backend, dtype, benchmarkedAt }
}

/** The stored profile; undefined while it is being read, null when this machine was never measured. */
export function useGpuProfile(): GpuProfile | null | undefined {
  const runtime = getHostBridge()?.voiceRuntime
  const [fromHost, setFromHost] = useState<GpuProfile | null>()
  const { value } = useAppSetting(settingKey)
  useEffect(() => {
    // A failed read gives null and not undefined, or the profile would seem to be loading forever.
    const ask = () =>
      runtime?.getGpuProfile?.().then(
        (profile) => setFromHost(isVoiceBenchmarkRecord(profile) ? profile : null),
        () => setFromHost(null),
      )
    void ask()
    // The answered function becomes the effect's cleanup, which ends the subscription.
    return runtime?.onGpuProfileChanged?.(() => void ask())
  }, [runtime])
  if (runtime?.getGpuProfile) return fromHost
  return isVoiceBenchmarkRecord(value) ? value : null
}

/** Answers a function that stores a profile where `useGpuProfile` reads it. */
export function useSaveGpuProfile(): (profile: GpuProfile) => Promise<unknown> {
  const { mutateAsync } = useSetSetting()
  return async (profile) => {
    // The bridge is looked up when a profile is saved, not when the component renders.
    const runtime = getHostBridge()?.voiceRuntime
    return runtime?.setGpuProfile
      ? runtime.setGpuProfile(profile)
      : mutateAsync({ key: settingKey, value: JSON.stringify(profile) })
  }
}
