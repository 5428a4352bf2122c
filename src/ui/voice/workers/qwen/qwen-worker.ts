/*
 * Answers the requests of the Qwen speech recognizer inside a worker. They run one after the
 * other, so a load or unload can't replace `recognizer` while a transcription uses it. A cache
 * request only stores files; a load has to follow before speech can be transcribed or its language
 * detected. Replies carry the id of their request, and partial texts, heartbeats and progress go
 * out before the final one.
 */
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { downloadFiles, ModelDownloadError } from '#ui/voice/models/download-files.ts'
import { locateFiles } from '#ui/voice/models/file-addresses.ts'
import type { QwenReply, QwenRequest } from '../messages.ts'
import { serveRequests } from '../request-queue.ts'
import { readWorkerSources } from '../worker-sources.ts'
import { loadRecognizer } from './load.ts'
import { probeHardware } from './probe.ts'
import { QwenAbortedError, type QwenRecognizer } from './recognizer.ts'

let recognizer: QwenRecognizer | undefined
const post = (reply: QwenReply) => self.postMessage(reply)

async function unload(): Promise<void> {
  // The variable is cleared before the wait, so a failing disposal can't leave a released
  // recognizer in use. Without a model this does nothing.
  const last = recognizer
  recognizer = undefined
  await last?.dispose()
}

function useRecognizer(): QwenRecognizer {
  if (!recognizer) throw new Error('No Qwen model is loaded')
  return recognizer
}

/**
 * Requests a device with half precision: some graphics processors list the feature, and then give no device that has
 * it.
 */
async function assertHalfPrecision(): Promise<void> {
  const { webgpu } = await probeHardware()
  if (webgpu.shaderF16 && webgpu.deviceCreated) return
  throw new ModelDownloadError('unsupported-variant', webgpu.error ?? 'The graphics processor has no half precision')
}

async function cacheFiles(
  { model, variant, requestId }: Extract<QwenRequest, { type: 'cache' }>,
  signal: AbortSignal,
): Promise<void> {
  // Checked before the download, so that a device that can't run this variant doesn't fetch its
  // files first.
  if (variant === 'q4f16') await assertHalfPrecision()
  const { dir, revisions } = VoiceModelManifest.models[model]
  // Only the first revision in the manifest is cached. Its shared files are needed next to those
  // of the chosen variant.
  const [{ id, shared, variants }] = revisions
  const place = { prefix: `${VoiceModelManifest.prefix}/${dir}`, revision: id }
  const downloads = locateFiles(place, [...shared, ...Object.values(variants[variant])], readWorkerSources())
  await downloadFiles(downloads, signal, (progress) => post({ type: 'progress', requestId, ...progress }))
}

serveRequests<Exclude<QwenRequest, { type: 'cancel' }>, QwenReply>({
  post,
  cancellable: ['transcribe', 'detect-language'],
  // This becomes the signal's reason, which `throwIfAborted` throws inside the recognizer.
  createAbortError: () => new QwenAbortedError(),
  async run(request, { signal, queueMs }) {
    const { requestId } = request
    switch (request.type) {
      case 'probe':
        return { type: 'probe:done', requestId, report: await probeHardware() }
      case 'cache':
        await cacheFiles(request, signal)
        return { type: 'cached', requestId }
      case 'load':
        // The old model goes first, so two are not held at once. If the load then fails, none is
        // left, and a transcription fails until another load succeeds.
        await unload()
        recognizer = await loadRecognizer(request)
        return { type: 'load:done', requestId }
      case 'transcribe': {
        const { audio, context = '', language, prefixIds = [] } = request
        const result = await useRecognizer().transcribe(audio, {
          context,
          language,
          prefixIds,
          signal,
          onToken: (text) => post({ type: 'partial', requestId, text }),
          onHeartbeat: (restart) => post({ type: 'heartbeat', requestId, restart }),
        })
        // The recognizer can't know how long the request waited, so that time is added to its
        // stages here.
        return { type: 'transcribe:done', requestId, result: { ...result, stages: { ...result.stages, queueMs } } }
      }
      case 'detect-language': {
        const { audio, candidates } = request
        const { stages, ...detected } = await useRecognizer().detectLanguage(audio, candidates, signal)
        return { type: 'detect-language:done', requestId, ...detected, stages: { ...stages, queueMs } }
      }
      case 'unload':
        await unload()
        return { type: 'unloaded', requestId }
    }
  },
})
