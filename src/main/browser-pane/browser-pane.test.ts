/*
 * Drives the browser pane host over a real Chromium against an HTTP server on this machine, and
 * checks what an agent's operations and a person's view do to live pages. The server, the browser
 * and the host are shared by the whole suite, so tests attach their tabs under different ids, and
 * `opened` and `held` outlive a single test. `openTab` opens a page, attaches it and returns the
 * helpers: `snapshot` stores the tree that `ref` searches, so a snapshot has to come before the
 * first `ref`. Without a browser on the machine the suite is skipped.
 */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { BrowserResult } from '#common/browser/operations.ts'
import type { PageFrame } from '#common/browser/pages.ts'
import { createChromiumGuests } from '#platform/chromium/chromium-guests.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import type { GuestBrowser, GuestViewer } from '#platform/guest-browser.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createBrowserPaneHost, type BrowserPaneHost, type OpenedWindow } from './browser-pane-host.ts'
import { captureTabScreenshot } from './page-reads.ts'

// A test may wait through several operations and polls of up to `timeoutMs`, so it gets six times
// that.
vi.setConfig({ testTimeout: 180_000 })
/**
 * Polls have to pass this too: left alone, `expect.poll` gives up after a second.
 */
const timeoutMs = 30_000
/**
 * Looked up while the file loads, because `skipIf` needs the answer before any hook runs.
 */
const browserPath = findBrowser()

const pages: Record<string, (port: number) => string> = {
  '/': (port) => `<title>Shop</title><script>console.error('No basket')</script>
    <button onclick="if (confirm('Sure?')) out.textContent = 'Bought'">Buy</button><button disabled>Sold out</button>
    <form onsubmit="out.textContent = 'Found ' + q.value; return false"><input id="q" aria-label="Search" value="old"></form>
    <select aria-label="Size"><option>S<option value="l">Large</select><a href="/next">Next</a><p id="out"></p>
    <iframe src="http://localhost:${port}/frame"></iframe><div style="height: 5000px"></div>`,
  '/frame': () => `<input aria-label="Card" oninput="out.textContent = 'Card ' + this.value"><p id="out"></p>`,
  '/order': () => `<form action="/held"><textarea name="q" aria-label="Note"></textarea><input aria-label="Name">
    <button>Send</button></form>`,
  '/visit': () => `<input type="date" aria-label="Day"><input type="time" aria-label="Hour">`,
  '/board': () => `<body style="margin: 0"><div draggable="true" style="width: 100px; height: 100px"
      ondragstart="event.dataTransfer.setData('text', 'card'); out.textContent = 'On its way'">Card</div>
    <div style="position: fixed; top: 0; left: 200px; width: 100px; height: 100px" ondragover="event.preventDefault()"
      ondrop="event.preventDefault(); this.textContent = 'Has ' + event.dataTransfer.getData('text')">Done</div>
    <input type="file" multiple aria-label="Photos" style="position: fixed; top: 100px; left: 0; width: 100px; height: 100px"
      onchange="out.textContent = Array.from(this.files, ({ name }) => name)"><p id="out"></p>
    <a href="/next" download="list.csv" style="position: fixed; top: 200px; left: 0; width: 100px; height: 100px">Export</a>`,
  '/next': () => `<title>Next</title><button onclick="for (;;);">Hang</button>`,
}

