import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { VoiceModelRecord } from '#common/records/speech-model.ts'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import type { WhisperModel } from '#contract/voice-models/engines.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { dictationController } from '#ui/voice/dictation/registration.ts'
import { keepStorage } from '#ui/voice/models/download-files.ts'
import { modelLibraryCache } from '#ui/voice/models/runtime-files.ts'
import type { WhisperProgress, WhisperReply } from '#ui/voice/workers/messages.ts'
import { VoiceCancelledError } from './engine-client.ts'
import { profileOf, type GpuProfile } from './gpu-profile.ts'
import { prepareSpeechDetector } from './runtime-assets.ts'
import { createWhisperWorker, whisperWorker } from './whisper-engine.ts'
import { whisperModel } from './whisper-model.ts'
import { getWhisperRecordStore } from './whisper-record.ts'

export type WhisperSize = WhisperModel['size']

export interface WhisperSetup {
  phase: 'checking' | 'downloading' | 'initializing' | 'error'
  op: 'check' | 'install'
  /** Null while the size is still to be chosen. */
  size: WhisperSize | null
  percent: number | null
}

/** The running check or install of Whisper, for all components that show it; null when none runs. */
export const whisperSetup = createPageValue<WhisperSetup | null>(null)

export type SaveGpuProfile = (profile: GpuProfile) => Promise<unknown>

/** How many per cent of the whole progress the hardware check takes, and then the speech detector. */
const checkShare = 15
const detectorShare = 5

/** Milliseconds that the smallest model may take for a second of speech, so that the next larger one still keeps up. */
const fastTinyMs = 40

/** The largest model that transcribes as fast as a person speaks on this machine. */
export const suggestWhisperSize = ({ tinyMsPerSecondOfAudio }: GpuProfile): WhisperSize =>
  tinyMsPerSecondOfAudio !== null && tinyMsPerSecondOfAudio <= fastTinyMs ? 'small' : 'base'

type SetupWorker = ReturnType<typeof createWhisperWorker>
let running: { cancel: () => void } | undefined

/** Cancels the running check or install. */
export function cancelWhisperSetup(): void {
  running?.cancel()
}

