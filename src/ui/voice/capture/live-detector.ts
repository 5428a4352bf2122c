import { createWorkerClient } from '#ui/voice/engine/worker-client.ts'
import type { DetectorReply, DetectorRequest, Samples, SpeechNews } from '#ui/voice/workers/messages.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import { joinSegments, speechThresholds } from './speech-gate.ts'

export interface SpeechListener {
  /** Rejects when the detector has died, so that nobody listens any more. */
  failed: Promise<never>
  /** Ends the listening. A sentence that is still being spoken is reported first. */
  stop(): Promise<void>
}

/**
 * Speech detection runs in a worker, so that the page stays quick while its model loads. It serves one dictation after
 * the other.
 */
const detector = createWorkerClient<DetectorRequest, DetectorReply>('detector')
let lastListener: Promise<unknown> = Promise.resolve()

/** As many samples as the detector's model takes at once. */
const frameSamples = 1536
/** Frames before the start of speech that are kept, because they may hold its first syllable. */
const leadFrames = Math.ceil((speechThresholds.preSpeechPadMs * speechSampleRate) / 1000 / frameSamples)

/**
 * Hears when somebody speaks. The detector is loaded before the microphone is opened, so that no words are lost. The stream's
 * tracks are left to whoever opened them.
 */
export async function listenForSpeech(
  vadBaseUrl: string,
  openStream: () => Promise<MediaStream>,
  onNews: (news: SpeechNews) => void,
): Promise<SpeechListener> {
  const turn = lastListener
  const { promise: isOver, resolve: end } = Promise.withResolvers<void>()
  lastListener = isOver
  const { promise: failed, reject: fail } = Promise.withResolvers<never>()
  failed.catch(() => {})
  const options = { ...speechThresholds, vadBaseUrl }
  /**
   * Samples that would be lost if the detector died now: the current sentence, and what the detector hasn't answered
   * yet.
   */
  const unheard: Samples[] = []
  let isSpeech = false
  let failure: Error | undefined
  const follow = async (samples: Samples) => {
    unheard.push(samples)
    if (failure) return
    const { news } = await detector.ask({ type: 'follow', options, samples }, 'followed').result
    if (failure) return
    for (const each of news) {
      if (each.type !== 'frame') isSpeech = each.type === 'speech-start' || each.type === 'speech-confirmed'
      onNews(each)
    }
    if (!isSpeech) unheard.splice(0, unheard.indexOf(samples) + 1 - leadFrames)
  }
  try {
    await turn
    await follow(new Float32Array())
    const closeStream = await readFrames(vadBaseUrl, await openStream(), (frame) => {
      follow(frame).catch((err: Error) => {
        failure ??= err
        fail(err)
      })
    })
    return {
      failed,
      async stop() {
        try {
          await closeStream()
          if (failure) throw failure
          const { news } = await detector.ask({ type: 'stop-following' }, 'followed').result
          news.forEach(onNews)
        } catch (err) {
          onNews({ type: 'speech-end', samples: joinSegments(unheard, 0) })
          throw err
        } finally {
          end()
        }
      },
    }
  } catch (err) {
    end()
    throw err
  }
}

/** The processor of the detector's library brings any microphone to the rate that its model takes. */
async function readFrames(
  vadBaseUrl: string,
  stream: MediaStream,
  onFrame: (frame: Samples) => void,
): Promise<() => Promise<void>> {
  const context = new AudioContext()
  try {
    await context.audioWorklet.addModule(`${vadBaseUrl}vad.worklet.bundle.min.js`)
    const processor = new AudioWorkletNode(context, 'vad-helper-worklet', { processorOptions: { frameSamples } })
    processor.port.addEventListener('message', ({ data }: MessageEvent<{ message: string; data: ArrayBuffer }>) => {
      if (data.message === 'AUDIO_FRAME') onFrame(new Float32Array(data.data))
    })
    processor.port.start()
    context.createMediaStreamSource(stream).connect(processor)
  } catch (err) {
    await context.close()
    throw err
  }
  return () => context.close()
}

/** Loads the detector ahead of the first hands-free dictation. */
export async function warmLiveSpeechDetector(vadBaseUrl: string): Promise<void> {
  const options = { ...speechThresholds, vadBaseUrl }
  await detector.ask({ type: 'follow', options, samples: new Float32Array() }, 'followed').result
}
