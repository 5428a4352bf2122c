/* oxlint-disable import/default -- the bundler answers with the address of the processor */
import type { Samples } from '#ui/voice/workers/messages.ts'
import processor from './recorder-worklet.ts?worker&url'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import { joinSegments } from './speech-gate.ts'

export interface SpeechRecorder {
  /** Ends the recording and answers all of it, at 16 kHz. */
  stop(): Promise<Samples>
}

/**
 * Records a microphone's stream; the caller stops the stream's tracks. `onSamples` gets the sound while it is recorded,
 * if the browser can record at 16 kHz.
 */
export async function recordSpeech(
  stream: MediaStream,
  onSamples: (samples: Samples) => void,
): Promise<SpeechRecorder> {
  const { context, source } = connectStream(stream)
  try {
    await context.audioWorklet.addModule(processor)
  } catch (err) {
    await context.close()
    throw err
  }
  const recorder = new AudioWorkletNode(context, 'speech-recorder', {
    numberOfOutputs: 0,
    channelCount: 1,
    channelCountMode: 'explicit',
  })
  const batches: Samples[] = []
  const { promise: whole, resolve } = Promise.withResolvers<void>()
  const hearsAlong = context.sampleRate === speechSampleRate
  recorder.port.addEventListener('message', ({ data }: MessageEvent<Samples | null>) => {
    if (!data) return resolve()
    batches.push(data)
    if (hearsAlong) onSamples(data)
  })
  recorder.port.start()
  source.connect(recorder)
  return {
    async stop() {
      recorder.port.postMessage('stop')
      await whole
      const { sampleRate } = context
      // Not awaited: the recording is complete without it.
      context.close().catch(() => {})
      const samples = joinSegments(batches, 0)
      return sampleRate === speechSampleRate ? samples : resample(samples, sampleRate)
    },
  }
}

/** Some browsers take a microphone only at its own rate. */
function connectStream(stream: MediaStream): { context: AudioContext; source: MediaStreamAudioSourceNode } {
  const context = new AudioContext({ sampleRate: speechSampleRate })
  try {
    return { context, source: context.createMediaStreamSource(stream) }
  } catch {
    void context.close()
    const own = new AudioContext()
    return { context: own, source: own.createMediaStreamSource(stream) }
  }
}

async function resample(samples: Samples, sampleRate: number): Promise<Samples> {
  if (samples.length === 0) return samples
  const length = Math.ceil((samples.length * speechSampleRate) / sampleRate)
  const context = new OfflineAudioContext(1, length, speechSampleRate)
  const source = context.createBufferSource()
  source.buffer = context.createBuffer(1, samples.length, sampleRate)
  source.buffer.copyToChannel(samples, 0)
  source.connect(context.destination)
  source.start()
  return (await context.startRendering()).getChannelData(0)
}
