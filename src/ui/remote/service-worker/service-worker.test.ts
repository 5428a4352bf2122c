import { existsSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'
import type { Page, Worker } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { pendingNavigationPlace, serviceWorkerPath, voiceRuntimeCache } from '#common/remote-access/service-worker.ts'
import { pushIcons, type ShowPushMessage, type WebPushMessage } from '#common/remote-access/web-push.ts'
import { serveStaticUi } from '#backend/server/http/static-ui.ts'
import { startBrowser, type TestBrowser } from '#test/kit/browser.ts'

/**
 * No slash at the end, so a path that begins with one can be appended to it.
 */
const files = fileURLToPath(new URL('../../public', import.meta.url))
const blank = '<!doctype html><title>Orvane</title>'
const answers: unknown[] = []
/**
 * What the server replies to the next answer. It is read when the request has ended, so a test
 * must set it before the click.
 */
let answer = { status: 200, body: '{"outcome":"answered"}' }

const server = createServer((request, response) => {
  const { pathname } = new URL(request.url!, 'http://server')
  if (request.method === 'POST' && pathname === '/api/push/answer') {
    let body = ''
    request.on('data', (chunk) => (body += chunk))
    request.on('end', () => {
      answers.push(JSON.parse(body))
      response.writeHead(answer.status, { 'Content-Type': 'application/json' }).end(answer.body)
    })
  } else if (pathname === '/') response.writeHead(200, { 'Content-Type': 'text/html' }).end(blank)
  else void serveStaticUi(files, pathname, request, response)
})

/**
 * Empty until the setup has come that far, which is why the teardown asks before it disposes of
 * the browser.
 */
let [browser, page, worker]: [TestBrowser?, Page?, Worker?] = []
let origin = ''

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  browser = await startBrowser()
  const context = await browser.newContext({ permissions: ['notifications'] })
  page = await context.newPage()
  await page.goto(origin)
  // Listens before the registration starts, or the event could pass unheard.
  const found = context.waitForEvent('serviceworker')
  await page.evaluate((path) => navigator.serviceWorker.register(path, { scope: '/' }), serviceWorkerPath)
  worker = await found
  // Waits until a worker is active. The registration itself cannot leave the page, so a boolean is
  // returned in its place.
  await page.evaluate(async () => Boolean(await navigator.serviceWorker.ready))
})
afterAll(async () => {
  // The browser goes first, so that its connections do not keep the server open.
  await browser?.[Symbol.asyncDispose]()
  server.close()
})

/** Runs in the worker, whose functions are global. */
const inWorker = <Answer>(script: string): Promise<Answer> => worker!.evaluate(script)
/**
 * Stands in for a push event, of which it has just the json method. JSON is also a valid
 * JavaScript expression, so the message can be pasted into the script.
 */
const push = (message: WebPushMessage | object) => inWorker(`handlePush({ json: () => (${JSON.stringify(message)}) })`)

interface Shown {
  title: string
  body: string
  icon: string
  silent: boolean
  actions: { action: string }[]
  data: { target?: object; answered?: boolean }
}
/**
 * Notifications cannot leave the worker, so their fields are copied into plain objects. The icon
 * is cut down to its path, because the port differs between runs.
 */
const listShown = () =>
  inWorker<Shown[]>(`changeNotices(() => self.registration.getNotifications()).then((all) => all.map(
    ({ title, body, icon, silent, actions, data }) => ({ title, body, icon: new URL(icon).pathname, silent, actions, data })))`)

/** While no page is open, everything is shown. */
const leave = () => page!.goto('about:blank')
/**
 * Loads the page anew after leave, and brings it to the front so that it counts as looked at.
 */
const comeBack = async () => {
  await page!.goto(origin)
  await page!.bringToFront()
}

// Leaving comes first, so a test starts without an open page and calls comeBack if it needs one.
// The array of answers is emptied in place, since the server keeps adding to that same one.
beforeEach(async () => {
  await leave()
  await inWorker('self.registration.getNotifications().then((all) => all.forEach((each) => each.close()))')
  answers.length = 0
  answer = { status: 200, body: '{"outcome":"answered"}' }
})

/**
 * An origin other than that of the test server.
 */
