/*
 * Drives dictation in a browser, from installing a speech model to the words landing in a prompt,
 * a chat or a terminal. Each test starts a model hub, a server and a browser whose microphone
 * plays scripted sound, then presses the buttons a person would. Three tests put a script into the
 * page that wraps `Worker`, so that flags set on `window` later make the recognizer fail or wait.
 * Such a script works from the next page load on, hence the reload after it. The steps of a test
 * build on one another: counts of prompts and microphone tracks run on.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { dictionary } from 'cmu-pronouncing-dictionary'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'
import { skipWithout } from './kit/system-programs.ts'
import { fakeMicrophone, hearAlong } from './kit/voice/microphone.ts'
import { startModelHub } from './kit/voice/model-hub.ts'
import { giveSystemVoice } from './kit/voice/system-voice.ts'

/**
 * No assertion reads these images. The names are fixed, so a run overwrites the pictures of the
 * run before.
 */
const picture = (page: Page, name: string) => page.screenshot({ path: `.cache/screenshots/voice-${name}.png` })

/** Plays Claude Code. */
const scripted = fileURLToPath(new URL('../src/backend/agents/terminal/testing/scripted-program.ts', import.meta.url))

/** A sentence takes that long to say, with the silence around it. */
const sentence = [{ silence: 1 }, { say: 'Read the fine manual, please.' }, { silence: 1 }] as const
/**
 * Has to grow with `sentence`: dictation is stopped, or the prompt sent, once this much was heard,
 * so a longer sentence would be cut off in the middle.
 */
const sentenceMs = 4500

/** A page loads the runtime of the speech models, of 28 MB, with its first sentence. */
const heard = { timeout: 120_000 }

