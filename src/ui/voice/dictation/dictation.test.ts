/*
 * Runs dictations from the opening of the microphone to the text handed over, with stubs in place
 * of the browser's audio, microphone and workers. A test first calls `stubVoice` with a function
 * that answers the messages posted to the models, then `dictate`, which opens the microphone at
 * once and so needs the stubs in place. In streaming mode it speaks through `say`; a recording
 * gets its samples when it is stopped. The work goes on asynchronously, so the tests wait for a
 * status or a draft. The first tests check spoken commands and the page-wide registration without
 * any stub.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import type { Samples } from '#ui/voice/workers/messages.ts'
import { startDictation, type DictationOptions, type DictationPlace, type Heard } from './dictation.ts'
import { dictationController, createDictationRegistration, type StopReason } from './registration.ts'
import { readSpokenCommand } from './spoken-commands.ts'

// A command must be the whole text, apart from case and punctuation: "Send." counts, a sentence
// that begins with the word doesn't.
test.each([
  ['Send.', 'send'],
  ['¡Enviar!', 'send'],
  ['clear', 'clear'],
  ['Send it to the printer', undefined],
  ['', undefined],
])('%o is the command %o', (text, command) => {
  expect(readSpokenCommand(text)).toBe(command)
})

test('a second dictation ends the first, whose text stays where it is', () => {
  const stops: [string, StopReason][] = []
  const register = (target: string) =>
    createDictationRegistration({
      phase: 'recording',
      target,
      stop: (reason) => stops.push([target, reason]),
      isOnScreen: () => true,
    })
  const [first, second] = [register('first'), register('second')]
  // The first has been superseded by now, so neither its phase nor its release may touch what the
  // controller shows of the second.
  first.setPhase('transcribing')
  first.release()
  expect(isPageNeeded()).toBe(true)
  expect(dictationController.read()).toMatchObject({ phase: 'recording', target: 'second' })
  let changes = 0
  const unsubscribe = dictationController.subscribe(() => changes++)
  // Setting the phase it already has notifies nobody, and the partial text is a value of its own,
  // so the count stays 0.
  second.setPhase('recording')
  second.setPartial('some words')
  expect([changes, dictationController.partial.read()]).toEqual([0, 'some words'])
  expect([dictationController.stop(), stops]).toEqual([
    true,
    [
      ['first', 'keep-draft'],
      ['second', 'follow-setting'],
    ],
  ])
  second.release()
  // The one change is the release; after it there is nothing left to stop.
  expect([changes, dictationController.stop(), isPageNeeded()]).toEqual([1, false, false])
  unsubscribe()
})

/**
 * One second at 16 kHz of a steady tone of about 509 Hz, loud enough to pass the energy check that
 * drops silent sentences.
 */
const speech = Float32Array.from({ length: 16_000 }, (_, n) => 0.1 * Math.sin(n / 5))

interface Asked {
  type: string
  requestId?: string
  [field: string]: unknown
}

const isSpoken = (samples: unknown) => (samples as Samples).length > 0

/** The page's workers outlive a test. */
let answer: (asked: Asked) => object | object[]

/** A microphone into which somebody speaks, and speech models that answer so. */
function stubVoice(models: typeof answer) {
  answer = models
  // Serves as the port of every recorder, so `say` reaches whichever dictation is listening.
  const microphone = new EventTarget()
  class Context {
    sampleRate = 16_000
    audioWorklet = { addModule: async () => {} }
    createMediaStreamSource = () => ({ connect() {} })
    close = async () => {}
  }
  class Recorder {
    port = Object.assign(microphone, {
      start() {},
      // Any message to the port brings one second of speech and then null, before the call
      // returns.
      postMessage: () => {
        for (const data of [speech, null]) microphone.dispatchEvent(new MessageEvent('message', { data }))
      },
    })
  }
  class Model extends EventTarget {
    postMessage(asked: Asked) {
      // Replies come after `postMessage` has returned, as from a real worker. `answer` is looked
      // up only then, so a worker from an earlier test follows the current test's models.
      queueMicrotask(() => {
        // One reply or a list of them; an empty list leaves the message unanswered.
        for (const reply of [answer(asked)].flat()) {
          this.dispatchEvent(new MessageEvent('message', { data: { requestId: asked.requestId, ...reply } }))
        }
      })
    }
    terminate() {}
  }
  vi.stubGlobal('location', { origin: 'http://localhost' })
  vi.stubGlobal('document', { querySelector: () => null })
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [] }) } })
  vi.stubGlobal('AudioContext', Context)
  vi.stubGlobal('AudioWorkletNode', Recorder)
  vi.stubGlobal('Worker', Model)
  onTestFinished(() => void vi.unstubAllGlobals())
  return {
    // Each frame is a copy, so whatever its receiver does to the buffer, `speech` stays whole.
    say: () =>
      microphone.dispatchEvent(
        new MessageEvent('message', { data: { message: 'AUDIO_FRAME', data: speech.buffer.slice() } }),
      ),
  }
}

function dictate(mode: DictationOptions['mode'], onHeard: DictationPlace['onHeard'], readDraft = () => '') {
  const model = { size: 'base', modelId: 'model', revision: 'main' } as const
  return startDictation(
    { engine: 'whisper', model, mode, forceLanguage: false, language: undefined, learnedTerms: [], microphone: {} },
    { target: null, readDraft, isOnScreen: () => true, onHeard, onNothingHeard() {} },
  )
}

