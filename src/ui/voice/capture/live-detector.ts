import type { MicVAD, RealTimeVADOptions } from '@ricky0123/vad-web'
import { configureDetectorRuntime } from '#ui/voice/workers/detector/detector-runtime.ts'
import { speechThresholds } from './speech-gate.ts'

type Callbacks = Pick<
  RealTimeVADOptions,
  'onFrameProcessed' | 'onSpeechStart' | 'onSpeechEnd' | 'onVADMisfire' | 'onSpeechRealStart'
>

/**
 * Hears when somebody speaks. It is loaded before the microphone is opened, so that no words are lost, and leaves the
 * stream's tracks to whoever opened them.
 */
export async function createLiveSpeechDetector(
  vadBaseUrl: string,
  openStream: () => Promise<MediaStream>,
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
    getStream: openStream,
    pauseStream: async () => {},
    resumeStream: openStream,
    ortConfig: (runtime) => configureDetectorRuntime(runtime, vadBaseUrl),
  })
}

/** Lets the first hands-free dictation find the worklet and the model loaded. */
export async function warmLiveSpeechDetector(vadBaseUrl: string): Promise<void> {
  const context = new AudioContext()
  const { stream } = context.createMediaStreamDestination()
  const detector = await createLiveSpeechDetector(vadBaseUrl, async () => stream, {}, context).catch((err: unknown) => {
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
