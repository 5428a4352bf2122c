/*
 * Receives the page's messages and answers them with transcriptions, streams and model management.
 * Work that touches the model goes through one queue, shared by requests and stream segments, so
 * that no model is replaced while another task decodes with it. Cancelling, stopping and status
 * bypass that queue and take effect while a task is waiting. Streams are known twice: the queue
 * tracks whether they are active, and the map here keeps their settings.
 */
import { describeFailure } from '../describe-failure.ts'
import { findGpuAdapter } from '../gpu-adapter.ts'
import type { WhisperModelFields, WhisperProgress, WhisperReply, WhisperRequest } from '../messages.ts'
import { benchmarkGpu } from './benchmark.ts'
import { createLanguageDetector } from './language.ts'
import { createModelHolder, type LoadedModel } from './model.ts'
import { prefetchModel } from './prefetch.ts'
import { createSegmentQueue } from './segment-queue.ts'
import { transcribeRecording } from './transcribe.ts'

type Stream = Extract<WhisperRequest, { type: 'start-stream' }>
type Segment = Extract<WhisperRequest, { type: 'enqueue-stream-segment' }>

const post = (reply: WhisperReply) => self.postMessage(reply)
const tellProgress = (requestId: string) => (progress: WhisperProgress) =>
  post({ type: 'progress', requestId, progress })

const holder = createModelHolder()
const detector = createLanguageDetector()
const queue = createSegmentQueue(post)
const streams = new Map<string, Stream>()
/** Requests that aren't answered yet, and those among them that were cancelled. */
const open = new Set<string>()
/**
 * An id is added only while its request is open, and is removed with the answer, so the set can't
 * grow.
 */
const cancelled = new Set<string>()

/** Runs a request. Decoding can't be interrupted, so a cancelled request runs to its end and its answer is dropped. */
function run(requestId: string, task: () => Promise<WhisperReply>): void {
  open.add(requestId)
  void queue
    .runExclusive(async () => (cancelled.has(requestId) ? null : task()))
    .catch((err: unknown): WhisperReply => describeFailure(requestId, err))
    .then((reply) => {
      open.delete(requestId)
      // `delete` both asks and clears. A cancelled request answers `cancelled` even if it failed
      // or had finished its work.
      post(cancelled.delete(requestId) || !reply ? { type: 'cancelled', requestId } : reply)
    })
}

/**
 * Only an installation passes `download`; other requests fail when files are missing instead of
 * fetching them.
 */
const load = (fields: WhisperModelFields, requestId: string, download = false) =>
  holder.load(fields, { onProgress: tellProgress(requestId), download })

/**
 * Holds the loaded objects themselves: a model that is loaded again is a new object and is warmed
 * up anew, and a dropped one can be freed.
 */
const warm = new WeakSet<LoadedModel>()

/**
 * Transcribes a moment of silence, so that the person's first words don't wait until the graphics processor is
 * prepared.
 */
async function warmUp(model: LoadedModel): Promise<void> {
  if (model.backend !== 'webgpu' || warm.has(model)) return
  warm.add(model)
  // Uses a detector of its own, so the silence leaves no trace in the shared one.
  await transcribeRecording(model, { audio: new Float32Array(16_000), sampleRate: 16_000 }, createLanguageDetector())
}

function startStream(stream: Stream): void {
  const { requestId, streamId } = stream
  // Registered before the model is loaded, so segments that arrive meanwhile wait behind the load
  // instead of being dropped.
  streams.set(streamId, stream)
  queue.startStream(streamId)
  run(requestId, async () => {
    try {
      await load(stream, requestId)
      return { type: 'stream-started', requestId, streamId }
    } catch (err) {
      // Segments already waiting for this stream are then skipped, rather than each trying the
      // failed load again.
      stopStream(streamId)
      throw err
    }
  })
}

function stopStream(streamId: string): void {
  queue.stopStream(streamId)
  streams.delete(streamId)
}

function enqueueSegment({ streamId, segmentIndex, audio, sampleRate }: Segment): void {
  const stream = streams.get(streamId)
  if (!stream) return
  const tellPartial = (text: string) => {
    // Decoding goes on after a stop, so late partial text has to be held back here.
    if (queue.isActive(streamId)) post({ type: 'segment-transcription-partial', streamId, segmentIndex, text })
  }
  queue.enqueueSegment({
    streamId,
    segmentIndex,
    durationMs: Math.round((audio.length / sampleRate) * 1000),
    // Loads again when its turn comes, because another request may have replaced the model since;
    // with the right one held this costs nothing. Progress goes out under the stream's id. The
    // spread brings the stream's language and context settings.
    transcribe: async () =>
      transcribeRecording(await load(stream, streamId), { ...stream, audio, sampleRate }, detector, tellPartial),
  })
}

function answer(request: WhisperRequest): void {
  switch (request.type) {
    case 'cancel':
      // The cancel request is answered at once, and the target answers for itself when its turn in
      // the queue is over.
      if (open.has(request.targetRequestId)) cancelled.add(request.targetRequestId)
      return post({ type: 'cancelled', requestId: request.requestId })
    case 'start-stream':
      return startStream(request)
    case 'enqueue-stream-segment':
      return enqueueSegment(request)
    case 'stop-stream':
      return stopStream(request.streamId)
  }
  const { requestId } = request
  switch (request.type) {
    case 'status':
      // Answered outside the queue, so a long download or transcription doesn't delay it.
      return void findGpuAdapter().then((adapter) =>
        post({ type: 'status', requestId, webgpuAvailable: adapter !== null }),
      )
    case 'prefetch-model':
      return run(requestId, async () => {
        const bytes = await prefetchModel(request, tellProgress(requestId))
        return { type: 'prefetch-model:done', requestId, bytes }
      })
    case 'ensure-model':
      return run(requestId, async () => {
        const { bytes, backend, dtype } = await load(request, requestId, true)
        return { type: 'ensure-model:done', requestId, model: { bytes, runtimeBackend: backend, dtype } }
      })
    case 'prewarm':
      return run(requestId, async () => {
        await warmUp(await load(request, requestId))
        return { type: 'prewarm:done', requestId }
      })
    case 'benchmark-gpu':
      return run(requestId, async () => {
        const benchmark = await benchmarkGpu(holder, tellProgress(requestId))
        return { type: 'benchmark-gpu:done', requestId, benchmark }
      })
    case 'transcribe':
      return run(requestId, async () => {
        const model = await load(request, requestId)
        const result = await transcribeRecording(model, request, detector)
        return { type: 'transcribe:done', requestId, result }
      })
    case 'clear-loaded-model':
      // Streams end first, so their waiting segments are skipped and can't load the model again
      // after it was disposed. Deleting from a map while going through its keys is allowed.
      for (const streamId of streams.keys()) stopStream(streamId)
      return run(requestId, async () => {
        await holder.dispose()
        // What was learned about the spoken language goes with the model.
        detector.forget()
        return { type: 'cleared', requestId }
      })
  }
}

self.addEventListener('message', ({ data }: MessageEvent<WhisperRequest>) => answer(data))
