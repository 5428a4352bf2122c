/*
 * Runs Whisper in one shared worker, for whole recordings and for streams of segments. A recording
 * is a single request with its own time limit. A stream is started once and then fed with
 * segments, whose replies are matched by stream id and segment index. It tracks the unanswered
 * segments itself: they decide when the time limit runs, which segments fail if the worker ends,
 * and when `finish` may return.
 */
import type { WhisperModelFields, WhisperReply, WhisperRequest, WhisperResult } from '#ui/voice/workers/messages.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { EngineClient, SpeechStream, SpokenText, TranscribeOptions, VoiceRequest } from './engine-client.ts'
import { createWorkerClient } from './worker-client.ts'

export const createWhisperWorker = () => createWorkerClient<WhisperRequest, WhisperReply>('whisper')

/** The worker that dictations use. It keeps its model loaded between them. */
export const whisperWorker = createWhisperWorker()

/**
 * How long a transcription may take. The first one on a graphics processor compiles its shaders, and without such a
 * processor it takes longer than the speech.
 */
const patienceFor = (samples: number) => 120_000 + 10 * ((1000 * samples) / speechSampleRate)

const toSpokenText = ({ text, runtimeBackend, elapsedMs }: WhisperResult): SpokenText => ({
  text,
  backend: runtimeBackend,
  elapsedMs,
})

export interface WhisperClientOptions {
  model: WhisperModelFields
  forceLanguage: boolean
  /** Words from the person's vocabulary. */
  learnedTerms: readonly string[]
}

/** The context for Whisper, which reads only the end of a long one: the most important words stand last. */
export const buildWhisperContext = (learnedTerms: readonly string[], draft: string): string =>
  [draft, learnedTerms.toReversed().join(', ')].filter(Boolean).join('. ')

export function createWhisperClient({ model, forceLanguage, learnedTerms }: WhisperClientOptions): EngineClient {
  // A language that isn't known is left out of the message altogether. Recordings and streams both
  // take their hints from here.
  const hintsOf = ({ language, draft }: TranscribeOptions) => ({
    ...(language !== undefined && { language }),
    forceLanguage,
    promptContext: buildWhisperContext(learnedTerms, draft),
  })
  return {
    engine: 'whisper',
    transcribe(audio, options): VoiceRequest<SpokenText> {
      // The limit grows with the recording: 60 seconds of speech give 120,000 + 10 × 60,000 =
      // 720,000 ms, which is twelve minutes.
      const request = whisperWorker.ask(
        { type: 'transcribe', ...model, ...hintsOf(options), audio, sampleRate: speechSampleRate },
        'transcribe:done',
        { patienceMs: patienceFor(audio.length) },
      )
      return { ...request, result: request.result.then(({ result }) => toSpokenText(result)) }
    },
    startStream({ onPartial, onSegment, onFailed, onBackpressure, ...options }): SpeechStream {
      const streamId = `stream-${++lastStream}`
      // The segments that were sent and have neither a text nor a failure yet.
      const open = new Set<number>()
      const { promise: allAnswered, resolve: answeredAll } = Promise.withResolvers<void>()
      let isFinishing = false
      // The longest segment of the stream so far, in samples. It never shrinks, so a short segment
      // queued behind a long one doesn't cut the limit down.
      let longest = 0
      /** Why the worker that held the stream has ended. */
      let death: Error | undefined
      let timer: ReturnType<typeof setTimeout> | undefined
      // Starts the time limit afresh, but only while an answer is due: a stream in which nobody
      // speaks doesn't run out of time.
      const wait = () => {
        clearTimeout(timer)
        if (open.size > 0) timer = setTimeout(whisperWorker.giveUp, patienceFor(longest))
      }
      // The segment has to leave `open` before `wait` runs, or the timer would go on after the
      // last answer.
      const settle = (segmentIndex: number) => {
        open.delete(segmentIndex)
        wait()
        if (isFinishing && open.size === 0) answeredAll()
      }
      // `settle` removes entries during the loop, which a `Set` permits. It also releases a
      // `finish` that is waiting.
      const failAll = (error: Error) => {
        for (const segmentIndex of open) {
          onFailed(segmentIndex, error)
          settle(segmentIndex)
        }
      }
      const stopHearing = [
        whisperWorker.subscribe((reply) => {
          // The worker is shared, so replies to other streams and to single requests arrive here
          // too.
          if (!('streamId' in reply) || reply.streamId !== streamId) return
          // Partial texts restart the limit as well, so it measures silence from the worker, not
          // the whole time a segment takes.
          wait()
          switch (reply.type) {
            case 'segment-transcription-partial':
              return onPartial(reply.segmentIndex, reply.text)
            case 'segment-transcription':
              onSegment(reply.segmentIndex, toSpokenText(reply.result))
              return settle(reply.segmentIndex)
            case 'segment-failed':
              onFailed(reply.segmentIndex, new Error(reply.message))
              return settle(reply.segmentIndex)
            case 'stream-backpressure':
              return onBackpressure(reply.paused)
          }
        }),
        whisperWorker.onEnd((error) => {
          // Remembered for segments that come later: `enqueue` fails them at once, since no answer
          // would follow.
          death = error
          failAll(error)
        }),
      ]
      const started = whisperWorker.ask(
        { type: 'start-stream', streamId, ...model, ...hintsOf(options) },
        'stream-started',
        { patienceMs: patienceFor(0) },
      )
      // If the stream can't start, the segments sent in the meantime are reported as failed.
      started.result.catch(failAll)
      // The subscriptions go first, so nothing more is reported for this stream. The worker is
      // told to stop only if it is running.
      const end = () => {
        clearTimeout(timer)
        for (const stop of stopHearing) stop()
        if (whisperWorker.isRunning()) whisperWorker.send({ type: 'stop-stream', streamId })
      }
      return {
        started: started.result.then(() => {}),
        enqueue(segmentIndex, audio) {
          if (death) return onFailed(segmentIndex, death)
          // The segment is registered before `wait`, which sets no timer while `open` is empty.
          open.add(segmentIndex)
          longest = Math.max(longest, audio.length)
          wait()
          whisperWorker.send({
            type: 'enqueue-stream-segment',
            streamId,
            segmentIndex,
            audio,
            sampleRate: speechSampleRate,
          })
        },
        async finish() {
          isFinishing = true
          // With nothing open, no further `settle` would resolve `allAnswered`, so waiting for it
          // would never end.
          if (open.size > 0) await allAnswered
          end()
        },
        // Open segments are dropped without a callback. `answeredAll` then releases a `finish`
        // that still waits for them.
        cancel() {
          started.cancel()
          end()
          open.clear()
          answeredAll()
        },
      }
    },
  }
}

/**
 * Counts across all clients on the page, so two streams in the shared worker don't get the same
 * id.
 */
let lastStream = 0
