/*
 * Installs voice models through the settings page and uses them in a real browser, first for
 * reading aloud and then for dictation. Both tests take the models from one hub, which is started
 * once for the whole file. Scripts placed in the page before its own code wrap browser functions
 * and note which sounds are played and which workers run. The tests poll these notes, so they can
 * tell that something was said, prepared early or shut down without listening to it.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'
import { skipWithout } from './kit/system-programs.ts'
import { fakeMicrophone, hearAlong } from './kit/voice/microphone.ts'
import { startModelHub, type ModelHub } from './kit/voice/model-hub.ts'
import { servePinnedPages } from './kit/voice/pinned-pages.ts'
import { softwareGpu } from './kit/voice/voice-page.ts'

const picture = (page: Page, name: string) => page.screenshot({ path: `.cache/screenshots/voice-${name}.png` })

/** A sentence takes that long to say, with the silence around it. */
const sentenceMs = 4500

let hub: ModelHub
let pages: Awaited<ReturnType<typeof servePinnedPages>>
beforeAll(async () => {
  hub = await startModelHub({ isFileHost: true })
  pages = await servePinnedPages(hub)
}, 600_000)
afterAll(async () => {
  // Either value may be unset if the setup failed halfway, and clearing up must not hide that
  // failure behind another one. The pages end before the hub they were given.
  await pages?.[Symbol.asyncDispose]()
  await hub?.stop()
})

/** What a page has played so far: the seconds of each sound, and how loud it was. */
async function listenToPage(page: Page) {
  // An init script runs at each new load of a document, before the page's scripts, so both lists
  // start empty then. A change after the `#` in the address loads nothing anew, and the counts go
  // on across such steps.
  await page.addInitScript(() => {
    const played: { seconds: number; peak: number }[] = []
    const { prototype } = AudioBufferSourceNode
    // The second argument of `apply` is the `this` of the call, here the sound's source node. The
    // original function is still called, so the page plays as usual.
    prototype.start = new Proxy(Reflect.get(prototype, 'start') as () => void, {
      apply(start, source: AudioBufferSourceNode, when) {
        const { duration: seconds } = source.buffer!
        const samples = source.buffer!.getChannelData(0)
        // The peak is the largest sample, starting from 0. Samples of -0.2, 0.5 and 0.1 give 0.5,
        // and pure silence gives 0.
        played.push({ seconds, peak: samples.reduce((peak, each) => Math.max(peak, each), 0) })
        Reflect.apply(start, source, when)
      },
    })
    const synthesized: unknown[] = []
    Worker.prototype.postMessage = new Proxy(Reflect.get(Worker.prototype, 'postMessage') as () => void, {
      apply(post, worker: Worker, given: { type: string }[]) {
        if (given[0]!.type === 'synthesize') synthesized.push(given[0])
        Reflect.apply(post, worker, given)
      },
    })
    Object.assign(window, { played, synthesized })
  })
  // The page is already open, so the script takes effect only after a reload.
  await page.reload()
  return () => page.evaluate(() => (window as never as { played: { seconds: number; peak: number }[] }).played)
}

