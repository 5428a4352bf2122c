import type { QwenEngine } from '#contract/voice-models/engines.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import type { ParakeetReply, ParakeetRequest, QwenReply, QwenRequest } from '#ui/voice/workers/messages.ts'
import { VoiceCancelledError } from './engine-client.ts'
import { probeSpeechGpu } from './gpu-probe.ts'
import {
  canDownload,
  deleteCopies,
  findInstalledCopy,
  listCopies,
  newestCopy,
  type ModelEngine,
} from './model-copies.ts'
import { refreshModel } from './model-status.ts'
import { prepareSpeechDetector } from './runtime-assets.ts'
import { createWorkerClient } from './worker-client.ts'

export type InstallOutcome = 'installed' | 'cancelled' | 'failed'

export type ModelDownload =
  | { phase: 'idle' }
  | { phase: 'downloading'; model: ModelEngine; percent: number }
  | { phase: 'error'; model: ModelEngine; error: Error }

type Family = 'qwen' | 'parakeet'

/** What is being downloaded of each family. Shared by all who show it. */
export const modelDownloads = {
  qwen: createPageValue<ModelDownload>({ phase: 'idle' }),
  parakeet: createPageValue<ModelDownload>({ phase: 'idle' }),
}

const familyOf = (engine: ModelEngine): Family => (engine === 'parakeet' ? 'parakeet' : 'qwen')

interface Install {
  /** Ends the worker, and with it the download. */
  dispose: () => void
}
const running = new Map<Family, Install>()

export const cancelModelInstall = (engine: ModelEngine): void => running.get(familyOf(engine))?.dispose()

export const installQwenModel = (engine: QwenEngine): Promise<InstallOutcome> => install(engine)
export const installParakeetModel = (): Promise<InstallOutcome> => install('parakeet')

async function install(engine: ModelEngine): Promise<InstallOutcome> {
  const family = familyOf(engine)
  const state = modelDownloads[family]
  running.get(family)?.dispose()
  const worker =
    engine === 'parakeet'
      ? createWorkerClient<ParakeetRequest, ParakeetReply>('parakeet')
      : createWorkerClient<QwenRequest, QwenReply>('qwen')
  running.set(family, worker)
  const isCurrent = () => running.get(family) === worker
  const assertCurrent = () => {
    if (!isCurrent()) throw new VoiceCancelledError()
  }
  state.set({ phase: 'downloading', model: engine, percent: 0 })
  const onNews = (reply: { type: string; percent?: number }) => {
    if (reply.type === 'progress' && isCurrent())
      state.set({ phase: 'downloading', model: engine, percent: reply.percent ?? 0 })
  }

  const gpu = await probeSpeechGpu()
  const variant = engine === 'parakeet' ? null : gpu === 'q4f16' ? 'q4f16' : 'q4'
  const copy = newestCopy(engine, variant)
  const before = await findInstalledCopy(engine)
  try {
    if (!canDownload(engine)) throw new Error('This speech model can’t be checked')
    await prepareSpeechDetector()
    assertCurrent()
    // What is on the disk may be evicted by the browser, unless it agrees to keep it.
    await navigator.storage?.persist?.().catch(() => false)
    if (engine === 'parakeet') {
      const client = worker as ReturnType<typeof createWorkerClient<ParakeetRequest, ParakeetReply>>
      await client.ask({ type: 'cache' }, 'cached', { onNews }).result
    } else {
      const client = worker as ReturnType<typeof createWorkerClient<QwenRequest, QwenReply>>
      await client.ask({ type: 'cache', model: engine, variant: variant! }, 'cached', { onNews }).result
    }
    assertCurrent()
    if ((await findInstalledCopy(engine))?.revision !== copy.revision) throw new VoiceCancelledError()
    const outdated = listCopies(engine).filter((each) => each !== copy && each.revision !== copy.revision)
    await deleteCopies(outdated).catch(() => {})
    state.set({ phase: 'idle' })
    return 'installed'
  } catch (err) {
    // The one that has taken its place may be downloading the same files.
    if (!isCurrent()) return 'cancelled'
    if (before?.revision !== copy.revision) await deleteCopies([copy]).catch(() => {})
    if (err instanceof VoiceCancelledError) {
      state.set({ phase: 'idle' })
      return 'cancelled'
    }
    pageLog('voice', 'installing a speech model failed', { engine, err }, 'warn')
    state.set({ phase: 'error', model: engine, error: err as Error })
    return 'failed'
  } finally {
    worker.dispose()
    if (isCurrent()) running.delete(family)
    await refreshModel(engine)
  }
}

/** Removes all that is there of an engine. */
export async function removeModel(engine: ModelEngine): Promise<void> {
  await deleteCopies(listCopies(engine))
  await refreshModel(engine)
}
