/*
 * Runs a real browser on a test screen and checks the shell's windows, pages, bridge, session and
 * crash handling from both ends. The tests share one shell, started once. Before each test its
 * windows are destroyed, its list of complaints is emptied and a new window is opened on the first
 * page. Test code acts through the shell's own methods, through raw devtools commands, or through
 * expressions evaluated in the page, and compares what both sides saw. After each test the list of
 * complaints must be empty. Tests that quit the browser or start it a second time mostly make a
 * shell of their own.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { waylandId } from '../program-id.ts'
import { servedOrigin } from '../shell.ts'
import type { PreventableEvent, ShellWindow } from '../window.ts'
import { chooseProfileFolder, findBrowser } from './find-browser.ts'
import { Screens } from './screens.ts'
import { createTestShell, evaluate, type TestShell } from './testing/test-shell.ts'
import { noWindows, openTestScreen } from './testing/test-screen.ts'

/**
 * The bridge script finds an object named `bridge` in its scope and puts it on the page under the
 * same name, which is why the pages and the evaluated expressions can call `bridge.send` and the
 * like.
 */
const exposeBridge = 'bridge.expose("bridge", bridge)'
/**
 * The keys are the paths under which the pages are loaded. Tests rely on details here: the
 * background colour, the link ids, which the page's scripts can use as global variables, and the
 * one list `heard` that both channels write to, so that order across channels shows.
 */
const pages = {
  '/index.html': `<title>First</title><style>body { background: rgb(1, 2, 3) }</style>
    <a id="away" href="http://away.test/">away</a> <a id="blank" target="_blank" href="/other.html">new</a>
    <a id="near" href="/other.html">near</a>
    <script>
      heard = []
      for (const name of ['first', 'second']) bridge.on(name, (...args) => heard.push([name, ...args]))
    </script>`,
  '/other.html': '<title>Other</title><iframe src="/frame.html"></iframe>',
  '/frame.html': '<title>Frame</title>',
}