test('Kokoro is installed in the settings, reads replies aloud, each new one if that is wanted, and goes again', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // Both prompts in this test begin with `look`, and each is answered with the same two sentences.
  // The counts of sounds below rely on there being two.
  using agent = scriptedAgent({ prompts: { look: [{ do: 'say', text: 'I have read it. It was long.' }] } })
  await using server = await startServer({ env: pages.env })
  await using browser = await startBrowser({ args: softwareGpu })
  const page = await browser.signIn(server)
  if (process.env.SHOW_CONSOLE) page.on('console', (message) => console.log(message.text()))
  const played = await listenToPage(page)
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'look around', inPlace: true })
  const conversation = page.getByRole('region', { name: 'Conversation' })
  await conversation.getByText('I have read it.').waitFor()
  const place = page.url()

  await page.goto(`${server.origin}/#/settings/voice`)
  const voices = page.getByRole('region', { name: 'Reading aloud' })
  await voices.getByText('Kokoro', { exact: true }).click()
  const install = voices.getByRole('button', { name: 'Install' })
  const [model] = [...hub.files.keys()].filter((path) => path.endsWith('onnx/model.onnx'))
  const content = hub.files.get(model!)!
  // Works on a copy, so that `content` stays intact and can be put back for the retry. Flipping
  // the lowest bit of the last byte keeps the length, so only a check of the content itself can
  // notice the change.
  const changed = Uint8Array.from(content)
  changed[changed.length - 1]! ^= 1
  hub.files.set(model!, changed)
  await install.click()
  await page.getByText('Kokoro could not be installed').waitFor()
  await picture(page, 'wrong-content')
  hub.files.set(model!, content)

  const devtools = await page.context().newCDPSession(page)
  // Without a size, the spread adds nothing and the command goes out without `quotaSize`, which
  // lifts the override. A size of 0 would do the same, as it counts as false.
  const limit = (quotaSize?: number) =>
    devtools.send('Storage.overrideQuotaForOrigin', { origin: server.origin, ...(quotaSize && { quotaSize }) })
  // Far too little room for the model, so the retry gets past the repaired content and fails for
  // want of space.
  await limit(100_000)
  await page.getByRole('button', { name: 'Retry' }).click()
  // The notice before it may still be fading out.
  const noSpace = page.getByRole('alert').filter({ hasText: 'not enough space' })
  await noSpace.waitFor()
  await picture(page, 'full')
  await limit()
  await noSpace.getByRole('button', { name: 'Retry' }).click()
  await voices.getByRole('button', { name: 'Remove' }).waitFor()
  await voices.getByRole('button', { name: 'Listen to Heart' }).first().click()
  await page.getByText('Getting the voice ready').waitFor()
  await expect.poll(async () => (await played()).length, { timeout: 120_000 }).toBe(1)
  // While the first one speaks.
  await voices.getByRole('button', { name: 'Listen to Alloy' }).click()
  await expect.poll(async () => (await played()).length, { timeout: 120_000 }).toBe(2)
  await picture(page, 'kokoro')

  // The two samples from the settings are already counted, and the reply's two sentences bring the
  // count to four.
  await page.goto(place)
  await conversation.getByRole('button', { name: 'Read aloud from here' }).last().click()
  await expect.poll(async () => (await played()).length, { timeout: 120_000 }).toBe(4)
  // The smallest peak is above zero only if none of the sounds was silent.
  expect(Math.min(...(await played()).map(({ peak }) => peak))).toBeGreaterThan(0)
  await page.getByRole('button', { name: 'Stop reading aloud' }).waitFor({ state: 'detached' })

  const everyReply = page.getByRole('button', { name: 'Read replies aloud' })
  await everyReply.click()
  // The setting must be on before the next prompt is sent, as it is that new reply which has to be
  // read without another click.
  await expect.poll(() => everyReply.getAttribute('aria-pressed')).toBe('true')
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill('look again')
  await prompt.press('Enter')
  await expect.poll(async () => (await played()).length, { timeout: 120_000 }).toBe(6)
  // The second sentence was prepared while the first one was said.
  expect(await page.evaluate(() => (window as never as { synthesized: unknown[] }).synthesized.length)).toBe(6)
  await picture(page, 'continuous')

  await page.goto(`${server.origin}/#/settings/voice`)
  await voices.getByRole('button', { name: 'Remove' }).click()
  await install.waitFor()
}, 600_000)

