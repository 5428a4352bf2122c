/*
 * Downloads speech models in workers of their own, and removes them. One install can run for each
 * engine family; a newer one cancels and replaces it, and from then on the older one may no longer
 * touch the shown state. An install notes the copy that was there before, downloads the newest,
 * and then deletes the other copies or, on failure, what it fetched itself. Files are deleted only
 * while engine leases are suspended, and the model's status is read again at the end.
 */
import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { QwenEngine, QwenVariant } from '#contract/voice-models/engines.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { keepStorage } from '#ui/voice/models/download-files.ts'
import type { ParakeetReply, ParakeetRequest, QwenReply, QwenRequest } from '#ui/voice/workers/messages.ts'
import { VoiceCancelledError, VoiceWorkerError } from './engine-client.ts'
import { engineLeases } from './engines.ts'
import { probeSpeechGpu } from './gpu-probe.ts'
import {
  canDownload,
  deleteCopies,
  findInstalledCopy,
  isSameCopy,
  listCopies,
  newestCopy,
  type ModelCopy,
  type ModelEngine,
} from './model-copies.ts'
import { refreshModel } from './model-status.ts'
import { prepareSpeechDetector } from './runtime-assets.ts'
import { createWorkerClient } from './worker-client.ts'

export type InstallOutcome = 'installed' | 'cancelled' | 'failed'

/**
 * An error stays until the next install of the family starts, while a cancelled install goes back
 * to `idle`.
 */
export type ModelDownload =
  | { phase: 'idle' }
  | { phase: 'downloading'; model: ModelEngine; percent: number }
  | { phase: 'error'; model: ModelEngine; error: Error }

type Family = 'qwen' | 'parakeet'

/** The running download of each engine family, for all components that show it. */
export const modelDownloads = {
  qwen: createPageValue<ModelDownload>({ phase: 'idle' }),
  parakeet: createPageValue<ModelDownload>({ phase: 'idle' }),
}

const familyOf = (engine: ModelEngine): Family => (engine === 'parakeet' ? 'parakeet' : 'qwen')

interface Install {
  /** Ends the worker that downloads. */
  cancel: () => void
}
/**
 * The entry also tells an install whether it is still the current one, so it is compared by
 * identity.
 */
const running = new Map<Family, Install>()

export const cancelModelInstall = (engine: ModelEngine): void => running.get(familyOf(engine))?.cancel()

export const installQwenModel = (engine: QwenEngine): Promise<InstallOutcome> => install(engine)
export const installParakeetModel = (): Promise<InstallOutcome> => install('parakeet')

/** Starts a worker of its own for the download, so that dictation goes on meanwhile. */
function createDownloader(engine: ModelEngine, onPercent: (percent: number) => void) {
  const onNews = (reply: QwenReply | ParakeetReply) => {
    if (reply.type === 'progress') onPercent(reply.percent)
  }
  if (engine === 'parakeet') {
    const worker = createWorkerClient<ParakeetRequest, ParakeetReply>('parakeet')
    return { dispose: worker.dispose, download: () => worker.ask({ type: 'cache' }, 'cached', { onNews }).result }
  }
  const worker = createWorkerClient<QwenRequest, QwenReply>('qwen')
  return {
    dispose: worker.dispose,
    // The variant is null only for Parakeet, which has returned above.
    download: (variant: QwenVariant | null) =>
      worker.ask({ type: 'cache', model: engine, variant: variant! }, 'cached', { onNews }).result,
  }
}

/**
 * Resolves with an outcome for failures too, and shows the error through `modelDownloads`.
 */
