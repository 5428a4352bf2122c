import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import type { Samples, SpeechNews } from '#ui/voice/workers/messages.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { listenForSpeech } from '#ui/voice/capture/live-detector.ts'
import { createMicrophoneGate, requestMicrophonePermission } from '#ui/voice/capture/microphone-permission.ts'
import { openMicrophone, type MicrophoneOptions } from '#ui/voice/capture/open-microphone.ts'
import { recordSpeech } from '#ui/voice/capture/record-speech.ts'
import {
  gateRecordedSpeech,
  hasSpeechEnergy,
  joinSegments,
  recordedSpeechGate,
  type SpeechGate,
} from '#ui/voice/capture/speech-gate.ts'
import type { VoiceErrorKind, VoiceStatus } from '#ui/voice/dictation-status.ts'
import { EngineBusyError, VoiceCancelledError, VoiceTimeoutError } from '#ui/voice/engine/engine-client.ts'
import { createLiveText } from './live-text.ts'
import { createPendingSentences } from './pending-sentences.ts'
import { createDictationRegistration, type StopReason } from './registration.ts'
import { DictationRun, RunEndedError, type DictationRunConfig } from './run.ts'
import { readSpokenCommand, type SpokenCommand } from './spoken-commands.ts'

/** A piece of recognised speech. */
export interface Heard {
  text: string
  command?: SpokenCommand | undefined
  /** More is still being heard. */
  streaming: boolean
  /** The dictation was stopped by something else than the person, so the text stays in the draft and isn't sent. */
  keepDraft: boolean
  /** The prompt's text when this was said. The person may have typed since. */
  draftThen: string | undefined
}

/** Where the dictated text goes. */
export interface DictationPlace {
  /** The place's name for the person, such as a task's; null while it has none. */
  target: string | null
  readDraft: () => string
  isOnScreen: () => boolean
  /**
   * For a spoken command, the receiver calls `stopListening`. Sentences that were spoken after it are then still
   * written, except after `cancel`.
   */
  onHeard: (heard: Heard, stopListening: () => void) => void
  /** The recording held only silence, noise or clicks. */
  onNothingHeard: () => void
}

export interface DictationOptions extends DictationRunConfig {
  /** A code of two or three lower-case letters; undefined lets the engine detect the language. */
  language: string | undefined
  microphone: MicrophoneOptions
}

export interface Dictation {
  status: PageValue<VoiceStatus>
  /** The live text of the sentence that is being spoken. */
  partial: PageValue<string>
  /** Ends the dictation, and writes what was said until now. */
  stop(reason: StopReason): void
  /** Ends the dictation, and drops what isn't written yet. */
  cancel(): void
}

/** The recording stops by itself after this time, or it would fill the memory. */
const maxRecordingMs = 15 * 60_000

/**
 * Starts to listen, and hands the recognised text to `place`. The microphone is closed at the end in any case. With
 * `unwritten`, the speech that an earlier dictation could not transcribe is transcribed in place of a new recording.
 */
