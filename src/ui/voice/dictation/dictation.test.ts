import { expect, test, vi } from 'vitest'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { startDictation, type Heard } from './dictation.ts'
import { dictationController, registerDictation, type StopReason } from './registration.ts'
import { readSpokenCommand } from './spoken-commands.ts'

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
    registerDictation({
      phase: 'recording',
      target,
      stop: (reason) => stops.push([target, reason]),
      isOnScreen: () => true,
    })
  const [first, second] = [register('first'), register('second')]
  first.setPhase('transcribing')
  first.release()
  expect(isPageNeeded()).toBe(true)
  expect(dictationController.read()).toMatchObject({ phase: 'recording', target: 'second' })
  let changes = 0
  const unsubscribe = dictationController.subscribe(() => changes++)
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
  expect([changes, dictationController.stop(), isPageNeeded()]).toEqual([1, false, false])
  unsubscribe()
})

/** A microphone into which somebody speaks, and speech models that hear them say `text`. */
function stubVoice(text: string): void {
  const speech = Float32Array.from({ length: 16_000 }, (_, n) => 0.1 * Math.sin(n / 5))
  const answers: Record<string, object> = {
    hear: { type: 'heard' },
    finish: { type: 'finished', spoken: [{ start: 0, end: speech.length }] },
    transcribe: { type: 'transcribe:done', result: { text, runtimeBackend: 'wasm', elapsedMs: 1 } },
  }
  class Context {
    sampleRate = 16_000
    audioWorklet = { addModule: async () => {} }
    createMediaStreamSource = () => ({ connect() {} })
    close = async () => {}
  }
  class Recorder {
    port = Object.assign(new EventTarget(), {
      start() {},
      postMessage: () => {
        for (const data of [speech, null]) this.port.dispatchEvent(new MessageEvent('message', { data }))
      },
    })
  }
  class Model extends EventTarget {
    postMessage({ type, requestId }: { type: string; requestId: string }) {
      const data = { ...answers[type], requestId }
      queueMicrotask(() => this.dispatchEvent(new MessageEvent('message', { data })))
    }
  }
  vi.stubGlobal('location', { origin: 'http://localhost' })
  vi.stubGlobal('document', { querySelector: () => null })
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [] }) } })
  vi.stubGlobal('AudioContext', Context)
  vi.stubGlobal('AudioWorkletNode', Recorder)
  vi.stubGlobal('Worker', Model)
}

test('a dictation that has lasted too long is written, and not sent in the middle of a sentence', async () => {
  stubVoice('Mend the login and')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const heard: Heard[] = []
  const { status } = startDictation(
    {
      engine: 'whisper',
      model: { size: 'base', modelId: 'model', revision: 'main' },
      mode: 'push-to-talk',
      forceLanguage: false,
      language: undefined,
      learnedTerms: [],
      microphone: {},
    },
    {
      target: null,
      readDraft: () => '',
      isOnScreen: () => true,
      onHeard: (words) => heard.push(words),
      onNothingHeard() {},
    },
  )
  await vi.waitFor(() => expect(status.read().state).toBe('recording'))
  await vi.advanceTimersByTimeAsync(15 * 60_000)
  await vi.waitFor(() => expect(status.read()).toMatchObject({ state: 'error', errorKind: 'too-long' }))
  expect(heard).toMatchObject([{ text: 'Mend the login and', keepDraft: true }])
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
