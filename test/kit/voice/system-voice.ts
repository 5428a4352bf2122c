/*
 * Replaces the page's speech synthesis with one that only records utterances, and lets a test read
 * their texts and end the latest.
 */
import type { Page } from 'playwright-core'

/** Stands in for the system's speech, which a browser without a desktop lacks. `finish` ends what is being said. */
export async function giveSystemVoice(page: Page) {
  // Runs before the page's own scripts, and again on each navigation, which empties `said`. So it
  // has to be added before the page is opened.
  await page.addInitScript(() => {
    class Utterance extends EventTarget {
      text: string
      constructor(text: string) {
        super()
        this.text = text
      }
    }
    const said: Utterance[] = []
    const voices = [
      { voiceURI: 'ada', name: 'Ada', lang: 'en-GB', localService: true, default: true },
      { voiceURI: 'far', name: 'Far', lang: 'en-US', localService: false, default: false },
    ]
    const speechSynthesis = Object.assign(new EventTarget(), {
      getVoices: () => voices,
      speak: (utterance: Utterance) => said.push(utterance),
      // No utterance ends by itself. With nothing said, this does nothing.
      cancel: () => said.at(-1)?.dispatchEvent(new Event('end')),
    })
    // A plain assignment would not replace `window.speechSynthesis`, which has only a getter.
    for (const [name, value] of Object.entries({ SpeechSynthesisUtterance: Utterance, speechSynthesis, said }))
      Object.defineProperty(window, name, { value, configurable: true })
  })
  return {
    said: () => page.evaluate(() => (window as never as { said: { text: string }[] }).said.map(({ text }) => text)),
    finish: () => page.evaluate(() => speechSynthesis.cancel()),
  }
}
