import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { startServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'
import { fakeMicrophone } from './kit/voice/microphone.ts'
import { startModelHub } from './kit/voice/model-hub.ts'

const picture = (page: Page, name: string) => page.screenshot({ path: `.cache/screenshots/voice-${name}.png` })

test('a person installs a speech model at the microphone, and dictates without the hub from then on', async ({
  skip,
}) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub()
  await using server = await startServer({ env: hub.env })
  using microphone = fakeMicrophone({ silence: 1 }, { say: 'Read the fine manual, please.' }, { silence: 1 })
  await using browser = await startBrowser({ args: microphone.args })
  const page = await browser.signIn(server)
  if (process.env.SHOW_CONSOLE) page.on('console', (message) => console.log(message.text()))
  page.setDefaultTimeout(30_000)

  await page.getByRole('button', { name: 'Set up dictation' }).click()
  await picture(page, 'setup')
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  await page.getByText('Dictation is ready').waitFor()
  await hub.stop()
  await page.reload()

  const prompt = page.getByRole('textbox', { name: 'What is to be done' })
  await prompt.fill('First,')
  await page.getByRole('button', { name: 'Dictate', exact: true }).click()
  await page.getByRole('button', { name: 'Stop dictation' }).waitFor()
  await page.waitForTimeout(4000)
  await picture(page, 'recording')
  await page.getByRole('button', { name: 'Stop dictation' }).click()
  await expect.poll(() => prompt.textContent(), { timeout: 30_000 }).toBe('First, read the fine manual')
  await picture(page, 'dictated')
})
