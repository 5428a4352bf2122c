import { NonRealTimeVAD } from '@ricky0123/vad-web'
import type { DetectorOptions, DetectorReply, DetectorRequest, Samples, SpeechSpan } from '../messages.ts'
import { serveRequests } from '../request-queue.ts'
import { configureDetectorRuntime } from './detector-runtime.ts'

/** Loading a detector takes longer than running it, so it is kept. */
let detector: Promise<NonRealTimeVAD> | undefined

/** What was heard of the recording that is being listened to. */
let recording = startRecording()

function startRecording() {
  return { spoken: [] as SpeechSpan[], start: 0, heard: 0, rest: new Float32Array() as Samples }
}

function load({ vadBaseUrl, ...thresholds }: DetectorOptions): Promise<NonRealTimeVAD> {
  const loading = NonRealTimeVAD.new({
    ...thresholds,
    modelURL: `${vadBaseUrl}silero_vad_legacy.onnx`,
    submitUserSpeechOnPause: true,
    ortConfig: (runtime) => configureDetectorRuntime(runtime, vadBaseUrl),
  })
  loading.catch(() => (detector = undefined))
  return loading
}

function note(event: string, from: number, to: number): void {
  if (event === 'SPEECH_START') recording.start = from
  else if (event === 'SPEECH_END') recording.spoken.push({ start: recording.start, end: to })
}

async function hear(samples: Samples, { frameProcessor, frameSamples }: NonRealTimeVAD): Promise<void> {
  const waiting = new Float32Array(recording.rest.length + samples.length)
  waiting.set(recording.rest)
  waiting.set(samples, recording.rest.length)
  let at = 0
  for (; at + frameSamples <= waiting.length; at += frameSamples) {
    const from = recording.heard
    await frameProcessor.process(waiting.slice(at, at + frameSamples), ({ msg }) =>
      note(msg, from, from + frameSamples),
    )
    recording.heard += frameSamples
  }
  recording.rest = waiting.slice(at)
}

serveRequests<DetectorRequest, DetectorReply>({
  post: (reply) => self.postMessage(reply),
  cancellable: [],
  createAbortError: () => new Error('The speech detector was stopped'),
  async run(request) {
    const { requestId } = request
    if (request.type === 'hear') {
      await hear(request.samples, await (detector ??= load(request.options)))
      return { type: 'heard', requestId }
    }
    const { heard } = recording
    // What it has heard must not count for the next recording.
    if (detector) (await detector).frameProcessor.endSegment(({ msg }) => note(msg, heard, heard))
    const { spoken } = recording
    recording = startRecording()
    return { type: 'finished', requestId, spoken }
  },
})