test('a person installs a speech model at the microphone, dictates without the hub, and teaches it a word', async ({
  skip,
}) => {
  skipWithout('espeak-ng', skip)
  // What is declared with `using` is disposed of in reverse order, so the browser closes before
  // the server, and the server before the hub whose `env` it was given.
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // A prompt with "Hold" keeps the agent at work, which the third way to send needs. The answer
  // has two sentences and an emphasis, so that reading aloud can be checked sentence by sentence
  // and without the asterisks.
  using agent = scriptedAgent({
    prompts: { 'read the fine': [{ do: 'say', text: 'I have read it. It was *long*.' }], Hold: [{ do: 'hang' }] },
  })
  await using hub = await startModelHub()
  await using server = await startServer({ env: hub.env })
  using microphone = fakeMicrophone(...sentence)
  await using browser = await startBrowser({ args: microphone.args })
  const page = await browser.signIn(server)
  const wasHeard = await hearAlong(page)
  if (process.env.SHOW_CONSOLE) page.on('console', (message) => console.log(message.text()))
  const voice = await giveSystemVoice(page)
  // Runs before the scripts of the page on each later load. The installation below therefore still
  // meets the real `Worker`, and the wrapped one is there from the reload that follows it.
  await page.addInitScript(() => {
    const asked: string[] = []
    Object.assign(window, { asked })
    const { Worker: Real } = window
    window.Worker = class extends Real {
      constructor(...given: ConstructorParameters<typeof Worker>) {
        super(...given)
        // As a recognizer says that it is slower than the speaker.
        const pause = { type: 'stream-backpressure', paused: true, queuedMs: 31_000 }
        // Each stream is reported as paused, with 31 seconds waiting, as soon as it starts, and
        // the sentence must still arrive whole. The event sent here has another type than
        // `stream-started`, so the listener does not set itself off again.
        this.addEventListener('message', ({ data: { type, streamId } }) => {
          if (type === 'stream-started') {
            this.dispatchEvent(new MessageEvent('message', { data: { ...pause, streamId } }))
          }
        })
      }
      override postMessage(message: { type: string }) {
        // Notes the exact type `transcribe` and whatever contains `segment`, such as
        // `enqueue-stream-segment`. Other messages to a worker are left out, so an empty list
        // means that no sound was handed over for recognition.
        if (/^transcribe$|segment/.test(message.type)) asked.push(message.type)
        const isDying = message.type === 'enqueue-stream-segment' && 'dies' in window
        // The flag works once. The segment that meets it is dropped and answered with an error,
        // and the next one reaches the real worker, without which Retry could not succeed.
        if (isDying) Reflect.deleteProperty(window, 'dies')
        if (isDying) this.dispatchEvent(new ErrorEvent('error', { message: 'out of memory' }))
        else super.postMessage(message)
      }
    }
  })
  const composer = page.locator('[data-slot="prompt-composer"]')
  // The stop button is awaited before the sound is timed, because it appears when the page
  // listens. Counting from the click would cut the sentence short on a slow machine.
  const speak = async () => {
    await composer.getByRole('button', { name: 'Dictate', exact: true }).click()
    const stop = composer.getByRole('button', { name: 'Stop dictation' })
    await stop.waitFor()
    await wasHeard(sentenceMs)
    await stop.click()
  }

  // Whoever only types waits for nothing that voice needs.
  const loaded = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  expect(
    loaded.filter((name) => /voice-runtime|(?:whisper|qwen|parakeet|kokoro)-worker|vad|\.wasm/.test(name)),
  ).toEqual([])
  // A bundled dictionary can't be told by the name of a script. So the scripts that were loaded
  // are fetched again and searched for the pronunciation of one word.
  const hasLexicon = await page.evaluate(
    async ([scripts, entry]) => {
      const texts = await Promise.all(scripts.map(async (script) => (await fetch(script)).text()))
      return texts.some((text) => text.includes(entry))
    },
    [loaded.filter((name) => name.endsWith('.js')), dictionary.aardvark!] as const,
  )
  expect(hasLexicon).toBe(false)

  await page.getByRole('button', { name: 'Set up dictation' }).click()
  await page.getByRole('button', { name: 'Install Whisper' }).hover()
  await picture(page, 'setup')
  // One file per Whisper model, under a revision called `earlier`. They are put into the cache by
  // hand, and installing has to remove them while it keeps the files it has just fetched.
  const earlier = whisperModels.map(({ modelId }) => `https://hub/${modelId}/resolve/earlier/model.onnx`)
  // `caches.open` creates a cache that doesn't exist yet, so this gives an empty list then, rather
  // than an error.
  const kept = () =>
    page.evaluate(async () => (await (await caches.open('transformers-cache')).keys()).map((key) => key.url))
  await page.evaluate(async (files) => {
    const cache = await caches.open('transformers-cache')
    for (const file of files) await cache.put(file, new Response('large'))
  }, earlier)
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  await page.getByText('Dictation is ready').waitFor()
  // Polled, so that the old files may go a moment after the page says it is ready. The next check
  // makes sure that the cache wasn't simply emptied.
  await expect.poll(async () => (await kept()).filter((file) => earlier.includes(file))).toEqual([])
  expect(await kept()).not.toEqual([])
  // From here on the model can come from nowhere but the browser itself: the hub is gone, and the
  // reload drops whatever the page held in memory.
  await hub.stop()
  await server.restart()
  await page.reload()
  const asked = new Set<string>()
  page.on('request', (request) => void asked.add(new URL(request.url()).origin))

  const task = page.getByRole('textbox', { name: 'What is to be done' })
  await task.fill('First,')
  await speak()
  await picture(page, 'transcribing')
  // Typing goes on at the end while the sentence is still being transcribed. The words must land
  // where the cursor stood when they were spoken, after "First," and before " at once".
  await task.press('End')
  await page.keyboard.type(' at once')
  await expect.poll(() => task.textContent(), heard).toBe('First, read the fine manual at once')
  // `URL` gives the text "null" as the origin of addresses without a host, such as `data:` ones,
  // and these leave the machine as little as the server's own.
  expect([...asked].filter((origin) => origin !== server.origin && origin !== 'null')).toEqual([])

  await addAgent(page, { name: 'Scripted', ...agent })
  // This prompt contains "read the fine" too, so it gets the scripted answer and is the first that
  // `prompts` counts.
  await startTask(page, { folder: repository.path, prompt: 'read the fine print', inPlace: true })
  const conversation = page.getByRole('region', { name: 'Conversation' })
  await conversation.getByText('I have read it.').waitFor()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const dictate = composer.getByRole('button', { name: 'Dictate', exact: true })
  /** The prompts that the agent got. Of a long conversation, a page holds only a part. */
  const prompts = () =>
    agent.received('session/prompt').filter(({ params }) => JSON.stringify(params).includes('read the fine')).length
  const waysToSend = [
    () => prompt.press('Enter'),
    () => composer.getByRole('button', { name: 'Send', exact: true }).click(),
    // The agent is at work by then.
    () => page.keyboard.press('ControlOrMeta+Shift+Enter'),
  ]
  // `round` picks the message in the conversation and gives the count to expect. In round 0 the
  // count is 2: the prompt that started the task and this one. "Hold on" lacks the counted words,
  // so round 2 ends at 4.
  for (const [round, send] of waysToSend.entries()) {
    // The shortcut is to be tried on a busy agent. The hanging prompt sees to that, and the button
    // Stop shows that the turn has begun. `exact` keeps "Stop dictation" from matching.
    if (round === 2) {
      await prompt.fill('Hold on')
      await prompt.press('Enter')
      await composer.getByRole('button', { name: 'Stop', exact: true }).waitFor()
    }
    await prompt.fill('Please')
    await dictate.click()
    await composer.getByRole('button', { name: 'Stop dictation' }).waitFor()
    await wasHeard(sentenceMs)
    // It goes with the words that were said until then.
    await send()
    await conversation.getByText('Please read the fine manual').nth(round).waitFor(heard)
    await expect.poll(prompts).toBe(round + 2)
    // The button is back, so sending has also ended the listening. The words went with the message
    // and must not turn up in the emptied prompt a second time.
    await dictate.waitFor()
    expect(await prompt.textContent()).not.toContain('manual')
  }
  // The numbers carry on from the 4 prompts sent so far, so these rounds end at 5 and 6. Both
  // replace the same heard word, "manual", by "Manuel", and from this the page is to suggest a new
  // word.
  for (const round of [4, 5]) {
    await speak()
    await expect.poll(() => prompt.textContent(), heard).toBe('read the fine manual')
    // Whoever pressed the button can write on, and send.
    await composer.locator('.cm-content:focus').waitFor({ state: 'attached' })
    await prompt.fill('read the fine Manuel')
    await prompt.press('Enter')
    await expect.poll(prompts).toBe(round + 1)
  }
  await page.getByText('New words for dictation').waitFor()
  await picture(page, 'learned')

  await page.getByRole('button', { name: 'Review words' }).click()
  const vocabulary = page.getByRole('region', { name: 'Vocabulary' })
  await vocabulary.getByText('Heard as “manual”').waitFor()
  await picture(page, 'settings')
  await vocabulary.getByRole('button', { name: 'Add Manuel' }).click()
  await vocabulary.getByText('Suggested').waitFor({ state: 'detached' })
  // Holds for the rest of this test: dictation now ends by itself or by a spoken "Send", so most
  // steps below wait for the button Dictate to return instead of pressing stop.
  await page.getByRole('radio', { name: 'Hands-free' }).check()
  await page.keyboard.press('Escape')

  // `splice(0)` returns the list and empties it in one go, so each call tells what was asked since
  // the call before.
  const takeAsked = () => page.evaluate(() => (window as never as { asked: string[] }).asked.splice(0))
  await takeAsked()
  // `hear` sets what the microphone plays when it is opened next, so it has to come before the
  // button is pressed. A click and noise without speech must not reach the recognizer at all.
  microphone.hear({ silence: 1 }, { click: 1 }, { noise: 1 }, { silence: 1 })
  await speak()
  await composer.getByRole('button', { name: 'Dictate', exact: true }).waitFor(heard)
  expect(await takeAsked()).toEqual([])

  // Set on the running page, as a reload would clear it. The wrapped worker removes it at the
  // first segment, and Retry then transcribes the sound that the page kept.
  await page.evaluate(() => Object.assign(window, { dies: true }))
  // It speaks from the moment it is opened, and a page on a busy machine begins to hear it seconds later.
  const untilHeard = { silence: 4 }
  microphone.hear(untilHeard, ...sentence, { silence: 20 })
  await composer.getByRole('button', { name: 'Dictate', exact: true }).click()
  await page.getByText('What you said is kept').waitFor(heard)
  await page.getByRole('button', { name: 'Retry' }).click()
  await expect.poll(() => prompt.textContent(), heard).toBe('read the fine manual')
  // Empties the prompt and the list, so that the checks below can't be met by what the retry left
  // behind.
  await prompt.fill('')
  await takeAsked()

  // Each sentence is written as soon as it was said.
  // Of a single word a busy machine may lose too much. Whoever isn't heard says it again.
  const send = [{ silence: 4 }, { say: 'Send' }] as const
  microphone.hear(untilHeard, ...sentence, ...send, { silence: 4 }, ...send, { silence: 20 })
  await composer.getByRole('button', { name: 'Dictate', exact: true }).click()
  // The title bar says which conversation is spoken to.
  await page.getByRole('button', { name: /^Stop dictation in ./ }).waitFor()
  await expect.poll(() => prompt.textContent(), heard).toContain('read the fine manual')
  await picture(page, 'hands-free')
  // Live text, while the sentence was still being spoken.
  expect((await takeAsked())[0]).toBe('transcribe')
  // Six prompts were counted before, and the spoken "Send" makes the seventh. The word "Send" is
  // said twice in the recording, in case the first is lost.
  await expect.poll(prompts, heard).toBe(7)
  await composer.getByRole('button', { name: 'Dictate', exact: true }).waitFor(heard)

  // Who is read to is not listened to: the microphone would hear the voice.
  await composer.getByRole('button', { name: 'Dictate', exact: true }).click()
  await composer.getByRole('button', { name: 'Stop dictation' }).waitFor()
  // The last button belongs to the newest answer. Pressing it has to end the dictation that was
  // just begun, which the return of Dictate shows.
  await conversation.getByRole('button', { name: 'Read aloud from here' }).last().click()
  await composer.getByRole('button', { name: 'Dictate', exact: true }).waitFor(heard)
  await expect.poll(voice.said).toEqual(['I have read it.'])
  await picture(page, 'reading')
  // The voice is given one sentence at a time: the second is handed over when the first has
  // finished. "It was *long*." arrives without its asterisks.
  await voice.finish()
  await expect.poll(voice.said).toEqual(['I have read it.', 'It was long.'])
  await page.getByRole('button', { name: 'Stop reading aloud' }).click()
  await page.getByRole('button', { name: 'Stop reading aloud' }).waitFor({ state: 'detached' })
}, 600_000)