const target = { url: `${'https://elsewhere.example'}/#/task-detail/t1`, appOrigin: 'https://elsewhere.example' }
const notice: ShowPushMessage = { v: 1, kind: 'show', tag: 't', title: 'Test: Done', body: 'All green.', target }

test('its copies are what the pages have, and each icon is there', async () => {
  const copies = await inWorker(
    '({ PUSH_ICONS, VAD_FILES, VAD_PREFIX, CACHE_NAME, CACHE_ORIGIN, PENDING_DB, PENDING_STORE, PENDING_KEY })',
  )
  const { name, keyOrigin, path, files: runtimeFiles } = voiceRuntimeCache
  const { database, store, key } = pendingNavigationPlace
  expect(copies).toEqual({
    PUSH_ICONS: pushIcons,
    VAD_FILES: runtimeFiles,
    VAD_PREFIX: path,
    CACHE_NAME: name,
    CACHE_ORIGIN: keyOrigin,
    PENDING_DB: database,
    PENDING_STORE: store,
    PENDING_KEY: key,
  })
  // The two pictures that are not in the list of icons are named here by hand.
  const pictures = [
    '/pwa-icon-192.png',
    '/pwa-badge-96.png',
    ...pushIcons.map((icon) => `/notification-icons/${icon}.png`),
  ]
  const missing = pictures.filter((picture) => !existsSync(files + picture))
  expect(missing).toEqual([])
})

// An expected object names just the fields that matter, but lists must agree in length. So each
// case also proves that exactly one notice is shown, and an empty list of actions means no
// buttons.
test.each<[string, object, object]>([
  ['a notice', { icon: 'plan' }, { title: 'Test: Done', body: 'All green.', icon: '/notification-icons/plan.png' }],
  ['an icon that nobody knows', { icon: '../x' }, { icon: '/pwa-icon-192.png' }],
  [
    'a question',
    { answerKey: 'k', actions: [{ action: 'approve', title: 'Allow' }] },
    { actions: [{ action: 'approve' }] },
  ],
  ['a question without buttons', { answerKey: 'k' }, { actions: [], data: { target } }],
  ['another version', { v: 2 }, { title: 'Orvane needs you' }],
])('shows %s', async (_name, of, expected) => {
  // The case overrides the fields of the common notice: with v 2 the title is no longer "Test:
  // Done" but the general one.
  await push({ ...notice, ...of })
  expect(await listShown()).toMatchObject([expected])
})

test('a push that nobody can read is shown as well', async () => {
  const devTools = await page!.context().newCDPSession(page!)
  await comeBack()
  // The id of the registration is told only by this event, so the listener must be there before
  // the domain is enabled. A report without registrations is passed over.
  const registered = new Promise<string>((resolve) =>
    devTools.on(
      'ServiceWorker.workerRegistrationUpdated',
      ({ registrations: [first] }) => first && resolve(first.registrationId),
    ),
  )
  await devTools.send('ServiceWorker.enable')
  await devTools.send('ServiceWorker.deliverPushMessage', { origin, registrationId: await registered, data: 'no JSON' })
  // The push goes through the browser, not through handlePush, so there is no promise of the
  // worker to wait for and the list is polled.
  await expect.poll(listShown).toMatchObject([{ title: 'Orvane needs you' }])
})

test('while the person looks at a page, only what insists is shown', async () => {
  await comeBack()
  await push(notice)
  expect(await listShown()).toEqual([])
  await push({ ...notice, showWhileOpen: true })
  expect(await listShown()).toHaveLength(1)
})

test('a notice that comes together with its withdrawal does not stay', async () => {
  const messages = [notice, { v: 1, kind: 'withdraw', tag: 't' }, { ...notice, tag: 'other', title: 'Another' }]
  // All three are sent without waiting for one another. The withdrawal must still remove the
  // notice tagged t and leave the one tagged other.
  await Promise.all(messages.map(push))
  expect(await listShown()).toMatchObject([{ title: 'Another' }])
})

const withdrawal = { v: 1, kind: 'withdraw', tag: 't', replacement: { title: 'Answered elsewhere', body: '' } }
/**
 * Source text and not an object, because it is pasted into a call in the worker. It has texts for
 * approved and failed, and none for other outcomes.
 */