async function install(engine: ModelEngine): Promise<InstallOutcome> {
  const family = familyOf(engine)
  const state = modelDownloads[family]
  const showPercent = (percent: number) => {
    if (isCurrent()) state.set({ phase: 'downloading', model: engine, percent })
  }
  let downloader = createDownloader(engine, showPercent)
  const controller = new AbortController()
  const { signal } = controller
  const own: Install = {
    cancel() {
      controller.abort()
      // Reads the variable at the time of the cancel, so that it also ends the worker that
      // replaced the first one for `q4`.
      downloader.dispose()
    },
  }
  running.get(family)?.cancel()
  running.set(family, own)
  const isCurrent = () => running.get(family) === own
  const assertWanted = () => {
    if (signal.aborted || !isCurrent()) throw new VoiceCancelledError()
  }
  // Must come after `running.set`, since progress is shown only for the current install.
  showPercent(0)

  const gpu = await probeSpeechGpu()
  // Any result of the probe but `q4f16` gives `q4`, even when no graphics processor answered.
  let variant: QwenVariant | null = engine === 'parakeet' ? null : gpu === 'q4f16' ? 'q4f16' : 'q4'
  /** The copy that was installed before; null until that was read, when there is nothing to clean up yet. */
  let before: ModelCopy | undefined | null = null
  try {
    before = await findInstalledCopy(engine)
    if (!canDownload(engine)) throw new Error('This speech model can’t be checked')
    // A cancel ends this wait at once, even if the preparation itself never settles.
    await rejectOnAbort(prepareSpeechDetector(), signal)
    // Not awaited, because the browser may leave the request for lasting storage unanswered.
    keepStorage()
    assertWanted()
    try {
      await downloader.download(variant)
    } catch (err) {
      if (variant !== 'q4f16' || !isVariantRefused(err)) throw err
      // A cancel may have come with the refusal. Without this check a new worker would start after
      // it.
      assertWanted()
      variant = 'q4'
      downloader.dispose()
      downloader = createDownloader(engine, showPercent)
      showPercent(0)
      await downloader.download(variant)
    }
    assertWanted()
    const copy = newestCopy(engine, variant)
    // The worker's answer is not enough: the cache must hold all files of the newest revision
    // before older copies go.
    if ((await findInstalledCopy(engine))?.revision !== copy.revision) throw new VoiceCancelledError()
    // Old copies that can't be deleted do not make the install fail.
    await deleteUnused(listCopies(engine).filter((each) => !isSameCopy(each, copy))).catch(() => {})
    state.set({ phase: 'idle' })
    return 'installed'
  } catch (err) {
    // Another install has taken this one's place, and may be downloading the same files.
    if (!isCurrent()) return 'cancelled'
    const copy = newestCopy(engine, variant)
    // Removes what was fetched, unless this same copy was installed before. With nothing
    // installed, `before` is undefined and the partial copy goes; if the first read failed, it is
    // null and nothing is deleted.
    if (before !== null && !(before && isSameCopy(before, copy))) await deleteUnused([copy]).catch(() => {})
    // Ending the worker can make the download fail with some other error, so the signal counts as
    // well as the error's class.
    if (signal.aborted || err instanceof VoiceCancelledError) {
      state.set({ phase: 'idle' })
      return 'cancelled'
    }
    pageLog('voice', 'installing a speech model failed', { engine, err }, 'warn')
    state.set({ phase: 'error', model: engine, error: err as Error })
    return 'failed'
  } finally {
    downloader.dispose()
    // A replaced install must leave the entry of its successor alone.
    if (isCurrent()) running.delete(family)
    await refreshModel(engine)
  }
}

const isVariantRefused = (err: unknown) => err instanceof VoiceWorkerError && err.reason === 'unsupported-variant'

/** Deletes copies while leases are suspended, so that nobody loads a model whose files are going. */
async function deleteUnused(copies: readonly ModelCopy[]): Promise<void> {
  // Only new leases are refused; those handed out before stay as they are.
  const resume = engineLeases.suspend()
  try {
    await deleteCopies(copies)
  } finally {
    resume()
  }
}

/** Removes all copies of an engine. */
export async function removeModel(engine: ModelEngine): Promise<void> {
  await deleteUnused(listCopies(engine))
  await refreshModel(engine)
}
