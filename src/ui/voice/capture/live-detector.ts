import type { MicVAD, RealTimeVADOptions } from '@ricky0123/vad-web'
import { configureDetectorRuntime, speechThresholds } from './speech-gate.ts'

type Callbacks = Pick<
  RealTimeVADOptions,
  'onFrameProcessed' | 'onSpeechStart' | 'onSpeechEnd' | 'onVADMisfire' | 'onSpeechRealStart'
>

/** Hears when somebody speaks. It takes the stream as it is, and leaves its tracks to whoever opened them. */
export async function createLiveSpeechDetector(
  vadBaseUrl: string,
  stream: MediaStream,
  callbacks: Partial<Callbacks>,
  audioContext?: AudioContext,
): Promise<MicVAD> {
  const { MicVAD: Detector } = await import('@ricky0123/vad-web')
  return Detector.new({
    ...speechThresholds,
    ...callbacks,
    ...(audioContext && { audioContext }),
    model: 'legacy',
    baseAssetPath: vadBaseUrl,
    onnxWASMBasePath: vadBaseUrl,
    processorType: 'AudioWorklet',
    startOnLoad: false,
    submitUserSpeechOnPause: true,
    getStream: async () => stream,
    pauseStream: async () => {},
    resumeStream: async () => stream,
    ortConfig: (runtime) => configureDetectorRuntime(runtime, vadBaseUrl),
  })
}

/** Lets the first hands-free dictation find the worklet and the model loaded. */
export async function warmLiveSpeechDetector(vadBaseUrl: string): Promise<void> {
  const context = new AudioContext()
  const { stream } = context.createMediaStreamDestination()
  const detector = await createLiveSpeechDetector(vadBaseUrl, stream, {}, context).catch((err: unknown) => {
    void context.close().catch(() => {})
    throw err
  })
  try {
    await detector.start()
  } finally {
    await detector.destroy().catch(() => {})
    for (const track of stream.getTracks()) track.stop()
    await context.close().catch(() => {})
  }
}