// `noWindows` doubles as the condition and as the reason: any non-empty text skips the group and
// appears in its title.
describe.skipIf(noWindows)(`application windows${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  let closeScreen: () => void
  let own: TestShell
  // Replaced before each test, and once in the middle of the crash test, so helpers must read it
  // when they are called and not keep a copy.
  let window: ShellWindow

  // The screen has to be open before the browser starts, as the browser needs somewhere to show
  // its windows. `afterAll` goes the other way round and ends the shell first.
  beforeAll(async () => {
    closeScreen = await openTestScreen()
    own = createTestShell(pages)
    await own.shell.start()
  }, 60_000)

  afterAll(async () => {
    await own.end()
    closeScreen()
  })

  // Only the windows are renewed here. Handlers, served folders and other listeners on the shell
  // outlive a test, so a test that adds them takes them away itself where they could disturb a
  // later one.
  beforeEach(async () => {
    for (const old of own.shell.windows()) old.destroy()
    // Emptied in place, because the shell's helper holds the same array; a new one assigned here
    // would not receive its complaints. It comes after the destroying, so that what this reports
    // at once is not blamed on the next test.
    own.complaints.length = 0
    window = own.shell.createWindow({ bounds: { x: 20, y: 30, width: 700, height: 500 }, bridgeScript: exposeBridge })
    await window.page.loadFile('index.html', { search: '?a=1', hash: '#/tasks' })
  })

  // Makes each test also a test of silence: one that expects a complaint must take it out of the
  // list before it ends.
  afterEach(() => {
    // oxlint-disable-next-line vitest/no-standalone-expect
    expect(own.complaints).toEqual([])
  })

  // Reads `window` at each call, so it follows the variable to a new window.
  const inPage = (expression: string) => evaluate(window.page, expression)

  test('a window shows a local page where it was asked to', async () => {
    expect(window.page.url).toBe('http://orvane.localhost/index.html?a=1#/tasks')
    expect(await inPage('[innerWidth, isSecureContext]')).toEqual([700, true])
    // The place of a window is settled with the desktop after it opens, so the test waits for it
    // and does not read it once.
    await vi.waitFor(() => expect(window.normalBounds()).toEqual({ x: 20, y: 30, width: 700, height: 500 }))
    expect(own.shell.displays()).toMatchObject([{ bounds: { x: 0, y: 0 }, scaleFactor: 1 }])

    const { png, empty } = await window.page.capture()
    // Bytes 1 to 3 of a PNG file spell its name in ASCII, after a first byte that is no letter.
    // This tells a real picture from other bytes without decoding it.
    expect([empty, Buffer.from(png.subarray(1, 4)).toString()]).toEqual([false, 'PNG'])
  })

  test('where the desktop tiles windows, none takes another size, which would be cut off', async () => {
    vi.stubEnv('SWAYSOCK', '/run/sway.sock')
    // Registered straight after the stub, so the variable goes away even when an expectation below
    // fails, and later windows are not taken for tiled ones.
    onTestFinished(() => void vi.unstubAllEnvs())
    const tiled = own.shell.createWindow({ bounds: { width: 640, height: 480 } })
    await tiled.opened
    const given = tiled.normalBounds()
    tiled.setBounds({ width: 600 })
    await tiled.page.loadFile('other.html')
    // Two things are checked: the 640 asked for at creation was not taken over, and the later 600
    // changed nothing about the size that was given. Loading a page in between leaves time for a
    // wrong change to show.
    expect([tiled.normalBounds(), given.width === 640]).toEqual([given, false])
  })

  test.skipIf(missingProgram('xdotool'))('all windows have the name by which Wayland finds their program', async () => {
    await own.shell.createWindow().opened
    // X11 gets the part of it that is made of the address.
    const name = waylandId.replace(/^chrome-(.*)-Default$/, '^$1$')
    // The name is anchored at both ends, so a longer class name does not count. With no window
    // found `match` gives null, which fails the length check and makes the poll try again. The two
    // expected are the window of `beforeEach` and the one opened here.
    const find = () => spawnSync('xdotool', ['search', '--classname', name], { encoding: 'utf8' }).stdout.match(/\d+/g)
    await expect.poll(find).toHaveLength(2)
  })

  test('calls, events and synchronous messages cross the bridge whole and in order', async () => {
    const { ipc } = own.shell
    const heard: unknown[] = []
    const stop = ipc.on('count', (sender, at) => heard.push([sender.id, at]))
    // Gives the arguments back unchanged, so one call tests both directions. The page then looks
    // at values that plain JSON would lose: a byte array, a map holding NaN, and undefined.
    ipc.handle('echo', async (_sender, ...args) => args)
    ipc.handle('fail', () => Promise.reject(new RangeError('not so far')))
    ipc.handle('leak', () => ({ run: () => {} }))
    // Answers with the count at the moment of the question. The page asks right after 50 sends, so
    // 50 proves that all of them were handled first; 49 or fewer would mean that the question
    // overtook some.
    ipc.handleSync('howMany', () => heard.length)

    expect(
      await inPage(`(async () => {
        const [bytes, map, nothing] = await bridge.invoke('echo', new Uint8Array([1, 2]), new Map([['a', NaN]]), undefined)
        return [bytes instanceof Uint8Array && bytes[1], Number.isNaN(map.get('a')), nothing === undefined]
      })()`),
    ).toEqual([2, true, true])
    await expect(inPage(`bridge.invoke('fail')`)).rejects.toThrow('RangeError: not so far')
    await expect(inPage(`bridge.invoke('leak')`)).rejects.toThrow('A function cannot be sent')
    await expect(inPage(`bridge.invoke('nobody')`)).rejects.toThrow('Nothing answers the channel "nobody"')
    // The answer comes after everything that was sent before the question.
    expect(
      await inPage(
        `(() => { for (let at = 0; at < 50; at++) bridge.send('count', at); return bridge.sendSync('howMany') })()`,
      ),
    ).toBe(50)
    expect(heard).toEqual(Array.from({ length: 50 }, (_, at) => [window.page.id, at]))
    expect(() => ipc.handle('echo', () => 1)).toThrow('already has a handler')

    // Even numbers go to `first` and odd ones to `second`, and both listeners write to one list,
    // so the expected 0 to 19 also proves the order between channels. The trailing undefined must
    // arrive as an argument; the page compares it itself, so the check does not hang on how
    // results are brought back.
    for (let at = 0; at < 20; at++) window.page.send(at % 2 ? 'second' : 'first', at, undefined)
    await vi.waitFor(async () => expect(await inPage('heard.length')).toBe(20))
    expect(await inPage('heard.map(([name, at, none]) => [name, at, none === undefined])')).toEqual(
      Array.from({ length: 20 }, (_, at) => [at % 2 ? 'second' : 'first', at, true]),
    )
    stop()
    // The shell outlives this test and refuses a second handler for a channel, as shown above, so
    // the names are freed here.
    for (const channel of ['echo', 'fail', 'leak', 'howMany']) ipc.remove(channel)
  })

  test.each([
    { where: 'a local page', origin: 'http://orvane.localhost' },
    { where: 'a page from elsewhere', origin: servedOrigin('long') },
  ])('long messages keep their place among short ones in $where', async ({ origin }) => {
    // A text body without this header would be labelled as plain text, and the browser would show
    // the markup and not run the script that fills `heard`.
    const headers = { 'Content-Type': 'text/html' }
    const stop = own.shell.session.serve('long', () => new Response(pages['/index.html'], { headers }))
    await window.page.loadUrl(`${origin}/index.html`)
    // Each repeat is three UTF-16 units: a letter outside ASCII, a quote that needs escaping, and
    // half of a surrogate pair, which UTF-8 cannot carry as it is. The lengths are thus 900,000, 3
    // and 300,000, with the short text between two long ones that it must not overtake.
    const texts = [300_000, 1, 100_000].map((size) => 'é"\ud800'.repeat(size))
    for (const text of texts) window.page.send('first', text)
    // The texts alone make 1,200,003 units. Nothing is awaited between the sends and this line, so
    // the page's answers cannot have lowered the count yet. It must come down to 0 once the page
    // has read everything.
    expect(window.page.unreadUnits).toBeGreaterThan(1_200_000)
    await vi.waitFor(async () => expect(await inPage('heard.length')).toBe(texts.length))
    await vi.waitFor(() => expect(window.page.unreadUnits).toBe(0))
    // The page rebuilds each text from its length and compares, so only a number or `false`
    // travels back and not a megabyte. The doubled backslash leaves the escape for the page's own
    // parser.
    expect(
      await inPage(`heard.map(([, text]) => text === 'é"\\ud800'.repeat(text.length / 3) && text.length)`),
    ).toEqual(texts.map(({ length }) => length))
    stop()
  })

  test('a frame inside the page cannot speak for it', async () => {
    const heard = vi.fn<(...args: unknown[]) => void>()
    const stop = own.shell.ipc.on('greet', heard)
    await window.page.loadFile('other.html')
    // The frame shares the page's process and connection, and so finds the road, but not the right to it.
    expect(await inPage('typeof frames[0].__orvaneCall')).toBe('function')
    // A well-formed message, just as the page itself could send it, so only its origin in the
    // frame can be the reason to drop it. The page's own message is sent second: once that one is
    // heard, the frame's would have been heard as well.
    await inPage(`frames[0].__orvaneCall('["send",0,"greet",["frame"]]')`)
    await inPage(`bridge.send('greet', 'page'); frames[0].bridge`)
    await vi.waitFor(() => expect(heard).toHaveBeenCalled())
    expect(heard.mock.calls).toEqual([[window.page, 'page']])
    stop()
  })

  test('whatever else a page writes to its connection does no harm', async () => {
    // Names that the shell's own reports use, each with null where a report would carry its
    // details.
    const reports = ['began', 'placed', 'key', 'open', 'contextMenu'].map((name) => `["shell",0,"${name}",[null]]`)
    // The list runs from text that is not JSON at all, over JSON of the wrong shape and a message
    // without its arguments, to reports with empty contents.
    const texts = ['', '5', '["send",0,"x"]', '["run",0,"x",[]]', '{"$":["Map"]}', ...reports]
    await inPage(`${JSON.stringify(texts)}.forEach((text) => __orvaneCall(text))`)
    own.shell.ipc.handle('alive', () => true)
    // The question travels the same road after the bad texts, so an answer shows that none of them
    // broke the connection. `afterEach` adds that none led to a complaint.
    expect(await inPage(`bridge.invoke('alive')`)).toBe(true)
    own.shell.ipc.remove('alive')
  })

  test('zoom lays the page out anew and stays when the page changes', async () => {
    window.page.zoom = 1.4
    // The window stays 700 wide, and 700 / 1.4 = 500 units of layout. A picture that was merely
    // enlarged would leave `innerWidth` at 700.
    await vi.waitFor(async () => expect(await inPage('innerWidth')).toBe(500))
    await window.page.loadFile('other.html')
    expect([await inPage('innerWidth'), window.page.zoom]).toEqual([500, 1.4])
    window.page.zoom = 1
    await vi.waitFor(async () => expect(await inPage('innerWidth')).toBe(700))
  })

  test('a window that the person takes to a display with smaller pixels keeps its zoom', async () => {
    // Pretends that a second display with scale 2 begins at x = 1280. `using` takes the spy off
    // when the test ends, however it ends.
    using scaleAt = vi.spyOn(Screens.prototype, 'scaleAt').mockImplementation(({ x }) => (x < 1280 ? 1 : 2))
    // As on Wayland, where a window's own place says nothing of its display.
    await inPage(`Object.defineProperty(screen, 'availLeft', { value: 1280 })
      devicePixelRatio = 2
      dispatchEvent(new Event('resize'))`)
    // Waiting for this answer matters: the zoom is 1 before the page's report arrives too, so
    // checking it earlier would prove nothing. With it, the doubled `devicePixelRatio` is known to
    // have been put down to the display and not taken for a zoom of 2.
    await vi.waitFor(() => expect(scaleAt).toHaveLastReturnedWith(2))
    expect(window.page.zoom).toBe(1)
  })

  test('styles come and go, keys go where they were asked for', async () => {
    const colour = () => inPage('getComputedStyle(document.body).backgroundColor')
    const key = await window.page.insertCss('body { background: red !important }')
    expect(await colour()).toBe('rgb(255, 0, 0)')
    await window.page.removeCss(key)
    expect(await colour()).toBe('rgb(1, 2, 3)')

    const caught: string[] = []
    window.page.on('key', (press) => caught.push(press.key))
    window.page.on('keyLeft', (press) => caught.push(`left ${press.key}`))
    window.page.catchKeys([{ key: 'K', control: true }])
    window.page.catchLeftKeys([{ key: 'R', code: 'KeyR', control: true }])
    // The devtools protocol counts modifiers as bits: 1 is Alt, 2 is Control. So 2 is Control
    // alone, 0 is a bare key and 3 is Control with Alt.
    const press = (key: string, code: string, modifiers: number) =>
      window.page.devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', key, code, modifiers })
    await inPage(`seen = []; addEventListener('keydown', (event) => seen.push(event.key))`)
    // Only the first press has exactly the modifiers asked for, so it is caught and kept from the
    // page. The bare key and the one with Alt as well reach the page, hence two entries in `seen`
    // and one in `caught`.
    for (const modifiers of [2, 0, 3]) await press('k', 'KeyK', modifiers)
    await vi.waitFor(async () => expect(await inPage('seen')).toEqual(['k', 'k']))
    expect(caught).toEqual(['k'])

    // A Greek keyboard has no R, and an English one has another key there in some layouts.
    for (const key of ['r', 'ρ', 'p']) await press(key, 'KeyR', 2)
    // From here on the page uses up the keys itself, so the fourth press of this key is seen by
    // the page but not reported as left.
    await inPage(`addEventListener('keydown', (event) => event.preventDefault())`)
    await press('r', 'KeyR', 2)
    // Two presses of K, three with different letters and the last one make 6. The letter p is
    // missing below although its key code matches: the code counts for ρ, which is no Latin
    // letter, but does not overrule a Latin letter that differs.
    await vi.waitFor(async () => expect(await inPage('seen.length')).toBe(6))
    expect(caught).toEqual(['k', 'left r', 'left ρ'])
  })

  test("the browser gets none of its own shortcuts, while a Mac's text fields keep theirs", async () => {
    // `dispatchEvent` gives false when a listener called `preventDefault`, so false means that the
    // shortcut was stopped and true that it was let through.
    const reaches = (held: string) =>
      inPage(
        `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'n', ${held}: true, bubbles: true, cancelable: true }))`,
      )
    expect([await reaches('ctrlKey'), await reaches('metaKey')]).toEqual([false, false])
    // Set after the page has loaded, and yet the result for Control changes, so the platform is
    // looked up when a key comes and not at the start of the document.
    await inPage(`Object.defineProperty(navigator, 'platform', { value: 'MacIntel' })`)
    expect([await reaches('ctrlKey'), await reaches('metaKey')]).toEqual([true, false])
  })

  test('editing commands work at the focus', async () => {
    await window.page.loadFile('other.html')
    await inPage(
      `(document.body.innerHTML = '<input value="text"><textarea></textarea>', document.body.firstChild.focus())`,
    )
    const value = (place: number) => `document.body.children[${place}].value`
    for (const command of ['selectAll', 'cut'] as const) window.page.edit(command)
    // `edit` is not awaited, so the test waits for its effect before moving the focus; otherwise
    // the cut could land in the other field.
    await vi.waitFor(async () => expect(await inPage(value(0))).toBe(''))
    await inPage('document.body.lastChild.focus()')
    // Cut left "text" on the clipboard. The first paste gives "text", select and copy put the same
    // on the clipboard, the second paste replaces the selection and the third adds to it:
    // "texttext". Undo then takes back only the last paste.
    for (const command of ['paste', 'selectAll', 'copy', 'paste', 'paste'] as const) window.page.edit(command)
    await vi.waitFor(async () => expect(await inPage(value(1))).toBe('texttext'))
    window.page.edit('undo')
    await vi.waitFor(async () => expect(await inPage(value(1))).toBe('text'))
  })

  test('pages may do what the main process allows their origin, and nothing else', async () => {
    own.shell.session.onPermissionCheck((permission) => permission === 'microphone')
    await window.page.loadFile('other.html')
    const states = `Promise.all(['microphone', 'camera', 'geolocation'].map(async (name) =>
      (await navigator.permissions.query({ name })).state))`
    // The check says yes to one name only. The other two must come out as denied, not as "prompt",
    // since nobody is asked.
    expect(await inPage(states)).toEqual(['granted', 'denied', 'denied'])
  })

  test('served files have an origin apart from the local pages, and no other door leads to either', async () => {
    const stop = own.shell.session.serve('preview', async (request) => {
      const body = `${request.method} ${new URL(request.url).pathname} ${await request.text()}`
      // The header is needed because the page has another origin and could not read the answer
      // without it. The status 201 shows that the handler's own response comes through, and the
      // path must keep its `%20` undecoded.
      return new Response(body, { headers: { 'Access-Control-Allow-Origin': '*' }, status: 201 })
    })
    const answer = `(async () => {
      const answer = await fetch('${servedOrigin('preview')}/a%20b', { method: 'POST', body: 'hello' })
      return [answer.status, await answer.text()]
    })()`
    expect(await inPage(answer)).toEqual([201, 'POST /a%20b hello'])
    // Ends the serving. The same request must then fail as a network error, not get some other
    // answer.
    stop()
    await expect(inPage(answer)).rejects.toThrow('Failed to fetch')
  })

  test('preset values and start arguments are there before the code of every document', async () => {
    // The bridge script takes its values while it runs and exposes them as they were then, so
    // `early` shows what was there before the page's own code. A name without a preset comes out
    // as null in the JSON.
    const other = own.shell.createWindow({
      bridgeScript: 'bridge.expose("early", [bridge.startArgs, bridge.preset("theme"), bridge.preset("none")])',
      extraArgs: ['--dark=1'],
    })
    other.page.preset('theme', 'night')
    await other.page.loadFile('other.html')
    expect(await evaluate(other.page, 'JSON.stringify(early)')).toBe('[["--dark=1"],"night",null]')
    // Does not reach the document that is open; the next one runs the bridge script again and
    // finds the new value.
    other.page.preset('theme', 'day')
    await other.page.loadFile('frame.html')
    expect(await evaluate(other.page, 'early[1]')).toBe('day')
  })

  test('navigation can be refused, and no page opens a window of its own', async () => {
    const asked: string[] = []
    window.page.on('willNavigate', (event, url) => {
      asked.push(url)
      // Only the address with "away" is refused. The others are merely noted, so the click on
      // `near` further down can go through.
      if (url.includes('away')) event.preventDefault()
    })
    window.page.onOpenWindow((url) => asked.push(`new ${url}`))
    await inPage('away.click()')
    await vi.waitFor(() => expect(asked).toEqual(['http://away.test/']))
    // Both ways to ask for a window, a link with a target and a call from script, must end in the
    // same callback with a full address, while the page itself stays where it is.
    await inPage(`blank.click(); open('/frame.html')`)
    await vi.waitFor(() => expect(asked).toHaveLength(3))
    expect(asked.slice(1)).toEqual(['new http://orvane.localhost/other.html', 'new http://orvane.localhost/frame.html'])
    expect(window.page.url).toContain('index.html')

    await inPage('near.click()')
    await vi.waitFor(() => expect(window.page.url).toBe('http://orvane.localhost/other.html'))
    expect(asked.at(-1)).toBe(window.page.url)
  })

  test('a page that cannot be loaded says why, and the next load takes the place of one that runs', async () => {
    const failures: unknown[] = []
    window.page.on('loadFailed', (failure) => failures.push(failure))
    await expect(window.page.loadUrl('http://127.0.0.1:9/')).rejects.toThrow('could not be loaded: net::ERR')
    await vi.waitFor(() => expect(failures).toMatchObject([{ url: 'http://127.0.0.1:9/', isMainFrame: true }]))

    // The handler is attached at once, so the rejection does not count as unhandled while the
    // second load is awaited. Which of the two messages comes depends on how far the first load
    // had got; had it succeeded, the value would be undefined and the match would fail.
    const overtaken = window.page.loadFile('index.html').catch((err: Error) => err.message)
    await window.page.loadFile('other.html')
    expect(await overtaken).toMatch(/took the place|ERR_ABORTED/)
  })

  test('a page learns the path of a file that the person chose, and of no other', async () => {
    await inPage(`document.body.append(field = Object.assign(document.createElement('input'), { type: 'file' }))`)
    // Asked for through devtools directly, because the command below needs a handle to the element
    // itself, not a copy of its value.
    const { result } = (await window.page.devtools.send('Runtime.evaluate', { expression: 'field' })) as {
      result: { objectId: string }
    }
    const chosen = fileURLToPath(import.meta.url)
    await window.page.devtools.send('DOM.setFileInputFiles', { files: [chosen], objectId: result.objectId })
    expect(await inPage('bridge.pathForFile(field.files[0])')).toBe(chosen)
    // A file made by script has no place on the disk, so there is no path to tell.
    expect(await inPage(`bridge.pathForFile(new File(['x'], 'made.txt'))`)).toBeNull()
  })

  test('a close is asked for, can be refused and then ends the page too', async () => {
    /** Commands reach a page in order, and a closed one answers none. */
    const pageAnswers = () => window.page.devtools.send('Runtime.evaluate', { expression: '0' })
    const refuse = (event: PreventableEvent) => event.preventDefault()
    // The refusal stays in force for both ways of closing, until `stop` is called near the end.
    const stop = window.on('close', refuse)
    window.close()
    await pageAnswers()
    expect(window.destroyed).toBe(false)

    // The person's own close goes through the browser.
    window.holdClose('close')
    await pageAnswers()
    const asked = new Promise<void>((resolve) => window.on('close', () => resolve()))
    // The answer may fail or stay out because the command is about to end the page, so it is
    // neither awaited nor allowed to reject unhandled. The event is what counts.
    void window.page.devtools.send('Page.close').catch(() => {})
    await asked
    await pageAnswers()
    expect(window.destroyed).toBe(false)

    // What we ask of the page ourselves is no close, nor is what the page does by itself.
    const closes = vi.fn<() => void>()
    window.on('close', closes)
    const reloads: (() => unknown)[] = [
      () => window.page.reload(),
      () => inPage('void setTimeout(() => location.reload())'),
    ]
    for (const reload of reloads) {
      // Listens before the reload begins, so that a quick load is not missed. The hold is set
      // again after each load, so the second reload meets a held page as the first one did.
      const reloaded = new Promise<void>((resolve) => window.page.on('loaded', () => resolve()))
      reload()
      await reloaded
      window.holdClose('close')
      await pageAnswers()
    }
    // With something to lose, it waits to be loaded anew.
    window.holdClose('leave')
    await pageAnswers()
    const held = new Promise<void>((resolve) => window.page.on('reloadHeld', resolve))
    // The variable lives only as long as its document. Finding it still there after `reloadHeld`
    // proves that the reload did not happen.
    await inPage('stays = true; void setTimeout(() => location.reload())')
    await held
    expect([await inPage('stays'), closes.mock.calls.length]).toEqual([true, 0])

    stop()
    // The listeners must be in place before the close. The window and its page each have an event
    // of their own, and both are awaited.
    const ended = [once(toTarget(window, 'closed'), 'closed'), once(toTarget(window.page, 'destroyed'), 'destroyed')]
    window.close()
    await Promise.all(ended)
    expect([window.destroyed, window.page.destroyed]).toEqual([true, true])
    await expect(window.page.loadFile('index.html')).rejects.toThrow('closed')
  })

  test('a crash of the page or of the browser is told, and both can start anew', async () => {
    const gone = new Promise<string>((resolve) => window.page.on('gone', resolve))
    // The crash takes away the one who would answer the command, so its failure is expected.
    await window.page.devtools.send('Page.crash').catch(() => {})
    expect([await gone, window.page.crashed]).toEqual(['crashed', true])
    await window.page.loadFile('other.html')
    expect([await inPage('document.title'), window.page.crashed]).toEqual(['Other', false])

    const crashed = new Promise<string>((resolve) => own.shell.onCrashed(resolve))
    const allClosed = vi.fn<() => void>()
    own.shell.onAllWindowsClosed(allClosed)
    // Assigns the shared variable, so `inPage` speaks to the new window from then on; `lost` keeps
    // the old one for comparison.
    own.shell.onCrashed(() => (window = own.shell.createWindow()))
    const lost = window
    const processes = await own.shell.gpu!.processes()
    process.kill(processes.find(({ type }) => type === 'browser')!.pid, 'SIGKILL')
    expect(await crashed).toBe('ended by SIGKILL')
    await window.page.loadFile('frame.html')
    expect([lost.destroyed, await inPage('document.title')]).toEqual([true, 'Frame'])
    // The old window was lost with the browser, yet a crash that is followed by a new window must
    // not be told as the last window closing, which a program may take as its sign to quit.
    expect(allClosed).not.toHaveBeenCalled()
    // `splice(0)` returns the entries and empties the list at once, so the expected complaint is
    // checked here and `afterEach` finds none.
    expect(own.complaints.splice(0)).toEqual(['the browser ended {"reason":"ended by SIGKILL"}'])
  })

  test('a person who clicks on the icon of the browser without windows gets one of ours', async () => {
    const other = createTestShell(pages)
    onTestFinished(() => other.end())
    const { shell } = other
    const wanted = vi.fn<() => void>(() => void shell.createWindow())
    shell.onWindowWanted(wanted)
    await shell.start({ background: true })
    const path = findBrowser()!
    // A start without an address opens what such a click opens on a Mac.
    const profile = `--user-data-dir=${chooseProfileFolder(path, shell.app.path('userData'))}`
    const click = spawn(path, [profile, '--no-first-run', '--no-sandbox'], { stdio: 'ignore' })
    await once(click, 'exit')
    await vi.waitFor(() => expect(wanted).toHaveBeenCalled(), 10_000)
    await shell.windows()[0]!.opened
    expect([wanted.mock.calls.length, shell.windows().length]).toEqual([1, 1])
  })

  test('a browser that is quit in the Dock of a Mac stays away until the next window', async () => {
    const other = createTestShell(pages)
    onTestFinished(() => other.end())
    const { shell } = other
    await shell.start()
    await shell.createWindow().opened
    const crashed = vi.fn<() => void>()
    shell.onCrashed(crashed)
    const allClosed = new Promise<void>((resolve) => void shell.onAllWindowsClosed(resolve))
    const processes = await shell.gpu!.processes()
    const { platform } = process
    try {
      // Changes the platform only as this process sees it; the browser is still the one of the
      // real system. The wait for `allClosed` stays inside the `try`, as the shell must still see
      // a Mac when it judges how the browser ended.
      Object.defineProperty(process, 'platform', { value: 'darwin' })
      process.kill(processes.find(({ type }) => type === 'browser')!.pid, 'SIGTERM')
      await allClosed
    } finally {
      Object.defineProperty(process, 'platform', { value: platform })
    }
    // `afterEach` looks only at the shared shell, so the complaints of this one are checked here.
    expect([crashed.mock.calls, other.complaints]).toEqual([[], []])
    await shell.createWindow().opened
  })

  test("a new window or a link that macOS asks of our browser opens in the person's own, once", async () => {
    const other = createTestShell(pages)
    onTestFinished(() => other.end())
    await other.shell.start()
    await other.shell.createWindow().opened
    using folder = temporaryFolder({ open: '#!/bin/sh\necho "$4 $5" >>"${0%/*}/opened"\n', opened: '' })
    chmodSync(join(folder.path, 'open'), 0o755)
    const opened = () => readFileSync(join(folder.path, 'opened'), 'utf8')
    const path = findBrowser()!
    const profile = `--user-data-dir=${chooseProfileFolder(path, other.shell.app.path('userData'))}`
    const { platform } = process
    try {
      Object.defineProperty(process, 'platform', { value: 'darwin' })
      // The folder goes first in the path, so the script is found before any real command of that
      // name, and the rest stays reachable.
      vi.stubEnv('PATH', `${folder.path}:${process.env.PATH}`)
      for (const [at, words] of [[], ['http://away.test/1'], ['http://away.test/2']].entries()) {
        const start = spawn(path, [profile, '--no-first-run', '--no-sandbox', ...words], { stdio: 'ignore' })
        await once(start, 'exit')
        // Waits for one more line after each start, so the calls are written in a known order: 1,
        // 2, then 3 lines. An empty file gives null, which fails and is tried again.
        await vi.waitFor(() => expect(opened().match(/\n/g)).toHaveLength(at + 1), 10_000)
      }
    } finally {
      Object.defineProperty(process, 'platform', { value: platform })
      vi.unstubAllEnvs()
    }
    expect(opened()).toBe(' \n--args http://away.test/1\n--args http://away.test/2\n')
  })
})

/**
 * Lets Node's `once` await an event of a window or page, whose typed `on` it does not accept as an
 * emitter. What the event carries is dropped, and the target has to be made before the event can
 * come, since nothing is kept for late listeners.
 */
function toTarget<Name extends string>(
  source: { on(name: Name, listener: () => void): unknown },
  name: Name,
): EventTarget {
  const target = new EventTarget()
  source.on(name, () => target.dispatchEvent(new Event(name)))
  return target
}
