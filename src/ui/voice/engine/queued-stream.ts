import type { Samples } from '#ui/voice/workers/messages.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { EngineClient, SpeechStream, SpokenText, VoiceRequest } from './engine-client.ts'

/** Recording should pause above the first amount of waiting speech, and can go on below the second. */
const [pauseAbove, resumeBelow] = [30 * speechSampleRate, 10 * speechSampleRate]

/** Makes a speech stream for engines that have none, by transcribing its segments one after the other. */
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
