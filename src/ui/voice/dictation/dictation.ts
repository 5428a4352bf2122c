import type { Samples } from '#ui/voice/workers/messages.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { createLiveSpeechDetector } from '#ui/voice/capture/live-detector.ts'
import { openMicrophone, type MicrophoneOptions } from '#ui/voice/capture/open-microphone.ts'
import { createPartialWindow } from '#ui/voice/capture/partial-window.ts'
import { recordSpeech } from '#ui/voice/capture/record-speech.ts'
import {
  gateRecordedSpeech,
  hasSpeechEnergy,
  recordedSpeechGate,
  speechSampleRate,
  type SpeechGate,
} from '#ui/voice/capture/speech-gate.ts'
import type { VoiceErrorKind, VoiceStatus } from '#ui/voice/dictation-status.ts'
import {
  EngineBusyError,
  VoiceCancelledError,
  VoiceTimeoutError,
  type SpokenText,
  type VoiceRequest,
} from '#ui/voice/engine/engine-client.ts'
import { registerDictation, type StopReason } from './registration.ts'
import { DictationRun, RunEndedError, type DictationRunConfig } from './run.ts'
import { readSpokenCommand, type SpokenCommand } from './spoken-commands.ts'

/** What was heard. */
export interface Heard {
  text: string
  command?: SpokenCommand | undefined
  /** More is still being heard. */
  streaming: boolean
  /** Nothing may be sent: the dictation was stopped for something else. */
  keepDraft: boolean
}

/** The prompt that somebody speaks into. */
export interface DictationPlace {
  /** As people call it. */
  target: string | null
  readDraft: () => string
  isOnScreen: () => boolean
  onHeard: (heard: Heard) => void
  /** All was silence, noise or clicks. */
  onNothingHeard: () => void
}

export interface DictationOptions extends DictationRunConfig {
  /** Two or three lower-case letters; nothing where the engine is to find out. */
  language: string | undefined
  microphone: MicrophoneOptions
}

export interface Dictation {
  status: PageValue<VoiceStatus>
  /** What was heard of the sentence that is being spoken. */
  partial: PageValue<string>
  /** Writes what was said until now. */
  stop(reason: StopReason): void
  /** Forgets what isn't written yet. */
  cancel(): void
}

/** Longer speech would fill the memory. It is written then, as if the person had stopped. */
const maxRecordingMs = 15 * 60_000
/** A recognizer that is slower than the speaker has no time for words that will change again. */
const maxPartialMs = 800

class MicrophoneLostError extends Error {}

