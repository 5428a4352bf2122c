/*
 * Runs speech detection in a worker, over sound that arrives in pieces. For `hear` it gathers the
 * spans of speech and hands them over when the recording finishes; for `follow` it answers each
 * piece with the events it caused. Both share one detector and one recording state, which is
 * replaced at the end of either.
 */
import { Message, NonRealTimeVAD } from '@ricky0123/vad-web'
import type { DetectorOptions, DetectorReply, DetectorRequest, Samples, SpeechNews, SpeechSpan } from '../messages.ts'
import { serveRequests } from '../request-queue.ts'
import { configureDetectorRuntime } from './detector-runtime.ts'

/** The loaded detector. Loading takes longer than running, so it is kept. */
let detector: Promise<NonRealTimeVAD> | undefined

/** The detector's state for the current recording. */
let recording = startRecording()

/**
 * `start`, `heard` and the spans count samples from the beginning of the recording; `rest` holds
 * samples that don't fill a frame yet.
 */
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
  // Without this, `??=` would keep the rejected promise and no later request could load the
  // detector. The caller still sees the failure through the returned promise.
  loading.catch(() => (detector = undefined))
  return loading
}

type SpeechEvent = Parameters<Parameters<NonRealTimeVAD['frameProcessor']['process']>[1]>[0]

/**
 * The start is kept until the matching end arrives, perhaps several requests later.
 */
function note(event: string, from: number, to: number): void {
  if (event === 'SPEECH_START') recording.start = from
  else if (event === 'SPEECH_END') recording.spoken.push({ start: recording.start, end: to })
}

/**
 * Feeds the detector whole frames only and carries the remainder over. If a frame had 1,000
 * samples, a rest of 300 and 900 new ones would give one frame and a rest of 200.
 */
async function hear(
  samples: Samples,
  { frameProcessor, frameSamples }: NonRealTimeVAD,
  onEvent: (event: SpeechEvent, from: number, to: number) => void,
): Promise<void> {
  const waiting = new Float32Array(recording.rest.length + samples.length)
  waiting.set(recording.rest)
  waiting.set(samples, recording.rest.length)
  let at = 0
  for (; at + frameSamples <= waiting.length; at += frameSamples) {
    // The frame's own position, which its events are reported with; `heard` moves on only after
    // the frame is processed.
    const from = recording.heard
    await frameProcessor.process(waiting.slice(at, at + frameSamples), (event) =>
      onEvent(event, from, from + frameSamples),
    )
    recording.heard += frameSamples
  }
  recording.rest = waiting.slice(at)
}

function newsOf(event: SpeechEvent): SpeechNews[] {
  switch (event.msg) {
    case Message.FrameProcessed:
      return [{ type: 'frame', samples: event.frame as Samples }]
    case Message.SpeechStart:
      return [{ type: 'speech-start' }]
    case Message.SpeechRealStart:
      return [{ type: 'speech-confirmed' }]
    case Message.VADMisfire:
      return [{ type: 'misfire' }]
    case Message.SpeechEnd:
      return [{ type: 'speech-end', samples: event.audio as Samples }]
    default:
      return []
  }
}

serveRequests<DetectorRequest, DetectorReply>({
  post: (reply) => self.postMessage(reply),
  cancellable: [],
  createAbortError: () => new Error('The speech detector was stopped'),
  async run(request) {
    const { requestId } = request
    if (request.type === 'hear') {
      // The options matter only to the request that triggers loading; later ones get the detector
      // that is already there.
      await hear(request.samples, await (detector ??= load(request.options)), ({ msg }, ...span) => note(msg, ...span))
      return { type: 'heard', requestId }
    }
    const news: SpeechNews[] = []
    const tell = (event: SpeechEvent) => void news.push(...newsOf(event))
    if (request.type === 'follow') {
      await hear(request.samples, await (detector ??= load(request.options)), tell)
      return { type: 'followed', requestId, news }
    }
    if (request.type === 'stop-following') {
      // Closing the segment may still raise events, so `news` is complete only after this.
      if (detector) (await detector).frameProcessor.endSegment(tell)
      recording = startRecording()
      return { type: 'followed', requestId, news }
    }
    // An open span ends at the last whole frame, as the samples in `rest` never reached the
    // detector.
    const { heard } = recording
    // Ends the open segment, so that its sound doesn't count for the next recording.
    if (detector) (await detector).frameProcessor.endSegment(({ msg }) => note(msg, heard, heard))
    // Read after the segment is closed, which may add a last span, and before the state is
    // replaced.
    const { spoken } = recording
    recording = startRecording()
    return { type: 'finished', requestId, spoken }
  },
})