test('what goes wrong is told, no microphone stays open, and late words land where they were spoken', async ({
  skip,
}) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub()
  await using server = await startServer({ env: hub.env })
  using microphone = fakeMicrophone({ silence: 1 }, { click: 1 }, { noise: 1 }, { silence: 1 })
  // The argument with `fake-ui` makes the browser grant the microphone unasked. Without it the
  // first attempt is refused, until the test gives the permission itself.
  await using browser = await startBrowser({ args: microphone.args.filter((arg) => !arg.includes('fake-ui')) })
  const page = await browser.signIn(server)
  const wasHeard = await hearAlong(page)
  await page.addInitScript(() => {
    const tracks: MediaStreamTrack[] = []
    const { mediaDevices } = navigator
    // The browser insists on `mediaDevices` as `this`, so a copy of the method that isn't bound
    // would throw when called.
    const open = mediaDevices.getUserMedia.bind(mediaDevices)
    mediaDevices.getUserMedia = async (constraints) => {
      // Looked up at every opening. Without the flag there is nothing to wait for; with it,
      // opening hangs until the test resolves the promise, and later openings pass at once.
      await (window as { isOpening?: Promise<void> }).isOpening
      const stream = await open(constraints)
      // Reached after a successful opening, so a refused one adds no track. The list lets the test
      // see later whether each microphone was closed.
      tracks.push(...stream.getTracks())
      return stream
    }
    const held: (() => void)[] = []
    const { Worker: Real } = window
    window.Worker = class extends Real {
      override postMessage(message: { type: string }) {
        if (message.type === 'transcribe') Object.assign(window, { isAsked: true })
        const isDying = message.type === 'transcribe' && 'dies' in window
        const isHeld = message.type === 'transcribe' && 'holds' in window
        // The arrow function keeps `super` and the worker, so calling it later sends the message
        // to the same worker, past these checks. Unlike in the first test, `dies` stays set until
        // the test deletes it.
        if (isHeld) held.push(() => super.postMessage(message))
        else if (isDying) this.dispatchEvent(new ErrorEvent('error', { message: 'out of memory' }))
        else super.postMessage(message)
      }
    }
    Object.assign(window, { tracks, held })
  })
  await page.reload()

  await page.getByRole('button', { name: 'Set up dictation' }).click()
  const kept = () =>
    page.evaluate(async () => (await (await caches.open('transformers-cache')).keys()).map(({ url }) => url).join())
  // The encoder arrives and the decoder hangs, which leaves the installation half done for as long
  // as the test needs.
  for (const path of hub.files.keys()) if (path.includes('decoder')) hub.stalled.add(path)
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  // Cancelling sooner would prove nothing: the cache has to hold a file before its being empty can
  // show that Cancel cleans up.
  await expect.poll(kept, heard).toContain('encoder')
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(kept).toBe('')
  hub.stalled.clear()

  // Copied before `clear`, since the entries have to be put back for Retry to find them.
  const files = [...hub.files]
  hub.files.clear()
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  await page.getByText('Whisper could not be installed').waitFor()
  await picture(page, 'unreachable')
  for (const [path, content] of files) hub.files.set(path, content)
  await page.getByRole('button', { name: 'Retry' }).click()
  await page.getByText('Dictation is ready').waitFor()

  const task = page.getByRole('textbox', { name: 'What is to be done' })
  await task.fill('First,')
  const dictate = page.getByRole('button', { name: 'Dictate', exact: true })
  await dictate.click()
  await page.getByText('Orvane may not use the microphone').waitFor()
  await picture(page, 'refused')
  await page.context().grantPermissions(['microphone'], { origin: server.origin })

  const stop = page.locator('[data-slot="prompt-composer"]').getByRole('button', { name: 'Stop dictation' })
  const speak = async () => {
    await dictate.click()
    await stop.waitFor()
    await wasHeard(sentenceMs)
    await stop.click()
  }
  await speak()
  await page.getByText('No speech was heard').waitFor(heard)
  // `isAsked` is set by the first `transcribe` of the page. Its absence shows that noise was
  // turned down before the recognizer was asked.
  expect(await page.evaluate(() => 'isAsked' in window)).toBe(false)
  expect(await task.textContent()).toBe('First,')

  microphone.hear(...sentence)
  await dictate.click()
  await stop.waitFor()
  await wasHeard(sentenceMs)
  // As a browser tells that the microphone was unplugged.
  await page.evaluate(() =>
    (window as never as { tracks: MediaStreamTrack[] }).tracks.at(-1)!.dispatchEvent(new Event('ended')),
  )
  await page.getByText('The microphone was disconnected').waitFor(heard)
  await picture(page, 'unplugged')
  expect(await task.textContent()).toBe('First, read the fine manual')

  await task.fill('First,')
  // The promise is made inside the page, because its `resolve` function could not be handed over
  // from the test. `dies` is set along with it, so the same dictation first opens late and then
  // fails.
  await page.evaluate(() => {
    const { promise: isOpening, resolve: finishOpening } = Promise.withResolvers<void>()
    Object.assign(window, { dies: true, isOpening, finishOpening })
  })
  await dictate.click()
  await page.getByRole('button', { name: 'Getting ready to listen' }).waitFor()
  // Nobody is told to speak before they are heard.
  expect(await page.getByRole('button', { name: /^Stop dictation/ }).count()).toBe(0)
  await page.evaluate(() => (window as never as { finishOpening: () => void }).finishOpening())
  await page.getByRole('button', { name: 'Stop dictation in New task' }).waitFor()
  await wasHeard(sentenceMs)
  await stop.click()
  await page.getByText('What you said is kept').waitFor(heard)
  await picture(page, 'kept')
  await page.evaluate(() => Reflect.deleteProperty(window, 'dies'))
  await page.getByRole('button', { name: 'Retry' }).click()
  await expect.poll(() => task.textContent(), heard).toBe('First, read the fine manual')

  // The state comes from the tracks themselves. Dispatching an `ended` event, as was done for the
  // unplugged microphone, doesn't change `readyState`, so the page must have stopped that track
  // too.
  const tracks = () =>
    page.evaluate(() =>
      (window as never as { tracks: MediaStreamTrack[] }).tracks.map(({ readyState }) => readyState).join(' '),
    )
  // Waits until the prompt is gone from the page, so what follows surely happens while nobody has
  // it open.
  const leave = async () => {
    await page.getByRole('button', { name: 'Agent graph' }).or(page.getByText('Agent graph')).first().click()
    await task.waitFor({ state: 'detached' })
  }
  const comeBack = () => page.getByText('Tasks', { exact: true }).first().click()
  // Holds back the transcription, so that the draft can be changed and the screen left before the
  // words exist. They must then be added to "Second,", not to the text from before.
  await page.evaluate(() => Object.assign(window, { holds: true }))
  await speak()
  await task.fill('Second,')
  await leave()
  await page.waitForFunction(() => (window as never as { held: unknown[] }).held.length > 0, undefined, heard)
  await page.evaluate(() => {
    Reflect.deleteProperty(window, 'holds')
    for (const send of (window as never as { held: (() => void)[] }).held) send()
  })
  await comeBack()
  await expect.poll(() => task.textContent(), heard).toBe('Second, read the fine manual')
  // Four openings so far: the noise, the unplugged one, the late one and this one. The refused
  // attempt left no track. The next dictation makes five, and the two after it seven.
  expect(await tracks()).toBe('ended ended ended ended')

  const begin = async () => {
    await dictate.click()
    await stop.waitFor()
    await wasHeard(sentenceMs)
  }
  await task.fill('Third,')
  await begin()
  // Nobody pressed stop here. Leaving the screen has to close the microphone and still write down
  // what was said.
  await leave()
  await expect.poll(tracks).toBe('ended ended ended ended ended')
  await comeBack()
  await expect.poll(() => task.textContent(), heard).toBe('Third, read the fine manual')

  // Whoever speaks into another prompt is heard there alone.
  await task.fill('Fourth,')
  await begin()
  await page.keyboard.press('Control+k')
  const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
  // Starting in the panel ends the dictation of the task. Its sentence goes to the task, though
  // the panel was the last to listen.
  await panel.getByRole('button', { name: 'Dictate', exact: true }).click()
  await panel.getByRole('button', { name: 'Stop dictation' }).click()
  await expect.poll(() => task.textContent(), heard).toBe('Fourth, read the fine manual')
  await expect.poll(tracks).toBe('ended ended ended ended ended ended ended')
}, 600_000)

