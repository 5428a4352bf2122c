/*
 * Caches, loads, runs and releases one Parakeet model on request. What the switch returns is the
 * final reply to a request, while progress and heartbeats are posted on the way. The loaded model
 * is held in one variable of the module: a load replaces it, a transcription needs it and a
 * release clears it. The files must be cached before a load, which only reads them.
 */
import { parakeetCatalog } from '#contract/voice-models/parakeet.ts'
import { downloadFiles, readModelFile } from '#ui/voice/models/download-files.ts'
import { locateFiles } from '#ui/voice/models/file-addresses.ts'
import type { ParakeetReply, ParakeetRequest } from '../messages.ts'
import { serveRequests } from '../request-queue.ts'
import { quiet, runtime } from '../runtime.ts'
import { readWorkerSources } from '../worker-sources.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import { transcribeSpeech, type ParakeetModel } from './transcribe.ts'
import { parseVocabulary } from './vocabulary.ts'

let model: ParakeetModel | undefined
const post = (reply: ParakeetReply) => self.postMessage(reply)
/**
 * The warm-up has to pass a signal, but nobody can cancel it: the controller is not kept, so this
 * one is never aborted.
 */
const never = new AbortController().signal

async function release({ encoder, decoder }: Pick<ParakeetModel, 'encoder' | 'decoder'>): Promise<void> {
  await Promise.all([encoder.release(), decoder.release()])
}

async function releaseLoaded(): Promise<void> {
  const last = model
  // Cleared before the wait, so that no one can pick up a model whose sessions are being released.
  model = undefined
  if (last) await release(last)
}

async function load(revision: string = parakeetCatalog.revisions[0].id, onStage: () => void) {
  const pinned = parakeetCatalog.revisions.find(({ id }) => id === revision)
  // Thrown before anything is released, so a request for an unknown revision leaves the loaded
  // model in place.
  if (!pinned) throw new Error(`Parakeet has no revision ${revision}`)
  onStage()
  // The old sessions go before the new files are read, so that two models need not fit in memory
  // together. If a later step fails, no model is loaded.
  await releaseLoaded()

  const readStart = performance.now()
  const vocab = parseVocabulary(new TextDecoder().decode(await readModelFile(pinned.files.vocabulary)))
  const decoderGraph = await readModelFile(pinned.files.decoderJoint)
  const encoderGraph = await readModelFile(pinned.files.encoder)
  const readMs = performance.now() - readStart
  onStage()

  const sessionStart = performance.now()
  const { InferenceSession } = runtime
  const decoder = await InferenceSession.create(decoderGraph, { ...quiet, executionProviders: ['wasm'] })
  const encoder = await InferenceSession.create(encoderGraph, { ...quiet, executionProviders: ['webgpu'] }).catch(
    async (err: unknown) => {
      // The decoder is open already and not yet part of a model, so this is the last place that
      // can release it.
      await decoder.release()
      throw err
    },
  )
  const sessionMs = performance.now() - sessionStart
  onStage()

  const warmupStart = performance.now()
  const loaded: ParakeetModel = { encoder, decoder, vocab }
  try {
    // The first run prepares the graphics processor; nobody should wait for that with words on their lips.
    await transcribeSpeech(loaded, new Float32Array(speechSampleRate), never, () => {})
  } catch (err) {
    // These sessions are not in `model` yet, so `releaseLoaded` would not find them.
    await release(loaded)
    throw err
  }
  model = loaded
  return { readMs, sessionMs, warmupMs: performance.now() - warmupStart }
}

async function cacheFiles(requestId: string, signal: AbortSignal): Promise<void> {
  // The first revision is also the default of `load`, so caching and then loading without a
  // revision use the same files.
  const [{ id, files }] = parakeetCatalog.revisions
  const downloads = locateFiles({ ...parakeetCatalog, revision: id }, Object.values(files), readWorkerSources())
  await downloadFiles(downloads, signal, (progress) => post({ type: 'progress', requestId, ...progress }))
}

serveRequests<Exclude<ParakeetRequest, { type: 'cancel' }>, ParakeetReply>({
  post,
  cancellable: ['transcribe'],
  createAbortError: () => new Error('Parakeet transcription was cancelled'),
  async run(request, { signal, queueMs }) {
    const { requestId } = request
    switch (request.type) {
      case 'cache':
        await cacheFiles(requestId, signal)
        return { type: 'cached', requestId }
      case 'load': {
        const result = await load(request.revision, () => post({ type: 'heartbeat', requestId, restart: true }))
        return { type: 'load:done', requestId, result }
      }
      case 'transcribe': {
        // Checked when the request runs, not when it arrives, so a load that finishes before then
        // is enough.
        if (!model) throw new Error('No Parakeet model is loaded')
        const onEncoded = () => post({ type: 'heartbeat', requestId, restart: false })
        const result = await transcribeSpeech(model, request.audio, signal, onEncoded)
        return { type: 'transcribe:done', requestId, result: { ...result, queueMs } }
      }
      case 'release':
        await releaseLoaded()
        return { type: 'released', requestId }
    }
  },
})