test('Parakeet and Qwen are installed in the settings and hear speech, in the form that the graphics processor can run', async ({
  skip,
}) => {
  skipWithout('espeak-ng', skip)
  await using server = await startServer({ env: pages.env })
  using microphone = fakeMicrophone({ silence: 1 }, { say: 'Hello out there' }, { silence: 1 })
  await using browser = await startBrowser({ args: [...softwareGpu, ...microphone.args] })
  const page = await browser.signIn(server)
  const wasHeard = await hearAlong(page)
  if (process.env.SHOW_CONSOLE) page.on('console', (message) => console.log(message.text()))
  // Pages are promised half precision, as by some graphics processors; the workers find out that there is none.
  await page.addInitScript(() => {
    // This override reaches only the page, because a worker has a global object of its own. That
    // is how the page and its workers come to disagree.
    const features = (globalThis as never as { GPUSupportedFeatures: { prototype: Set<string> } }).GPUSupportedFeatures
    features.prototype.has = () => true
    const running: string[] = []
    const { Worker: Real } = window
    window.Worker = class extends Real {
      readonly #name: string
      constructor(address: string | URL, options?: WorkerOptions) {
        super(address, options)
        // Workers whose address has none of the three names are noted as an empty string, so they
        // don't disturb the searches for a model's name.
        this.#name = /parakeet|qwen|whisper/.exec(`${address}`)?.[0] ?? ''
        running.push(this.#name)
      }
      override terminate() {
        super.terminate()
        // Without this check, ending a worker a second time could make `indexOf` give -1, and
        // `splice(-1, 1)` would strike out the last name, which may belong to another worker.
        if (running.includes(this.#name)) running.splice(running.indexOf(this.#name), 1)
      }
    }
    Object.assign(window, { running })
  })
  await loadAnew(page, `${server.origin}/#/settings/voice`)

  const engines = page.getByRole('radiogroup', { name: 'Speech recognition' })
  const check = page.getByRole('group', { name: 'Try it' })
  const install = async (engine: string) => {
    await engines.locator(`[data-row="${engine}"]`).getByRole('button', { name: 'Install' }).click()
    await page.getByText('Dictation is ready').waitFor()
    await engines.locator(`[data-row="${engine}"]`).getByText('Installed').waitFor()
  }
  // Succeeds only when the expected words have appeared and the model's worker has ended, so the
  // next dictation has to start a worker again.
  const dictate = async (expected: string) => {
    await check.getByRole('button', { name: /^Try/ }).click()
    await check.getByText('Listening').waitFor()
    await wasHeard(sentenceMs)
    await check.getByRole('button', { name: 'Stop', exact: true }).click()
    await check.getByText(expected).waitFor()
    // A model that nobody uses gives its memory back.
    await expect.poll(running).not.toMatch(/parakeet|qwen/)
  }
  const running = () => page.evaluate(() => (window as never as { running: string[] }).running.join())
  await engines.getByRole('button', { name: 'See which quality suits this computer' }).click()
  // The trial must first be seen running. Otherwise the wait for its end would succeed before it
  // had begun.
  await expect.poll(running).toContain('whisper')
  await expect.poll(running, { timeout: 120_000 }).not.toContain('whisper')
  // `caches.open` creates the cache if there is none, so the list is empty rather than an error.
  // It must be empty here, as the trial may not leave its model behind.
  const keptModels = () =>
    page.evaluate(async () => (await (await caches.open('transformers-cache')).keys()).map(({ url }) => url))
  await expect.poll(keptModels).toEqual([])
  await install('parakeet')
  await dictate('read the manual')
  await page.getByText('Parakeet, which dictates now, can’t use these words').waitFor()
  await picture(page, 'parakeet')
  await install('qwen3-asr-1.7b')
  await dictate('Hello out there world')
  // The page was told that half precision works, yet the settings must name the `q4` form, so the
  // choice has to follow what the workers found.
  expect(await engines.getByText('Dictation uses').textContent()).toContain('(q4)')
  await picture(page, 'qwen')

  await engines.locator('[data-row="qwen3-asr-1.7b"]').getByRole('button', { name: 'Remove' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  // The other one takes its place.
  await engines.getByText('Dictation uses Parakeet').waitFor()
  // Dictating once more shows that the remaining model is really used and not just named.
  await dictate('read the manual')
}, 600_000)