test('“Send it” sends what was said into an empty prompt, and only from where it was said', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  using scripted = scriptedAgent({ prompts: { 'read the fine': [{ do: 'say', text: 'I have read it.' }] } })
  await using hub = await startModelHub()
  await using server = await startServer({ env: hub.env })
  using microphone = fakeMicrophone(...sentence)
  await using browser = await startBrowser({ args: microphone.args })
  const page = await browser.signIn(server)
  const wasHeard = await hearAlong(page)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // Both agents run the same scripted program, so `received` counts the prompts of either. The ids
  // become "a" and "b".
  const agents = ['Ada', 'Bea'].map((name) => ({ id: name[0]!.toLowerCase(), name, ...scripted, env: {}, kind: 'acp' }))
  await app.setSetting(customAgentsKey, JSON.stringify(agents))
  // Settings are stored as JSON, hence the quotes within the quotes. With this value, stopping a
  // dictation also sends it, so the steps below press no send button.
  await app.setSetting('voice.stopBehavior', '"send"')
  await page.addInitScript(() => {
    const held: (() => void)[] = []
    const { Worker: Real } = window
    window.Worker = class extends Real {
      override postMessage(message: { type: string }) {
        const isHeld = message.type === 'transcribe' && 'holds' in window
        if (isHeld) held.push(() => super.postMessage(message))
        else super.postMessage(message)
      }
    }
    Object.assign(window, { held })
  })
  await page.reload()
  const prompts = () => scripted.received('session/prompt').length

  await page.getByRole('button', { name: 'Set up dictation' }).click()
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  await page.getByText('Dictation is ready').waitFor()
  const speakInto = async (composer: Locator) => {
    await composer.getByRole('button', { name: 'Dictate', exact: true }).click()
    await composer.getByRole('button', { name: 'Stop dictation' }).waitFor()
    await wasHeard(sentenceMs)
    await composer.getByRole('button', { name: 'Stop dictation' }).click()
  }
  await speakInto(page.locator('[data-slot="prompt-composer"]'))
  await page.waitForURL(/task-detail/, heard)
  await page.getByRole('region', { name: 'Conversation' }).getByText('I have read it.').waitFor()

  await page.keyboard.press('Control+k')
  const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
  await panel.getByRole('textbox', { name: 'Question for Orvane' }).waitFor()
  await speakInto(panel)
  await panel.getByText('I have read it.').waitFor(heard)

  // Another agent goes on in another chat.
  await panel.getByRole('button', { name: 'Agent settings' }).click()
  await page
    .getByRole('dialog', { name: 'Agent settings' })
    .getByRole('button', { name: /^Agent: / })
    .click()
  await page.getByRole('option', { name: 'Bea' }).click()
  await page.getByRole('button', { name: 'Continue in a new session' }).click()
  await panel.getByText(/^Continues /).waitFor()
  await speakInto(panel)
  await panel.getByText('I have read it.').waitFor(heard)
  // One prompt from the start screen, one from the panel and one from the new session with Bea.
  // The number must still be 3 at the end.
  expect(prompts()).toBe(3)
  expect(JSON.stringify(scripted.received('session/prompt').at(-1))).toContain('read the fine manual')

  await page.evaluate(() => Object.assign(window, { holds: true }))
  await speakInto(panel)
  await page.waitForFunction(() => (window as never as { held: unknown[] }).held.length > 0, undefined, heard)
  const goToChat = async (place: number) => {
    await panel.getByRole('button', { name: /^Chats/ }).click()
    await page.getByRole('menuitemradio').nth(place).click()
  }
  // Leaves the chat that was spoken to, at place 0, while its words are held back. They must
  // neither show up in this chat nor be sent, but wait in the other one.
  await goToChat(1)
  // `holds` is still set, yet nothing is caught again, as the held functions call the real
  // `postMessage` directly.
  await page.evaluate(() => (window as never as { held: (() => void)[] }).held.forEach((send) => send()))
  await expect.poll(() => page.getByRole('button', { name: /^Stop dictation/ }).count(), heard).toBe(0)
  const question = panel.getByRole('textbox', { name: 'Prompt' })
  expect(await question.textContent()).not.toContain('manual')
  await goToChat(0)
  await expect.poll(() => question.textContent(), heard).toBe('read the fine manual')
  expect(prompts()).toBe(3)
}, 600_000)

