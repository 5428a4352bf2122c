/*
 * Tests how drafts are kept in step between pages, the browser's storage and the back end. The
 * drafts code is bundled once into a plain script and put into otherwise ordinary pages, where
 * `call` runs its functions by name. `startDrafts` gives each test its own server, browser and
 * task, and `open` adds pages that can be cut off from the API. The tests type in one page and
 * then poll the database and the other pages, because changes arrive there with a delay.
 */
import type { BrowserContext } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { startTestServer } from '#backend/server/testing/test-backend.ts'
import { startBrowser } from './kit/browser.ts'
import { openDraftStorage } from './kit/draft-storage.ts'

/**
 * Builds in memory and returns the code of the only chunk. The format is `iife` because an init
 * script runs as a classic script, not as a module. Vite leaves `process.env.NODE_ENV` alone in
 * library builds, and a browser has no `process`, so it is replaced here.
 */
async function bundlePage(): Promise<string> {
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      minify: false,
      lib: { entry: 'src/ui/foundation/drafts/testing/drafts-page.ts', formats: ['iife'], name: 'page' },
    },
  })) as [Rolldown.RolldownOutput]
  return output[0].code
}

/**
 * The build starts when the module loads, and each page awaits this same promise, so it runs once
 * for the whole file.
 */
const script = bundlePage()

async function startDrafts() {
  const [{ root, server, signIn }, browser] = await Promise.all([startTestServer(), startBrowser()])
  onTestFinished(() => browser[Symbol.asyncDispose]())
  const { id: taskId } = root.db.createTask({ name: 'Drafts', prompt: '' })
  const own = { taskId, draftId: '' }

  /** Opens a page; without a context, in a browser of its own. */
  async function open(context?: BrowserContext) {
    // Pages of one context share their storage like tabs of a browser; a new context begins with
    // none.
    const page = await (context ?? (await browser.newContext())).newPage()
    let isOffline = false
    // The flag is read at each request, so a page can go offline and back without new routes. Only
    // the API is cut off, which is why an offline page can still be reloaded.
    await page.route('**/api/**', (route) => (isOffline ? route.abort() : route.continue()))
    await page.addInitScript(await script)
    await page.goto(`${server.origin}/#${signIn().token}`)
    // The argument travels as JSON inside the expression, so it can hold plain data only.
    const call = (name: string, argument: object) => page.evaluate(`drafts.${name}(${JSON.stringify(argument)})`)
    await call('follow', own)
    return { page, call, setOffline: (offline: boolean) => (isOffline = offline) }
  }
  return { db: root.db, origin: server.origin, own, open }
}

test('two browsers edit one draft, one of them offline, and end on the same text and revision', async () => {
  const { db, own, open } = await startDrafts()
  const { taskId } = own
  const tab = { taskId, draftId: 'tab' }
  const [desk, train] = await Promise.all([open(), open()])
  // The database settles first; its revision is then what both pages have to show along with the
  // text.
  async function agreeOn(ref: typeof own, text: string) {
    await expect.poll(() => db.getTaskDraft(taskId, ref.draftId)?.text).toBe(text)
    const { rev } = db.getTaskDraft(taskId, ref.draftId)!
    for (const { call } of [desk, train]) await expect.poll(() => call('read', ref)).toMatchObject({ text, rev })
  }

  await desk.call('type', { ...own, text: 'Mend the login page today' })
  await agreeOn(own, 'Mend the login page today')

  train.setOffline(true)
  // Both edits start from `Mend the login page today`. One adds the ending, the other changes the
  // first word, and the merged text must hold both changes.
  await train.call('type', { ...own, text: 'Mend the login page today, with a test' })
  await train.call('type', { ...tab, text: 'Written in a tunnel' })
  await desk.call('type', { ...own, text: 'Rewrite the login page today' })
  // The desk's edit has to be stored before the train comes back, so that the train's edit meets a
  // newer revision and must be merged.
  await expect.poll(() => db.getTaskDraft(taskId, '')?.text).toBe('Rewrite the login page today')
  // What was not sent outlives its page.
  await train.page.reload()
  train.setOffline(false)
  await agreeOn(own, 'Rewrite the login page today, with a test')
  await agreeOn(tab, 'Written in a tunnel')

  await desk.call('remove', tab)
  await expect.poll(() => train.call('read', tab)).toEqual({ tabs: [] })
  await train.call('type', { ...own, text: '' })
  await expect.poll(() => desk.call('read', own)).toEqual({ rev: null, tabs: [] })
  expect(db.listTaskDrafts(taskId)).toEqual([])
})

test('what a page had not stored when it was closed is there in all others', async () => {
  const { db, origin, own, open } = await startDrafts()
  const { page, call } = await open()
  const other = await open(page.context())
  await other.call('readAll', own)
  other.setOffline(true)
  await call('begin', { ...own, text: 'half' })
  await expect.poll(() => db.getTaskDraft(own.taskId, '')?.text).toBe('half')
  const storage = await openDraftStorage(page.context(), origin)
  // Storage is held before the last words are typed, and the page closes right after them, so the
  // other page must learn of them while storage is still held.
  await storage.hold()
  await call('goOn', { ...own, text: 'whole text' })
  await page.close()

  const newest = { task: 'whole text', file: 'bytes', session: 'whole text', launcher: {} }
  // Until the release just the session's text is expected; the full set is compared afterwards.
  await expect.poll(() => other.call('readAll', own)).toMatchObject({ session: newest.session })
  await storage.release()
  // The back end has only the half, which must not take the place of what the browser has.
  other.setOffline(false)
  await other.call('follow', own)
  await other.call('save', {})
  const next = await open(page.context())
  await expect.poll(() => next.call('readAll', own)).toEqual(newest)
  await expect.poll(() => other.call('read', own)).toMatchObject({ text: newest.task })
})

test('a draft that was sent does not come back with the answer that its page no longer heard', async () => {
  const { db, own, open } = await startDrafts()
  const { page, call } = await open()
  const isStored = Promise.withResolvers<void>()
  // Playwright asks the route added last first. This one lets the back end store the draft but
  // never answers the page, which therefore does not learn that its text arrived.
  await page.route('**/api/task-drafts/put', async (route) => {
    await route.fetch()
    isStored.resolve()
  })
  await call('type', { ...own, text: 'half' })
  // Emptying the draft before the first text was stored would not lead to the case meant here.
  await isStored.promise
  await call('type', { ...own, text: '' })
  await page.unroute('**/api/task-drafts/put')
  await page.reload()
  // The reload runs the script afresh, so the page has to follow the draft again.
  await call('follow', own)
  await expect.poll(() => db.getTaskDraft(own.taskId, '')).toBeNull()
  await expect.poll(() => call('read', own)).toMatchObject({ text: '', rev: null })
})