describe.skipIf(!browserPath)('the tabs of the browser pane', () => {
  // Gathers windows from all tests. The popup test compares the whole list, so a test before it
  // that opens a window would break it.
  const opened: OpenedWindow[] = []
  /** Pages that are asked for and have not come yet. */
  const held: ServerResponse[] = []
  const server = createServer(({ url = '', headers }, response) => {
    // Left unanswered until a test ends it, which keeps the navigation loading. The form appends
    // its fields, as in `/held?q=...`, hence the test of the start alone.
    if (url.startsWith('/held')) return void held.push(response)
    // Any credentials will do: a request that has the header falls through to the last line and
    // gets an empty page.
    if (url === '/staging' && !headers.authorization) {
      return response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
    }
    // `/sign-in?ada` splits into an empty text and `ada`; other URLs leave `user` undefined.
    // `Max-Age` makes the cookie a lasting one. A session cookie would end with the browser, which
    // one test closes and uses again.
    const [, user] = url.split('/sign-in?')
    if (user) response.setHeader('set-cookie', `user=${user}; Max-Age=3600`)
    if (url === '/who')
      return response.setHeader('content-type', 'text/html').end(`<p>${headers.cookie ?? 'nobody'}</p>`)
    // The headers set above are sent along. A URL without an entry in `pages` gets an empty body.
    response.writeHead(200, { 'content-type': 'text/html' }).end(pages[url]?.(port()))
  })
  const port = () => (server.address() as AddressInfo).port
  const at = (path: string) => `http://127.0.0.1:${port()}${path}`
  let folder: ReturnType<typeof temporaryFolder>
  let guests: GuestBrowser
  let host: BrowserPaneHost

  beforeAll(async () => {
    // Port 0 lets the system pick a free one, so runs side by side don't collide.
    await once(server.listen(0, '127.0.0.1'), 'listening')
    folder = temporaryFolder()
    guests = createChromiumGuests({ browserPath: browserPath!, folder: folder.path, scaleFactor: () => 1 })
    host = createBrowserPaneHost({ guests, onWindowOpened: (window) => opened.push(window) })
  })
  afterAll(async () => {
    await guests.close()
    // `close` alone would wait for connections that are still open, such as a response in `held`.
    server.close().closeAllConnections()
    folder[Symbol.dispose]()
  })

  async function openTab(tabId: string, path: string) {
    const contentId = await host.openPage(at(path), 'task')
    // The second attach must fail: the page belongs to `tabId` by then, and `another` has no page.
    // The order in the array matters.
    expect([host.attach(tabId, contentId), host.attach('another', contentId)]).toEqual([true, false])
    async function run<Kind extends BrowserResult['kind']>(operation: object) {
      // The operation is spread last, so its own `timeoutMs` wins over the default. A failure
      // becomes an error that reads `code: message`, which is what tests match with patterns such
      // as `/^timeout: /`.
      const answer = await host.run(tabId, { timeoutMs, ...operation })
      if (!answer.ok) throw new Error(`${answer.error.code}: ${answer.error.message}`)
      return answer.result as Extract<BrowserResult, { kind: Kind }>
    }
    let tree = ''
    return {
      contentId,
      run,
      async snapshot(this: void, screenshot = false) {
        const { snapshot } = await run<'snapshot'>({ kind: 'snapshot', screenshot })
        tree = snapshot.tree
        return snapshot
      },
      // Searches the stored tree, not the live page, so after a navigation it still gives the old
      // page's reference. The dot stops at a line break, so name and reference must share a line:
      // `"Buy" [ref=e7]` gives `e7`. A name that isn't there throws.
      ref: (name: string) => new RegExp(`"${name}".*\\[ref=(\\w+)\\]`).exec(tree)![1]!,
      act: (action: object, timeout = timeoutMs) => run({ kind: 'act', action, timeoutMs: timeout }),
      evaluate: async (expression: string) => (await run<'value'>({ kind: 'evaluate', expression })).value,
    }
  }

  test('an agent reads a page, and acts on it by reference, also in a frame of another site', async () => {
    const { run, snapshot, ref, act, evaluate } = await openTab('shop', '/')
    await expect(act({ type: 'click', ref: 'e2' })).rejects.toThrow('stale-ref: e2 is not in the latest snapshot')
    expect(await snapshot()).toMatchObject({ truncated: false, consoleErrors: ['No basket'] })
    // The frame loads on its own, so its field may come later. The console error was told by the
    // first snapshot and must not be told again.
    await expect
      .poll(snapshot, { timeout: timeoutMs })
      .toMatchObject({ tree: expect.stringContaining('"Card"'), consoleErrors: [] })

    // The button calls `confirm`, and "Bought" appears only if that is accepted, which the test
    // doesn't do itself.
    await act({ type: 'click', ref: ref('Buy') })
    await run({ kind: 'wait-for', condition: { text: 'Bought', selector: '#out', ref: ref('Buy') } })
    await act({ type: 'type', ref: ref('Search'), text: 'hat', clear: true })
    // Without a reference the text goes to the focused field: "cap" replaces "hat", and submitting
    // writes "Found cap". Below, the option is chosen by its label "Large", while the field's
    // value is "l".
    await act({ type: 'type', text: 'cap', clear: true, submit: true })
    await act({ type: 'select', ref: ref('Size'), values: ['Large'] })
    expect(await evaluate(`[out.textContent, document.querySelector('select').value]`)).toEqual(['Found cap', 'l'])
    await act({ type: 'type', ref: ref('Card'), text: '42' })
    // The key has no reference either, and must reach the field inside the frame: "42" and "7"
    // make "427".
    await act({ type: 'press', key: '7' })
    expect((await snapshot()).tree).toContain('Card 427')

    await expect(act({ type: 'click', ref: ref('Sold out') }, 200)).rejects.toThrow(/^timeout: /)
    await snapshot()
    host.setWaiting('shop', true)
    await expect(act({ type: 'hover', ref: ref('Buy') })).rejects.toThrow('picking an element')
    // Left on, it would have the next click refused as well.
    host.setWaiting('shop', false)
    await act({ type: 'click', ref: ref('Next') })
    expect(await run({ kind: 'wait-for', condition: { url: '/next' } })).toMatchObject({ tab: { url: at('/next') } })
    await expect(act({ type: 'click', ref: ref('Buy') })).rejects.toThrow('stale-ref')
    expect(await run({ kind: 'navigate', action: 'back' })).toMatchObject({ tab: { title: 'Shop' } })
    expect((await snapshot()).tree).toContain('"Buy"')
    await act({ type: 'scroll', deltaY: 300 })
    await expect.poll(() => evaluate('scrollY'), { timeout: timeoutMs }).toBeGreaterThan(0)
  })

  test('what was done is no failure, however long its text is or the next page takes', async () => {
    const { run, snapshot, ref, act, evaluate } = await openTab('order', '/order')
    // 13 characters a thousand times, so 13,000. The form sends them in its URL, and Node.js by
    // default refuses request headers above 16 KB, so there is little room for more.
    const text = 'A long note. '.repeat(1000)
    // Functions, because the references have to be looked up after the snapshot of their own
    // round.
    const sending = [
      () => act({ type: 'click', ref: ref('Send') }, 1000),
      () => act({ type: 'press', ref: ref('Name'), key: 'Enter' }, 1000),
      () => act({ type: 'type', ref: ref('Name'), text: 'Ada', submit: true }, 1000),
    ]
    for (const send of sending) {
      await run({ kind: 'navigate', url: at('/order') })
      await snapshot()
      await act({ type: 'type', ref: ref('Note'), text }, 1000)
      expect(await evaluate(`document.querySelector('textarea').value.length`)).toBe(text.length)
      expect(await send()).toMatchObject({ tab: { loading: true } })
      // One request shows that the form was sent once. Taking it out leaves the list empty for the
      // next round.
      expect(held).toHaveLength(1)
      held.pop()!.writeHead(200, { 'content-type': 'text/html' }).end('Ordered')
      expect((await snapshot()).tree).toContain('Ordered')
    }
  })

  test('a date is the one that was typed, in whatever order the field shows it', async () => {
    const { snapshot, ref, act, evaluate } = await openTab('visit', '/visit')
    await snapshot()
    await act({ type: 'type', ref: ref('Day'), text: '2026-03-04' })
    await act({ type: 'click', ref: ref('Hour') })
    await act({ type: 'type', text: '16:05' })
    expect(await evaluate(`[...document.querySelectorAll('input')].map((input) => input.value)`)).toEqual([
      '2026-03-04',
      '16:05',
    ])
    // This text may mean March or April, so it must be refused rather than guessed at.
    const unread = act({ type: 'type', ref: ref('Day'), text: '3/4/2026' })
    await expect(unread).rejects.toThrow('The field takes no such date')
  })

  const viewerOf = (frames: PageFrame[], files: string[] = []): GuestViewer => ({
    onFrame: (frame) => frames.push(frame),
    chooseFiles: async () => files,
  })

  test('a person drags in a page, gives it files, and hears that it can save none', async () => {
    const { snapshot } = await openTab('board', '/board')
    const page = host.pageOf('board')!
    const files = ['one.txt', 'two.txt'].map((name) => join(folder.path, name))
    for (const file of files) writeFileSync(file, '')
    const view = await page.openView({ width: 500, height: 400 }, viewerOf([], files))
    const point = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) => {
      // `buttons` is a bit mask of what is held down: 1 is the left button, and 0 follows its
      // release.
      const buttons = type === 'mouseReleased' ? 0 : 1
      view.input({ type, x, y, button: 'left', buttons, clickCount: type === 'mouseMoved' ? 0 : 1, modifiers: 0 })
    }
    const read = async () => (await snapshot()).tree
    point('mousePressed', 50, 50)
    // The press lies in the card, and the moves start the drag. The test waits for `dragstart`
    // before it moves on to x = 250, inside the target that spans 200 to 300.
    for (const x of [60, 80]) point('mouseMoved', x, 50)
    await expect.poll(read, { timeout: timeoutMs }).toContain('On its way')
    for (const x of [240, 250]) point('mouseMoved', x, 50)
    point('mouseReleased', 250, 50)
    await expect.poll(read, { timeout: timeoutMs }).toContain('Has card')

    const click = (x: number, y: number) => {
      for (const type of ['mousePressed', 'mouseReleased'] as const) point(type, x, y)
    }
    // y = 150 falls into the file field, which spans 100 to 200, and y = 250 below into the
    // download link under it.
    click(50, 150)
    await expect.poll(read, { timeout: timeoutMs }).toContain('one.txt,two.txt')
    click(50, 250)
    const asked = { type: 'download', message: 'list.csv' }
    await expect.poll(() => page.state().dialog, { timeout: timeoutMs }).toMatchObject(asked)
    view.answer({ accept: true })
    expect(page.state().dialog).toBeNull()
    view.close()
  })

  test('a person hears that a page wants a password, and nobody sees the one in its address', async () => {
    const { run } = await openTab('staging', '/next')
    const page = host.pageOf('staging')!
    await expect(page.go({ url: at('/staging') })).rejects.toThrow('CREDENTIALS')
    expect(page.state().dialog).toMatchObject({ type: 'login' })
    await page.go({ url: at('/staging').replace('//', '//ada:secret@') })
    await expect.poll(() => page.state(), { timeout: timeoutMs }).toMatchObject({ dialog: null, url: at('/staging') })
    // The server would answer 401 without credentials, so the browser must send them again on a
    // reload.
    expect(await run({ kind: 'navigate', action: 'reload' })).toMatchObject({ tab: { url: at('/staging') } })
    await host.close('staging')
  })

  test('a person sees a page that stands still, also when they come while it changes to another site', async () => {
    const page = await guests.openPage('about:blank', 'task')
    // One server, but two sites to the browser, so each step changes the site.
    for (const host of ['127.0.0.1', 'localhost', '127.0.0.1']) {
      await page.go({ url: `http://${host}:${port()}/next` })
      const frames: PageFrame[] = []
      const view = await page.openView({ width: 500, height: 400 }, viewerOf(frames))
      await expect.poll(() => frames.length, { timeout: timeoutMs }).toBeGreaterThan(0)
      view.close()
    }
    await page.close()
  })

  test('a person sees the first page of a tab, whenever they come while it loads', async () => {
    // One look in ten falls into the wrong moment.
    for (let look = 0; look < 30; look++) {
      const page = await guests.openPage('about:blank', 'task')
      const frames: PageFrame[] = []
      // Both start together, so that the view may open at any point of the load. At one in ten,
      // thirty looks all miss the moment in about 4% of runs (0.9 to the power of 30).
      const [view] = await Promise.all([
        page.openView({ width: 500, height: 400 }, viewerOf(frames)),
        page.go({ url: at('/next') }),
      ])
      await expect.poll(() => frames.length, { timeout: timeoutMs }).toBeGreaterThan(0)
      view.close()
      await page.close()
    }
  })

  test('whoever signs in for one task stays signed in there, and changes no page of another', async () => {
    const read = async (profile: string, url = at('/who')) => {
      const contentId = await host.openPage(url, profile)
      const tabId = crypto.randomUUID()
      host.attach(tabId, contentId)
      const answer = await host.run(tabId, { kind: 'evaluate', expression: 'document.body.textContent', timeoutMs })
      await host.close(tabId)
      // A failed answer is returned whole, so that the comparison shows its error.
      return answer.ok && answer.result.kind === 'value' ? String(answer.result.value).trim() : answer
    }
    await read('one', at('/sign-in?ada'))
    await read('two', at('/sign-in?bob'))
    expect([await read('one'), await read('two'), await read('three')]).toEqual(['user=ada', 'user=bob', 'nobody'])
    // The next page needs the browser again, and the cookies must have outlasted the close.
    await guests.close()
    expect([await read('one'), await read('two')]).toEqual(['user=ada', 'user=bob'])
  })

  test('a page that hangs is freed, keeps its viewport, and takes the next operation', async () => {
    const { run, snapshot, ref, act, evaluate } = await openTab('stuck', '/next')
    const viewport = { width: 400, height: 700, deviceScaleFactor: 0, mobile: true }
    await run({ kind: 'viewport', change: { type: 'set', viewport } })
    // Not awaited yet: the snapshot has to come while this one still blocks the tab.
    const hanging = run({ kind: 'evaluate', expression: 'for (;;);', timeoutMs: 500 })
    await expect(snapshot()).rejects.toThrow('Another browser operation is running on this tab.')
    await expect(hanging).rejects.toThrow('timeout: The page did not answer in time.')

    expect((await snapshot(true)).screenshot).toMatchObject({ mimeType: 'image/png', width: 400, height: 700 })
    // Touch points show that the mobile emulation, and not just the size, outlasted the hang. The
    // reset brings them back to 0.
    expect(await evaluate('navigator.maxTouchPoints')).toBe(5)
    await expect(act({ type: 'click', ref: ref('Hang') }, 3_000)).rejects.toThrow(/^timeout: /)
    expect(await run({ kind: 'viewport', change: { type: 'reset' } })).toMatchObject({ viewport: { emulated: null } })
    expect(await evaluate('navigator.maxTouchPoints')).toBe(0)
  })

  test('failures say what to do, and a closed tab says so', async () => {
    const { run, evaluate, contentId } = await openTab('failing', '/next')
    expect([await evaluate('undefined'), await evaluate('Promise.resolve({ at: new Date(0) })')]).toEqual([
      null,
      { at: '1970-01-01T00:00:00.000Z' },
    ])
    for (const [expression, sentence] of [
      ['() => 1', 'not JSON'],
      ['window', 'not JSON'],
      ['"x".repeat(30000)', 'The result is 30002 characters of JSON'],
      ['missing.name', 'ReferenceError: missing is not defined'],
    ] as const) {
      await expect(evaluate(expression)).rejects.toThrow(sentence)
    }
    // The counter tells whether a refused expression ran all the same: it would then be 2 after
    // the next call, not 1.
    const mark = (origin: string) => run({ kind: 'evaluate', expression: 'self.runs = (self.runs ?? 0) + 1', origin })
    await expect(mark('https://approved.test')).rejects.toThrow('The tab left https://approved.test')
    expect(await mark(new URL(at('/next')).origin)).toMatchObject({ value: 1 })
    // Each command sent through this fails, so the picture has to come about without it.
    const refusing = { send: () => Promise.reject(new Error('Unable to capture screenshot')) }
    expect((await captureTabScreenshot(guests.findPage(contentId)!, refusing)).width).toBeGreaterThan(0)
    await expect(run({ kind: 'navigate', url: 'javascript:alert(1)' })).rejects.toThrow('blocked-url')
    await expect(host.openPage('file:///etc/hosts', 'task')).rejects.toThrow('Only http, https and about:blank')
    // Only the start of the network error is compared, so it doesn't matter which one Chromium
    // gives for this port.
    await expect(run({ kind: 'navigate', url: 'http://127.0.0.1:9/' })).rejects.toThrow(
      'The page did not load (net::ERR_',
    )
    // At once, as an agent does that waits for a server to start.
    expect(await run({ kind: 'navigate', url: at('/next') })).toMatchObject({ tab: { title: 'Next' } })
    await host.close('failing')
    await expect(evaluate('1')).rejects.toThrow('not-attached: The tab closed.')
  })

  test('a page opens only so many popups, and they go with it', async () => {
    const { act, snapshot, ref, evaluate } = await openTab('opener', '/next')
    // The final `0` is the result. The assigned function would be one that is not JSON, and the
    // evaluation would fail.
    await evaluate(`document.querySelector('button').onclick = () => open('/frame', '', 'width=300'); 0`)
    await snapshot()
    // Four clicks, but three popups are expected: the gate turns the fourth away. Without window
    // features the next one opens as a tab, which is let through even so.
    for (let clicks = 0; clicks < 4; clicks++) await act({ type: 'click', ref: ref('Hang') })
    await evaluate(`document.querySelector('button').onclick = () => open('/frame'); 0`)
    await act({ type: 'click', ref: ref('Hang') })
    await expect
      .poll(() => opened.map(({ kind }) => kind), { timeout: timeoutMs })
      .toEqual(['popup', 'popup', 'popup', 'tab'])

    // Must come before the opener closes, since a window that is attached by then is kept.
    expect(host.attach('kept', opened[3]!.contentId)).toBe(true)
    await host.close('opener')
    // A page that can't be found any more gives undefined, which counts as gone.
    const alive = () => opened.map(({ contentId }) => guests.findPage(contentId)?.isDestroyed() === false)
    await expect.poll(alive, { timeout: timeoutMs }).toEqual([false, false, false, true])
    expect(await host.run('kept', { kind: 'snapshot' })).toMatchObject({ result: { tab: { url: at('/frame') } } })
  })
})
