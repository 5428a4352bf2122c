/*
 * Measures how long dictation takes once its stop button is clicked, against a plain page that
 * gets the same sounds as a WAV and runs the detector and then the recognizer on them. The app
 * runs in a real browser whose fake microphone plays the speech. Each round times the app first
 * and the plain page second, so both meet the same state of the machine. The medians go into one
 * row, in which dictation may take at most 1.3 times as long.
 */
import { chromium, type Page } from 'playwright-core'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { prepareDist } from '../../scripts/build/prepare.ts'
import { browserOptions } from '../kit/browser.ts'
import { fakeMicrophone } from '../kit/voice/microphone.ts'
import { startModelHub } from '../kit/voice/model-hub.ts'
import { recordSound, type Sound } from '../kit/voice/speech.ts'
import { openVoicePage } from '../kit/voice/voice-page.ts'
import type { Bench } from './bench.ts'
import { openWindow } from './served-window.ts'

const rounds = 3
const speechMs = 20_000
const sentence = 'The tests pass again, and the changes are ready to be reviewed by somebody else.'
/** A little more than 20 s. */
const speech: readonly Sound[] = Array.from({ length: 5 }, () => ({ say: sentence }))

/** Whoever stops speaking waits for the recognizer, and for nothing else. */
const bench: Bench = async () => {
  await prepareDist()
  await using hub = await startModelHub()
  // Disposal runs in reverse, so this page goes before the hub that it was opened with.
  await using bare = await openVoicePage(hub)
  const recording = recordSound(...speech)
  const { size, modelId, revision } = whisperModels[1]!
  const model = { size, modelId, revision, webgpuDtype: 'q8' }
  await bare.start('whisper')
  // Loaded before the first round, so that no timed call includes fetching the model.
  await bare.ask('whisper', { type: 'ensure-model', requestId: 'load', ...model })

  using microphone = fakeMicrophone(...speech, { silence: 60 })
  const browser = await chromium.launch(browserOptions(microphone.args))
  try {
    // Disposed when the try block is left, which is before `finally` closes the browser under it.
    await using window = await openWindow(browser)
    const { page } = window
    await page.getByRole('button', { name: 'Set up dictation' }).click()
    await page.getByRole('button', { name: 'Install Whisper' }).click()
    await page.getByText('Dictation is ready').waitFor()
    await page.keyboard.press('Escape')
    const wav = recording.toString('base64')
    const times: { ours: number[]; yardstick: number[] } = { ours: [], yardstick: [] }
    // The first round only warms up.
    for (let round = 0; round <= rounds; round++) {
      const ours = await dictate(page)
      const yardstick = await transcribe(bare.page, { ...model, requestId: `bare-${round}` }, wav)
      if (round === 0) continue
      times.ours.push(ours)
      times.yardstick.push(yardstick)
    }
    return [
      {
        what: 'from the end of 20 s of speech to its text in the prompt, against the bare detector and recognizer',
        ours: median(times.ours),
        yardstick: median(times.yardstick),
        unit: 'ms',
        wanted: { atMost: 1.3 },
      },
    ]
  } finally {
    await browser.close()
  }
}

export default bench

/**
 * `toSorted` leaves the given list as it is. Three values give index 3 >> 1 = 1, the middle one;
 * an empty list would give undefined in spite of the `!`.
 */
const median = (values: number[]) => values.toSorted((one, other) => one - other)[values.length >> 1]!

/** Speaks for 20 s, and answers how long the text takes from then on. */
async function dictate(page: Page): Promise<number> {
  // Each round begins with an empty prompt, so that text from the round before cannot count for
  // this one.
  await page.getByRole('textbox', { name: 'What is to be done' }).fill('')
  await page.getByRole('button', { name: 'Dictate', exact: true }).click()
  const stop = page.locator('[data-slot=prompt-composer] button[aria-pressed=true]')
  // The 20 s count from the moment the button shows as pressed, not from the click that asks for
  // it.
  await stop.waitFor()
  await page.waitForTimeout(speechMs)
  // The click and both clock readings happen inside the page, so the way between this process and
  // the browser is not counted.
  return stop.evaluate(async (button) => {
    const prompt = document.querySelector('[data-slot=prompt-composer] .cm-content')!
    const started = performance.now()
    ;(button as HTMLButtonElement).click()
    while (!prompt.textContent.includes('manual')) await new Promise((resolve) => setTimeout(resolve, 2))
    return performance.now() - started
  })
}

/**
 * Adds up detection and recognition, one after the other, by the clock of the page. The WAV has
 * already arrived when that clock starts, so its transfer is left out.
 */
const transcribe = (page: Page, model: { requestId: string }, recording: string): Promise<number> =>
  page.evaluate(
    async ([request, wav]) => {
      const started = performance.now()
      await window.voicePage.detectSpeech(wav)
      await window.voicePage.ask('whisper', { ...request, type: 'transcribe', sampleRate: 16_000 } as never, wav)
      return performance.now() - started
    },
    [model, recording] as const,
  )
