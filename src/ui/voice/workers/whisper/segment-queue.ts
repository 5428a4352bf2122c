import type { WhisperReply, WhisperResult } from '../messages.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** Recording should pause above the first amount of waiting speech, and can go on below the second. */
const pauseAboveMs = 30_000
const resumeBelowMs = 10_000

interface Stream {
  queuedMs: number
  isPaused: boolean
}

export interface Segment {
  streamId: string
  segmentIndex: number
  durationMs: number
  transcribe: () => Promise<WhisperResult>
}

/**
 * Runs transcriptions one after the other, in the order in which they were requested. Segments of a stream that has
 * ended are dropped.
 */
export function createSegmentQueue(post: (reply: WhisperReply) => void) {
  const streams = new Map<string, Stream>()
  let tail: Promise<unknown> = Promise.resolve()

  function runExclusive<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = tail.then(task)
    // The caller handles a failure; the next task only waits until this one is over.
    tail = result.catch(() => {})
    return result
  }

  function count(streamId: string, stream: Stream, durationMs: number): void {
    stream.queuedMs += durationMs
    const isPaused = stream.isPaused ? stream.queuedMs > resumeBelowMs : stream.queuedMs > pauseAboveMs
    if (isPaused === stream.isPaused) return
    stream.isPaused = isPaused
    if (streams.get(streamId) === stream) {
      post({ type: 'stream-backpressure', streamId, paused: isPaused, queuedMs: stream.queuedMs })
    }
  }

  return {
    runExclusive,
    startStream: (streamId: string) => void streams.set(streamId, { queuedMs: 0, isPaused: false }),
    stopStream(streamId: string): void {
      if (streams.delete(streamId)) post({ type: 'stream-stopped', streamId })
    },
    stopAllStreams(): void {
      for (const streamId of streams.keys()) this.stopStream(streamId)
    },
    isActive: (streamId: string) => streams.has(streamId),
    enqueueSegment({ streamId, segmentIndex, durationMs, transcribe }: Segment): void {
      const stream = streams.get(streamId)
      if (!stream) return
      const isActive = () => streams.get(streamId) === stream
      count(streamId, stream, durationMs)
      void runExclusive(async () => {
        if (!isActive()) return
        try {
          const result = await transcribe()
          if (isActive()) post({ type: 'segment-transcription', streamId, segmentIndex, result })
        } catch (err) {
          const message = errorMessage(err)
          if (isActive()) post({ type: 'segment-failed', streamId, segmentIndex, message })
        } finally {
          count(streamId, stream, -durationMs)
        }
      })
    },
  }
}