/** Listens until it is stopped, and hands over what was said. The microphone is closed in any case. */
export function startDictation(options: DictationOptions, place: DictationPlace): Dictation {
  const status = createPageValue<VoiceStatus>({ state: 'streaming-starting' })
  const partial = createPageValue('')
  const { promise: stopped, resolve: stop } = Promise.withResolvers<void>()
  let keepsDraft = false
  let wasLost = false
  let stream: MediaStream | undefined

  const handle = registerDictation({
    phase: 'recording',
    target: place.target,
    isOnScreen: place.isOnScreen,
    stop(reason) {
      keepsDraft ||= reason === 'keep-draft'
      stop()
    },
  })
  const run = new DictationRun(options)
  const showPartial = (text: string) => {
    partial.set(text)
    handle.setPartial(text)
  }
  const closeMicrophone = () => {
    for (const track of stream?.getTracks() ?? []) track.stop()
  }
  const hand = (text: string, streaming: boolean) => {
    if (text === '') return
    place.onHeard({ text, command: readSpokenCommand(text), streaming, keepDraft: keepsDraft })
  }

  async function open(): Promise<MediaStream> {
    const opened = await openMicrophone(options.microphone)
    stream = opened
    if (!run.active) closeMicrophone()
    run.assertActive()
    for (const track of opened.getTracks()) {
      track.addEventListener('ended', () => {
        wasLost = true
        keepsDraft = true
        stop()
      })
    }
    return opened
  }

  async function transcribeRecording(): Promise<void> {
    const prepared = run.prepare()
    // Whoever speaks at once isn't kept waiting for the engine, whose failure still ends the recording.
    const failed = prepared.then(
      () => stopped,
      (err: unknown) => Promise.reject(err as Error),
    )
    failed.catch(() => {})
    const gate = gateRecordedSpeech(prepared.then((vadBaseUrl) => ({ ...recordedSpeechGate, vadBaseUrl })))
    try {
      await transcribe(gate, prepared, failed)
    } finally {
      gate.close()
    }
  }

  async function transcribe(gate: SpeechGate, prepared: Promise<unknown>, failed: Promise<unknown>): Promise<void> {
    const recorder = await recordSpeech(await open(), gate.push)
    status.set({ state: 'recording' })
    const limit = setTimeout(stop, maxRecordingMs)
    let recording: Samples
    try {
      await Promise.race([stopped, failed])
    } finally {
      clearTimeout(limit)
      handle.setPhase('transcribing')
      status.set({ state: 'transcribing' })
      recording = await recorder.stop()
      closeMicrophone()
    }
    await prepared
    const speech = await run.wait(gate.finish(recording))
    if (!speech) return place.onNothingHeard()
    const request = run.client.transcribe(speech, { language: options.language, draft: place.readDraft() })
    const { text } = await run.wait(request.result)
    if (text === '') place.onNothingHeard()
    else hand(text, false)
  }

  async function listen(): Promise<void> {
    const vadBaseUrl = await run.prepare()
    const { client } = run
    const frames = createPartialWindow(recordedSpeechGate.preSpeechPadMs, speechSampleRate)
    let segments = 0
    let snapshot: VoiceRequest<SpokenText> | undefined
    let hasTimeForPartials = true
    let failure: Error | undefined

    const hearSnapshot = (audio: Samples) => {
      const own = client.transcribe(audio, { language: options.language, draft: place.readDraft() })
      snapshot = own
      own.result
        .then(({ text, elapsedMs }) => {
          hasTimeForPartials = elapsedMs <= maxPartialMs
          if (snapshot === own) showPartial(text)
        })
        .catch(() => {})
        .finally(() => {
          if (snapshot === own) snapshot = undefined
        })
    }
    const forgetSnapshot = () => {
      frames.close()
      snapshot?.cancel()
      snapshot = undefined
    }
    const speech = client.startStream({
      language: options.language,
      draft: place.readDraft(),
      onPartial: (_index, text) => showPartial(text),
      onSegment(_index, { text }) {
        showPartial('')
        if (run.active) hand(text, true)
      },
      onFailed(_index, error) {
        failure ??= error
        stop()
      },
      onBackpressure: (isPaused) =>
        isListening(status.read()) &&
        status.set({ state: isPaused ? 'streaming-paused-backpressure' : 'streaming-listening' }),
    })
    speech.started.catch((err: unknown) => {
      failure ??= err as Error
      stop()
    })
    try {
      const detector = await createLiveSpeechDetector(vadBaseUrl, open, {
        onSpeechStart: () => frames.open(),
        onFrameProcessed(_probabilities, frame) {
          const audio = frames.pushFrame(frame as Samples, !snapshot && hasTimeForPartials)
          if (audio) hearSnapshot(audio)
        },
        onVADMisfire() {
          forgetSnapshot()
          showPartial('')
        },
        onSpeechEnd(audio) {
          forgetSnapshot()
          const isPaused = status.read().state === 'streaming-paused-backpressure'
          if (!isPaused && run.active && hasSpeechEnergy(audio as Samples, speechSampleRate, recordedSpeechGate)) {
            speech.enqueue(segments++, audio as Samples)
          }
        },
      })
      try {
        await detector.start()
        run.assertActive()
        status.set({ state: 'streaming-listening' })
        await stopped
        handle.setPhase('transcribing')
        status.set({ state: 'streaming-stopping' })
      } finally {
        // Hands over what was being said. One that never had a microphone can't be ended, and has nothing to say.
        await detector.destroy().catch(() => {})
        closeMicrophone()
      }
      await run.wait(speech.finish())
      if (failure) throw failure
    } catch (err) {
      speech.cancel()
      throw err
    }
  }

  const work = options.mode === 'streaming' ? listen() : transcribeRecording()
  void work
    .then(
      () => status.set(wasLost ? describeError(new MicrophoneLostError('The microphone was lost')) : { state: 'idle' }),
      (err: unknown) => status.set(isQuiet(err, run) ? { state: 'idle' } : describeError(err as Error)),
    )
    .finally(() => {
      closeMicrophone()
      showPartial('')
      run.release()
      handle.release()
    })
  return {
    status,
    partial,
    stop(reason) {
      keepsDraft ||= reason === 'keep-draft'
      stop()
    },
    cancel() {
      run.release()
      closeMicrophone()
      stop()
    },
  }
}

const isListening = ({ state }: VoiceStatus) =>
  state === 'streaming-listening' || state === 'streaming-paused-backpressure'

const isQuiet = (err: unknown, run: DictationRun) =>
  err instanceof RunEndedError || err instanceof VoiceCancelledError || !run.active

function describeError(err: Error): VoiceStatus {
  const errorKind = kindOf(err)
  return { state: 'error', error: err.message || err.name, ...(errorKind && { errorKind }) }
}

function kindOf(err: Error): VoiceErrorKind | undefined {
  if (err instanceof MicrophoneLostError) return 'microphone-lost'
  if (err instanceof EngineBusyError) return 'engine-busy'
  if (err instanceof VoiceTimeoutError) return 'timed-out'
  if (!(err instanceof DOMException)) return 'model-failed'
  if (err.name === 'NotAllowedError') return 'permission-denied'
  return err.name === 'NotFoundError' ? 'no-microphone' : undefined
}
