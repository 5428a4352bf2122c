import type { QwenEngine, QwenVariant } from '#contract/voice-models/engines.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import type { ParakeetState, QwenState } from './choose-engine.ts'
import { probeSpeechGpu, type GpuProbeResult } from './gpu-probe.ts'
import { bytesOfUpdate, findInstalledCopy, modelEngines, newestCopy, type ModelEngine } from './model-copies.ts'

export interface QwenModelStatus {
  readiness: 'unsupported' | 'gpu-unresponsive' | 'absent' | 'ready'
  /** The size of the available update; null when the newest copy is installed, or none is. */
  updateBytes: number | null
  downloadVariant: QwenVariant | null
  installedVariant: QwenVariant | null
}

export async function readQwenModelStatus(engine: QwenEngine): Promise<QwenModelStatus> {
  const gpu = await probeSpeechGpu()
  const unknown = { updateBytes: null, downloadVariant: null, installedVariant: null }
  if (gpu === 'unsupported' || gpu === 'gpu-unresponsive') return { ...unknown, readiness: gpu }
  const installed = await findInstalledCopy(engine)
  if (!installed) return { ...unknown, readiness: 'absent', downloadVariant: gpu }
  const newest = newestCopy(engine, gpu)
  return {
    readiness: 'ready',
    updateBytes: installed.revision === newest.revision ? null : await bytesOfUpdate(newest),
    downloadVariant: gpu,
    installedVariant: installed.variant,
  }
}

interface ModelStates {
  qwen: Readonly<Record<QwenEngine, Omit<QwenModelStatus, 'readiness'> & { readiness: QwenState }>>
  parakeet: ParakeetState
}

const unread = { readiness: 'checking', updateBytes: null, downloadVariant: null, installedVariant: null } as const

/** The models' states on this page, for all components that show them. */
export const modelStates = createPageValue<ModelStates>({
  qwen: { 'qwen3-asr-0.6b': unread, 'qwen3-asr-1.7b': unread },
  parakeet: 'checking',
})

/** Waiting times before a status that couldn't be read is read again. The last one repeats. */
const retryMs = [2000, 10_000, 60_000]
const lastReads = new Map<ModelEngine, object>()
const failures = new Map<ModelEngine, number>()

/** Reads an engine's status again, and publishes it only if it has changed. */
async function refresh<Status>(engine: ModelEngine, read: () => Promise<Status>, set: (status: Status | null) => void) {
  const token = {}
  lastReads.set(engine, token)
  const status = await read().catch(() => null)
  if (lastReads.get(engine) !== token) return
  set(status)
  if (status !== null) return void failures.delete(engine)
  const count = failures.get(engine) ?? 0
  failures.set(engine, count + 1)
  setTimeout(
    () => {
      if (lastReads.get(engine) === token) void refresh(engine, read, set)
    },
    retryMs[Math.min(count, retryMs.length - 1)],
  )
}

export const refreshQwenStatus = (engine: QwenEngine): Promise<void> =>
  refresh(
    engine,
    () => readQwenModelStatus(engine),
    (status) => {
      const now = modelStates.read()
      const next = status ?? { ...unread, readiness: 'unreadable' as const }
      if (JSON.stringify(now.qwen[engine]) === JSON.stringify(next)) return
      modelStates.set({ ...now, qwen: { ...now.qwen, [engine]: next } })
    },
  )

const needsHalfPrecision = (gpu: GpuProbeResult) => gpu !== 'q4f16'

export const refreshParakeetStatus = (): Promise<void> =>
  refresh(
    'parakeet',
    async (): Promise<ParakeetState> => {
      if (needsHalfPrecision(await probeSpeechGpu())) return 'unsupported'
      return (await findInstalledCopy('parakeet')) ? 'ready' : 'absent'
    },
    (status) => {
      const parakeet = status ?? 'absent'
      if (modelStates.read().parakeet !== parakeet) modelStates.set({ ...modelStates.read(), parakeet })
    },
  )

export const refreshModel = (engine: ModelEngine): Promise<void> =>
  engine === 'parakeet' ? refreshParakeetStatus() : refreshQwenStatus(engine)

/** Probes the graphics processor again: it may have been busy the last time. */
export async function checkGpuAgain(): Promise<void> {
  // The graphics processor is probed before the models are read: their own probes would overtake each other, and an
  // overtaken one answers with what was known before.
  await probeSpeechGpu()
  await Promise.all(modelEngines.map(refreshModel))
}