test('what is said is typed into the terminal of an agent, and Escape ends only the dictation', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  using folder = temporaryFolder()
  const program = join(folder.path, 'claude')
  // `exec` replaces the shell by the program, which so has the terminal to itself, and `"$@"`
  // passes on the arguments. The file must be executable to be started by its path.
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${scripted}" "$@"\n`, { mode: 0o755 })
  await using hub = await startModelHub()
  const env = { ...hub.env, ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined }
  await using server = await startServer({ env })
  using microphone = fakeMicrophone(...sentence)
  await using browser = await startBrowser({ args: microphone.args })
  const page = await browser.signIn(server)
  const wasHeard = await hearAlong(page)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(program))
  await app.addTrustedFolder(folder.path)
  const { sessionId } = await agent.startSession({
    adapterId: 'claude-code',
    strategy: 'terminal',
    worktreePath: folder.path,
    initialPrompt: 'first',
  })
  const stateOf = async () => (await agent.listSessions()).find(({ id }) => id === sessionId)?.state
  // The first prompt has to be dealt with before the terminal is opened, or the dictated words
  // could mix with it.
  await expect.poll(stateOf, { timeout: 60_000 }).toBe('unread')
  await page.goto(`${server.origin}/#/session/${sessionId}`)

  await page.getByRole('button', { name: 'Set up dictation' }).click()
  await page.getByRole('button', { name: 'Install Whisper' }).click()
  await page.getByText('Dictation is ready').waitFor()
  const dictate = page.getByRole('button', { name: 'Dictate', exact: true })
  await dictate.click()
  await page.getByRole('group', { name: 'Dictation' }).waitFor()
  await wasHeard(sentenceMs)
  await picture(page, 'terminal')
  await page.keyboard.press('Escape')
  await dictate.waitFor(heard)
  // The keyboard is the program's again.
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  // Dictation typed the words but didn't submit them. Enter does, and the program's notes then
  // show what really reached it.
  await page.keyboard.press('Enter')
  const notes = () => readFileSync(join(server.home, 'program.jsonl'), 'utf8')
  await expect.poll(notes, { timeout: 30_000 }).toContain('read the fine manual')

  // Whoever goes on in another prompt is heard there to the end.
  microphone.hear(...Array.from({ length: 8 }, () => sentence).flat())
  // The sentence repeats eight times, so there is still speech when the panel takes over. The
  // panel must get its own sentence in full.
  await dictate.click()
  await page.getByRole('group', { name: 'Dictation' }).waitFor()
  await wasHeard(sentenceMs)
  await page.keyboard.press('Control+k')
  const panel = page.getByRole('complementary', { name: 'Ask Orvane' })
  await panel.getByRole('button', { name: 'Dictate', exact: true }).click()
  await panel.getByRole('button', { name: 'Stop dictation' }).waitFor()
  await wasHeard(sentenceMs)
  await panel.getByRole('button', { name: 'Stop dictation' }).click()
  const question = panel.getByRole('textbox', { name: 'Question for Orvane' })
  await expect.poll(() => question.textContent(), heard).toBe('read the fine manual')
}, 600_000)
