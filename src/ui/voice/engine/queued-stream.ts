import type { Samples } from '#ui/voice/workers/messages.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { EngineClient, SpeechStream, SpokenText, VoiceRequest } from './engine-client.ts'

/** So much speech may wait before no more should be recorded, and so little must be left before it goes on. */
const [pauseAbove, resumeBelow] = [30 * speechSampleRate, 10 * speechSampleRate]

/** For engines that know nothing of streams: their segments are transcribed one after the other. */
export const createQueuedStream =
  (transcribe: EngineClient['transcribe']): EngineClient['startStream'] =>
  ({ onPartial, onSegment, onFailed, onBackpressure, ...options }): SpeechStream => {
    let tail: Promise<void> = Promise.resolve()
    let current: VoiceRequest<SpokenText> | undefined
    let waiting = 0
    let isPaused = false
    let isOver = false
    const count = (samples: number) => {
      waiting += samples
      const paused = isPaused ? waiting > resumeBelow : waiting > pauseAbove
      if (paused !== isPaused && !isOver) onBackpressure((isPaused = paused))
    }
    async function hear(index: number, audio: Samples): Promise<void> {
      if (isOver) return
      try {
        current = transcribe(audio, { ...options, onPartial: (text) => onPartial(index, text) })
        const heard = await current.result
        if (!isOver) onSegment(index, heard)
      } catch (err) {
        if (!isOver) onFailed(index, err as Error)
      } finally {
        count(-audio.length)
      }
    }
    return {
      started: Promise.resolve(),
      enqueue(index, audio) {
        count(audio.length)
        tail = tail.then(() => hear(index, audio))
      },
      finish: () => tail,
      cancel() {
        isOver = true
        current?.cancel()
      },
    }
  }