const pressed = `({ tag: 't', data: { answerKey: 'k', target: {}, answerText: { approved: 'Allowed', failed: 'It failed' } } })`

test('a withdrawn notice gives way to its replacement, but never the mark of an answer', async () => {
  await push(notice)
  await push(withdrawal)
  expect(await listShown()).toMatchObject([{ title: 'Answered elsewhere', silent: true, data: { target } }])
  await inWorker(`handleAnswerClick(${pressed}, 'approve')`)
  expect(answers).toEqual([{ key: 'k', action: 'approve' }])
  // The same withdrawal that replaced the open notice above must now leave the mark "Allowed" as
  // it is.
  await push(withdrawal)
  expect(await listShown()).toMatchObject([{ title: 'Allowed', data: { answered: true } }])
})

// A failed status and an unreadable body both end in the text for failure. The outcome
// already-decided has no text in the pressed notice, so nothing is shown.
test.each([
  ['an error', { status: 500, body: '' }, ['It failed']],
  ['no JSON', { status: 200, body: 'ok' }, ['It failed']],
  ['an outcome without a text', { status: 200, body: '{"outcome":"already-decided"}' }, []],
])('an answer to which the server says %s', async (_name, given, titles) => {
  answer = given
  await inWorker(`handleAnswerClick(${pressed}, 'approve')`)
  expect((await listShown()).map(({ title }) => title)).toEqual(titles)
})

test('a click leads the open page there, and is kept for one that opens without an address', async () => {
  await comeBack()
  // The listener must be in place before the click. Its promise is kept on the window for the
  // later call, and the function returns nothing, since evaluate would wait for a promise it
  // returned.
  await page!.evaluate(() => {
    const heard = new Promise((resolve) =>
      navigator.serviceWorker.addEventListener('message', ({ data }) => resolve(data)),
    )
    Object.assign(window, { heard })
  })
  // Only a real click may focus a window.
  await inWorker(
    `handleNotificationClick({ data: { target: { url: '${origin}/#/a', appOrigin: '${origin}' } } }).catch(() => {})`,
  )
  const heard = page!.evaluate(() => (window as never as { heard: Promise<unknown> }).heard)
  expect(await heard).toEqual({ type: 'orvane-navigate', url: `${origin}/#/a` })
  // Reads the address back from the worker's database, where it must be even though an open page
  // was told of it.
  const stored = `openPendingDb().then((db) => new Promise((resolve) => {
    db.transaction(PENDING_STORE).objectStore(PENDING_STORE).get(PENDING_KEY).onsuccess = ({ target }) => resolve(target.result.url)
  }))`
  expect(await inWorker(stored)).toBe(`${origin}/#/a`)
})

test('the files of the voice detector come from the cache, and nothing else does', async () => {
  // A page loaded after the worker became active is under its control, so its fetches pass through
  // the worker.
  await comeBack()
  // Fills the cache for the wrong paths too, so that a reply of "kept" shows that the cache was
  // used.
  const put = (path: string) =>
    inWorker(`caches.open(CACHE_NAME).then((cache) => cache.put(CACHE_ORIGIN + '${path}', new Response('kept')))`)
  const [file] = ['ort-wasm-simd-threaded.wasm']
  // The first has one folder before a known file. The others have no folder, one too many, or a
  // file that is not on the list.
  const paths = [`/1/${file}`, `/${file}`, `/1/2/${file}`, '/1/other.js'].map(
    (path) => voiceRuntimeCache.path + path.slice(1),
  )
  await Promise.all(paths.map(put))
  const read = (path: string, method = 'GET') =>
    page!.evaluate(
      async ([address, verb]) => {
        const response = await fetch(address!, { method: verb! })
        return [response.status, response.headers.get('content-type'), await response.text()].join(' ')
      },
      [path, method],
    )
  // A response made from a string is text/plain by default, so the type for WebAssembly must come
  // from the worker.
  expect(await read(paths[0]!)).toBe('200 application/wasm kept')
  // The right path is asked for once more with POST, which the cache must not answer either.
  const others = await Promise.all([...paths.slice(1).map((path) => read(path)), read(paths[0]!, 'POST')])
  expect(others.filter((each) => each.includes('kept'))).toEqual([])
})