export function startDictation(options: DictationOptions, place: DictationPlace, unwritten?: Samples): Dictation {
  const status = createPageValue<VoiceStatus>({ state: unwritten ? 'transcribing' : 'streaming-starting' })
  const partial = createPageValue('')
  const { promise: stopped, resolve: stop } = Promise.withResolvers<void>()
  // A person who tries again may have changed the prompt since.
  let keepsDraft = unwritten !== undefined
  /** Why the recording ended without the person stopping it. */
  let interruption: VoiceErrorKind | undefined
  let stream: MediaStream | undefined
  let heard: Samples | undefined
  /** The prompt's text when the recording ended. */
  let recordedDraft: string | undefined

  function stopFor(reason: StopReason): void {
    keepsDraft ||= reason === 'keep-draft'
    stop()
  }
  const handle = createDictationRegistration({
    phase: unwritten ? 'transcribing' : undefined,
    target: place.target,
    isOnScreen: place.isOnScreen,
    stop: stopFor,
  })
  const run = new DictationRun(options)
  const showPartial = (text: string) => {
    partial.set(text)
    handle.setPartial(text)
  }
  const interrupt = (kind: VoiceErrorKind) => {
    interruption ??= kind
    stopFor('keep-draft')
  }
  const closeMicrophone = () => {
    for (const track of stream?.getTracks() ?? []) track.stop()
  }
  const cancel = () => {
    run.release()
    closeMicrophone()
    stop()
  }
  const hand = (text: string, streaming: boolean, draftThen: string | undefined) => {
    if (text === '') return
    const command = readSpokenCommand(text)
    const stopListening = command === 'cancel' ? cancel : () => stopFor('keep-draft')
    place.onHeard({ text, command, streaming, keepDraft: keepsDraft, draftThen }, stopListening)
  }

  async function open(): Promise<MediaStream> {
    const permission = await requestMicrophonePermission(createMicrophoneGate(() => !run.active))
    if (permission === 'denied') throw new DOMException('The system refuses the microphone', 'NotAllowedError')
    run.assertActive()
    const opened = await openMicrophone(options.microphone)
    stream = opened
    if (!run.active) closeMicrophone()
    run.assertActive()
    for (const track of opened.getTracks()) track.addEventListener('ended', () => interrupt('microphone-lost'))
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
      heard = unwritten ?? (await record(gate, failed))
      await prepared
      await transcribe(await run.wait(gate.finish(heard)))
    } finally {
      gate.close()
    }
  }

  /** Records until the person stops, or until `failed` rejects. */
  async function record(gate: SpeechGate, failed: Promise<unknown>): Promise<Samples> {
    const recorder = await recordSpeech(await open(), gate.push)
    handle.setPhase('recording')
    status.set({ state: 'recording' })
    const limit = setTimeout(() => interrupt('too-long'), maxRecordingMs)
    await Promise.race([stopped, failed]).catch(() => {})
    clearTimeout(limit)
    recordedDraft = place.readDraft()
    handle.setPhase('transcribing')
    status.set({ state: 'transcribing' })
    const recording = await recorder.stop()
    closeMicrophone()
    return recording
  }

  async function transcribe(speech: Samples | undefined): Promise<void> {
    if (!speech) return place.onNothingHeard()
    const request = run.client.transcribe(speech, { language: options.language, draft: place.readDraft() })
    const { text } = await run.wait(request.result)
    if (text === '') place.onNothingHeard()
    else hand(text, false, recordedDraft)
  }

  async function listen(): Promise<void> {
    const vadBaseUrl = await run.prepare()
    const { client } = run
    const sentences = createPendingSentences(place.readDraft)
    const liveText = createLiveText({
      transcribe: (audio) => client.transcribe(audio, { language: options.language, draft: place.readDraft() }),
      show: showPartial,
    })
    let failure: Error | undefined

    const speech = client.startStream({
      language: options.language,
      draft: place.readDraft(),
      onPartial: (_index, text) => showPartial(text),
      onSegment(index, { text }) {
        const draftThen = sentences.take(index)
        showPartial('')
        if (run.active) sentences.keepBehind(() => hand(text, true, draftThen))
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
      const hear = (news: SpeechNews) => {
        switch (news.type) {
          case 'speech-start':
            sentences.begin()
            return liveText.begin()
          case 'speech-confirmed':
            return liveText.confirm()
          case 'frame':
            return liveText.hear(news.samples)
          case 'misfire':
            sentences.drop()
            liveText.end()
            return showPartial('')
          case 'speech-end': {
            liveText.end()
            if (!run.active || !hasSpeechEnergy(news.samples, speechSampleRate, recordedSpeechGate)) {
              return sentences.drop()
            }
            const index = sentences.complete(news.samples)
            // A slow recognizer has its sentences wait in line. One that has failed answers no more.
            if (!failure) speech.enqueue(index, news.samples)
          }
        }
      }
      const listener = await listenForSpeech(vadBaseUrl, open, hear)
      try {
        run.assertActive()
        handle.setPhase('recording')
        status.set({ state: 'streaming-listening' })
        await Promise.race([stopped, listener.failed])
        handle.setPhase('transcribing')
        status.set({ state: 'streaming-stopping' })
      } finally {
        // Stopping the listener hands over the sentence that is being spoken.
        await listener.stop().catch(() => {})
        closeMicrophone()
      }
      await run.wait(speech.finish())
      if (failure) throw failure
    } catch (err) {
      heard = joinSegments(sentences.unwritten(), speechSampleRate / 2)
      speech.cancel()
      throw err
    }
  }

  /** The status after a failure. It keeps the speech that wasn't transcribed, so that the person can try again. */
  function describeEnd(err: Error): VoiceStatus {
    // The usual limit is left out: it would take a few words in a long silence for a click.
    const anySound = { ...recordedSpeechGate, maxPeakToRmsRatio: Infinity }
    const isKept = run.active && heard && hasSpeechEnergy(heard, speechSampleRate, anySound)
    if (isKept) return { ...describeError(err), unwritten: heard }
    return isQuiet(err, run) ? { state: 'idle' } : describeError(err)
  }

  const work = options.mode === 'streaming' && !unwritten ? listen() : transcribeRecording()
  void work
    .then(
      () =>
        status.set(interruption ? { state: 'error', error: interruption, errorKind: interruption } : { state: 'idle' }),
      (err: unknown) => status.set(describeEnd(err as Error)),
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
    stop: stopFor,
    cancel,
  }
}

const isListening = ({ state }: VoiceStatus) =>
  state === 'streaming-listening' || state === 'streaming-paused-backpressure'

const isQuiet = (err: unknown, run: DictationRun) =>
  err instanceof RunEndedError || err instanceof VoiceCancelledError || !run.active

function describeError(err: Error): Extract<VoiceStatus, { state: 'error' }> {
  const errorKind = kindOf(err)
  return { state: 'error', error: err.message || err.name, ...(errorKind && { errorKind }) }
}

function kindOf(err: Error): VoiceErrorKind | undefined {
  if (err instanceof EngineBusyError) return 'engine-busy'
  if (err instanceof VoiceTimeoutError) return 'timed-out'
  if (!(err instanceof DOMException)) return 'model-failed'
  if (err.name === 'NotAllowedError') return 'permission-denied'
  if (err.name === 'NotReadableError') return 'microphone-busy'
  return err.name === 'NotFoundError' ? 'no-microphone' : undefined
}