/** Runs the setup in a worker of its own, so that dictation goes on meanwhile with the installed model. */
async function withWorker<Result>(
  task: (worker: SetupWorker, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  running?.cancel()
  const worker = createWhisperWorker()
  const controller = new AbortController()
  const own = {
    cancel() {
      controller.abort()
      worker.dispose()
    },
  }
  running = own
  try {
    return await task(worker, controller.signal)
  } catch (err) {
    throw controller.signal.aborted ? new VoiceCancelledError() : err
  } finally {
    worker.dispose()
    if (running === own) running = undefined
  }
}

const readProgress = (use: (progress: WhisperProgress) => void) => (reply: WhisperReply) => {
  if (reply.type === 'progress') use(reply.progress)
}

async function measure(
  worker: SetupWorker,
  saveGpuProfile: SaveGpuProfile,
  onPercent: (percent: number) => void,
): Promise<GpuProfile> {
  const { benchmark } = await worker.ask({ type: 'benchmark-gpu' }, 'benchmark-gpu:done', {
    onNews: readProgress(({ percent }) => onPercent(percent)),
  }).result
  const profile = profileOf(benchmark, Date.now())
  await saveGpuProfile(profile)
  return profile
}

/** Calls a caller's function, and logs its exceptions: they must not fail the install. */
function call<Value>(label: string, callback: (value: Value) => void, value: Value): void {
  try {
    callback(value)
  } catch (err) {
    pageLog('voice', `${label} failed`, { err }, 'warn')
  }
}

/** Measures the graphics processor. It downloads the smallest model for that, so it runs only when somebody asks. */
export async function checkWhisperHardware(
  saveGpuProfile: SaveGpuProfile,
  onChecked: (profile: GpuProfile) => void,
  onFailed: (error: Error) => void,
): Promise<void> {
  const show = (percent: number | null) => whisperSetup.set({ phase: 'checking', op: 'check', size: null, percent })
  show(null)
  try {
    const profile = await withWorker((worker) => measure(worker, saveGpuProfile, show)).finally(deleteUninstalledFiles)
    whisperSetup.set(null)
    call('hardware check completion callback', onChecked, profile)
  } catch (err) {
    if (err instanceof VoiceCancelledError) return whisperSetup.set(null)
    pageLog('voice', 'hardware check failed', { err }, 'warn')
    whisperSetup.set({ phase: 'error', op: 'check', size: null, percent: null })
    call('hardware check failure callback', onFailed, err as Error)
  }
}

/** Installs a Whisper model. Without a size, the hardware check decides which. */
export async function installWhisperModel(
  chosenSize: WhisperSize | null,
  knownProfile: GpuProfile | null,
  saveGpuProfile: SaveGpuProfile,
  onReady: (record: VoiceModelRecord) => void,
  onFailed: (error: Error) => void,
): Promise<void> {
  let size = chosenSize ?? (knownProfile && suggestWhisperSize(knownProfile))
  const show = (phase: WhisperSetup['phase'], percent: number | null) =>
    whisperSetup.set({ phase, op: 'install', size, percent: percent === null ? null : Math.round(percent) })
  show(knownProfile ? 'downloading' : 'checking', knownProfile ? 1 : null)
  keepStorage()
  try {
    const record = await withWorker(async (worker, signal) => {
      const profile =
        knownProfile ??
        (await measure(worker, saveGpuProfile, (percent) => show('checking', (percent * checkShare) / 100)))
      size ??= suggestWhisperSize(profile)
      show('downloading', checkShare)
      const detector = prepareSpeechDetector((percent) => {
        if (!signal.aborted) show('downloading', checkShare + (percent * detectorShare) / 100)
      })
      await rejectOnAbort(detector, signal)

      const { modelId, revision } = whisperModels.find((model) => model.size === size)!
      const fields = { size, modelId, revision, webgpuDtype: profile.dtype }
      const start = checkShare + detectorShare
      const showModel = readProgress(({ phase, percent }) =>
        phase === 'initializing' || phase === 'done'
          ? show('initializing', 100)
          : show('downloading', Math.min(99, start + (percent * (100 - start)) / 100)),
      )
      await worker
        .ask({ type: 'prefetch-model', ...fields }, 'prefetch-model:done', { onNews: showModel })
        .result.catch((err: unknown) => {
          if (err instanceof VoiceCancelledError) throw err
          // Loading the model fetches what is missing.
          pageLog('voice', `model download (${size}) failed`, { err }, 'warn')
        })
      const { model } = await worker.ask({ type: 'ensure-model', ...fields }, 'ensure-model:done', {
        onNews: showModel,
      }).result
      const { bytes, dtype, runtimeBackend } = model
      const installed: VoiceModelRecord = {
        size,
        modelId,
        revision,
        downloadedAt: Date.now(),
        // A model that was in the cache already is loaded without a word of its size.
        ...(bytes > 0 && { bytes }),
        dtype,
        runtimeBackend,
      }
      await getWhisperRecordStore().set(installed)
      // Earlier models are removed here, because no control in the settings leads to them.
      logFailure('removing earlier speech models', deleteFilesExcept(installed))
      return installed
    })
    whisperSetup.set(null)
    await whisperModel.refresh()
    call('install completion callback', onReady, record)
  } catch (err) {
    if (err instanceof VoiceCancelledError) {
      whisperSetup.set(null)
      return deleteUninstalledFiles()
    }
    pageLog('voice', `install (${size}) failed`, { err }, 'warn')
    show('error', null)
    call('install failure callback', onFailed, err as Error)
  }
}

/** Removes the files of every size and revision, and the record that says which one is installed. */
export async function deleteWhisperModel(): Promise<void> {
  // A dictation that is under way keeps the loaded model until it ends.
  if (!dictationController.read()) whisperWorker.dispose()
  await getWhisperRecordStore().clear()
  await deleteFilesExcept(null)
  await whisperModel.refresh()
}

/**
 * Deletes downloaded files that belong to no installed model, such as those of the hardware check or a cancelled
 * install. No control in the settings would remove them.
 */
async function deleteUninstalledFiles(): Promise<void> {
  try {
    const installed = await getWhisperRecordStore().get()
    // An install that has begun since needs the files.
    if (!running) await deleteFilesExcept(installed)
  } catch (err) {
    pageLog('voice', 'removing the files of a speech model that is not installed failed', { err }, 'warn')
  }
}

type KeptModel = Pick<VoiceModelRecord, 'modelId' | 'revision'>

async function deleteFilesExcept(kept: KeptModel | null): Promise<void> {
  const runtime = getHostBridge()?.voiceRuntime
  for (const { size, modelId, revision } of whisperModels) {
    const keptRevision = modelId === kept?.modelId ? kept.revision : undefined
    if (!runtime?.deleteModel) await deleteCachedModel(modelId, keptRevision)
    // The desktop deletes earlier revisions of the kept model by itself.
    else if (keptRevision === undefined) await runtime.deleteModel({ size, modelId, revision, downloadedAt: 0 })
  }
}

/**
 * Deletes a model's cached files, found by `/modelId/` in their address: without the slashes, a longer name that
 * contains this one would match too.
 */
async function deleteCachedModel(modelId: string, keptRevision: string | undefined): Promise<void> {
  if (!globalThis.caches || !(await caches.has(modelLibraryCache))) return
  const cache = await caches.open(modelLibraryCache)
  const files = (await cache.keys()).filter(({ url }) => {
    const [, path] = decodeURIComponent(url).split(`/${modelId}/resolve/`)
    return path !== undefined && !(keptRevision && path.startsWith(`${keptRevision}/`))
  })
  await Promise.all(files.map((file) => cache.delete(file)))
}