test('a dictation that has lasted too long is written, and not sent in the middle of a sentence', async () => {
  const text = 'Mend the login and'
  const answers: Record<string, object> = {
    hear: { type: 'heard' },
    finish: { type: 'finished', spoken: [{ start: 0, end: speech.length }] },
    transcribe: { type: 'transcribe:done', result: { text, runtimeBackend: 'wasm', elapsedMs: 1 } },
  }
  stubVoice(({ type }) => answers[type] ?? {})
  // Faked before the dictation starts, so that the limit of its recording runs on this clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const heard: Heard[] = []
  const { status } = dictate('push-to-talk', (words) => heard.push(words))
  await vi.waitFor(() => expect(status.read().state).toBe('recording'))
  // Exactly the limit, 900,000 ms, with nobody calling `stop`.
  await vi.advanceTimersByTimeAsync(15 * 60_000)
  await vi.waitFor(() => expect(status.read()).toMatchObject({ state: 'error', errorKind: 'too-long' }))
  expect(heard).toMatchObject([{ text, keepDraft: true }])
  vi.useRealTimers()
})

const segmentOf = (streamId: unknown, segmentIndex: number, text: string) => ({
  type: 'segment-transcription',
  streamId,
  segmentIndex,
  result: { text, runtimeBackend: 'wasm', elapsedMs: 1 },
})

test('what is typed while sentences are still being recognised stays whole, and stands behind them', async () => {
  let draft = ''
  const { say } = stubVoice(({ type, streamId, segmentIndex, samples }) => {
    if (type === 'follow') {
      return {
        type: 'followed',
        news: isSpoken(samples) ? [{ type: 'speech-start' }, { type: 'speech-end', samples }] : [],
      }
    }
    if (type === 'stop-following') return { type: 'followed', news: [] }
    if (type === 'start-stream') return { type: 'stream-started' }
    // The first sentence stays unanswered until the second arrives, so both are pending when the
    // typing happens.
    if (segmentIndex !== 2) return []
    draft += 'app.ts'
    return [segmentOf(streamId, 1, 'Mend the login '), segmentOf(streamId, 2, 'and the doors in ')]
  })
  const write = ({ text, draftThen = draft }: Heard) => {
    // Puts the text right behind the draft of that time and keeps what followed. With 'app.ts'
    // typed, the first sentence goes in at 0 and gives 'Mend the login app.ts'; the second goes in
    // at 15, before 'app.ts'.
    draft = draftThen + text + draft.slice(draftThen.length)
  }
  const dictation = dictate('streaming', write, () => draft)
  await vi.waitFor(() => expect(dictation.status.read().state).toBe('streaming-listening'))
  say()
  say()
  await vi.waitFor(() => expect(draft).toBe('Mend the login and the doors in app.ts'))
  dictation.stop('keep-draft')
  await vi.waitFor(() => expect(dictation.status.read().state).toBe('idle'))
})

test('what is said while a spoken "Send" is still being recognised is written, and waits for another', async () => {
  const { say } = stubVoice(({ type, streamId, segmentIndex, samples }) => {
    if (type === 'follow') return { type: 'followed', news: isSpoken(samples) ? [{ type: 'speech-end', samples }] : [] }
    if (type === 'stop-following') return { type: 'followed', news: [] }
    if (type === 'start-stream') return { type: 'stream-started' }
    if (segmentIndex !== 2) return []
    // Both results come in one go, so the second is handed over after the command has already
    // stopped the listening.
    return [segmentOf(streamId, 1, 'Send.'), segmentOf(streamId, 2, 'And the doors.')]
  })
  const heard: Heard[] = []
  const { status } = dictate('streaming', (words, stopListening) => {
    heard.push(words)
    // The dictation doesn't stop itself on "Send"; this call does it, and also makes the next
    // sentence carry `keepDraft`.
    if (words.command) stopListening()
  })
  await vi.waitFor(() => expect(status.read().state).toBe('streaming-listening'))
  say()
  say()
  await vi.waitFor(() => expect(status.read().state).toBe('idle'))
  expect(heard).toMatchObject([{ command: 'send' }, { text: 'And the doors.', keepDraft: true }])
})

test('the sentence in which the speech detector dies can still be written', async () => {
  let frames = 0
  const { say } = stubVoice(({ type, samples }) => {
    if (type === 'start-stream') return { type: 'stream-started' }
    if (type !== 'follow') return []
    // The second spoken chunk fails while the sentence is still open, as no `speech-end` was ever
    // reported.
    if (isSpoken(samples) && ++frames === 2) return { type: 'error', message: 'Out of memory' }
    return { type: 'followed', news: frames > 0 ? [{ type: 'speech-start' }] : [] }
  })
  const { status } = dictate('streaming', () => {})
  await vi.waitFor(() => expect(status.read().state).toBe('streaming-listening'))
  say()
  say()
  await vi.waitFor(() => expect(status.read()).toMatchObject({ state: 'error', error: 'Out of memory' }))
  const end = status.read()
  // Both seconds must be there, at least 32,000 samples, including the chunk that the detector
  // failed on.
  expect(end.state === 'error' && end.unwritten?.length).toBeGreaterThanOrEqual(2 * speech.length)
})

test('whoever cannot open the microphone is told that another program may have it', async () => {
  stubVoice(() => ({}))
  const getUserMedia = () => Promise.reject(new DOMException('Could not start audio source', 'NotReadableError'))
  // Must follow `stubVoice`, which puts in a microphone that opens.
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  const { status } = dictate('push-to-talk', () => {})
  await vi.waitFor(() => expect(status.read()).toMatchObject({ state: 'error', errorKind: 'microphone-busy' }))
})
