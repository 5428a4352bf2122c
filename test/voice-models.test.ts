import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { startServer } from './kit/server.ts'
import { startModelHub, type ModelHub } from './kit/voice/model-hub.ts'
import { servePinnedPages } from './kit/voice/pinned-pages.ts'
import { softwareGpu } from './kit/voice/voice-page.ts'

const picture = (page: Page, name: string) => page.screenshot({ path: `.cache/screenshots/voice-${name}.png` })

let hub: ModelHub
let pages: Awaited<ReturnType<typeof servePinnedPages>>
beforeAll(async () => {
  hub = await startModelHub({ isFileHost: true })
  pages = await servePinnedPages(hub)
}, 400_000)
afterAll(async () => {
  await pages?.[Symbol.asyncDispose]()
  await hub?.stop()
})

test('Kokoro is installed in the settings, says why that failed, and is removed again', async () => {
  await using server = await startServer({ env: pages.env })
  await using browser = await startBrowser({ args: softwareGpu })
  const page = await browser.signIn(server)
  if (process.env.SHOW_CONSOLE) page.on('console', (message) => console.log(message.text()))
  page.setDefaultTimeout(30_000)

  await page.goto(`${server.origin}/#/settings/voice`)
  const voices = page.getByRole('region', { name: 'Reading aloud' })
  await voices.getByText('Kokoro', { exact: true }).click()
  const install = voices.getByRole('button', { name: 'Install' })
  const [model] = [...hub.files.keys()].filter((path) => path.endsWith('onnx/model.onnx'))
  const content = hub.files.get(model!)!
  const changed = Uint8Array.from(content)
  changed[changed.length - 1]! ^= 1
  hub.files.set(model!, changed)
  await install.click()
  await page.getByText('Kokoro could not be installed').waitFor()
  await picture(page, 'wrong-content')
  hub.files.set(model!, content)

  const devtools = await page.context().newCDPSession(page)
  const limit = (quotaSize?: number) =>
    devtools.send('Storage.overrideQuotaForOrigin', { origin: server.origin, ...(quotaSize && { quotaSize }) })
  await limit(100_000)
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByText('not enough space').waitFor()
  await picture(page, 'full')
  await limit()
  await page.getByRole('button', { name: 'Retry' }).click()
  await voices.getByRole('button', { name: 'Remove' }).waitFor()
  await picture(page, 'kokoro')
  await voices.getByRole('button', { name: 'Remove' }).click()
  await expect.poll(() => install.isVisible()).toBe(true)
}, 400_000)
