/*
 * Drives one page of the browser over its DevTools session and presents it as a `Page`. It can be
 * used before its window exists: commands wait for a session promise that `attach` resolves and
 * `end` rejects. Events of the browser first update the state here and are then passed on, and
 * loads and reloads wait for those same events to learn how they ended. Settings that outlast a
 * document run one after another, and our own navigations wait for them. What the page reports
 * about itself is checked field by field before anybody hears of it.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { pageNames, type PageSetup } from '#bridge/page-channels.ts'
import { writePageScript } from '#bridge/page-script.ts'
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import { createPreventableEvent, Events } from '../events.ts'
import type { CaughtKey, EditCommand, Page, PageEvents } from '../page.ts'
import { localOrigin } from '../shell.ts'
import type { ShellWindow } from '../window.ts'
import type { OpenedWindow } from './browser-windows.ts'
import { DevtoolsGoneError, type DevtoolsSession } from './devtools.ts'
import type { IpcHost } from './ipc.ts'
import { cloneText, type Outcome } from './outcome-text.ts'
import { PageLink, type PausedRequest, type TakeMessage } from './page-link.ts'
import { readConsoleCall, readKeyPress, type ConsoleCall, type PageReports } from './page-reports.ts'
import type { SiteZooms } from './site-zooms.ts'

export interface ChromiumPageOptions {
  id: number
  window: ShellWindow
  ipc: IpcHost
  logger: ScopedLogger
  bridgeScript: string
  startArgs: readonly string[]
  siteZooms: SiteZooms
}

/** Zeros leave the window's real size and screen as they are. */
const ownMetrics = { width: 0, height: 0, deviceScaleFactor: 0, mobile: false }

const closedMessage = 'The window has closed'

interface LoadStart {
  /** Missing when the page only moved to another place in its document. */
  loaderId?: string
  errorText?: string
}

interface Frame {
  id: string
  parentId?: string
  loaderId: string
  url: string
  /** The part of the address from the `#` on. */
  urlFragment?: string
  /**
   * Present only when the browser shows an error page; it is then the address that failed.
   */
  unreachableUrl?: string
}

export class ChromiumPage implements Page {
  readonly id: number
  readonly window: ShellWindow
  readonly reports = new Events<PageReports>()
  readonly #options: ChromiumPageOptions
  /**
   * `open` is reached through `onOpenWindow`, and `stopLoading` serves `reload` alone.
   */
  readonly #events = new Events<PageEvents & { open: [url: string]; stopLoading: [] }>()
  /**
   * Settles once, by `attach` or by `end`. After `attach` the rejection in `end` changes nothing,
   * which is why `#connect` looks at `#destroyed` too.
   */
  readonly #session = Promise.withResolvers<DevtoolsSession>()
  readonly #setup: PageSetup
  #browser: DevtoolsSession | null = null
  /** Sends the window on to its address, while it waits for its first page. */
  #sendOn: ((url: string) => void) | null = null
  #link: PageLink | null = null
  /**
   * The target's id serves as the id of its main frame and tells its events from those of inner
   * frames.
   */
  #mainFrame = ''
  /**
   * The script that new documents get at present; empty until the first is installed.
   */
  #scriptId = ''
  /** Resolves when the browser has taken everything that is to last beyond the present document. */
  #configured: Promise<unknown> = Promise.resolve()
  #url = ''
  /** Names the document that is shown; an error page of the browser has none. */
  #loader = ''
  /**
   * The document before the present one, by which `#whenLoaded` sees that the one it waits for has
   * come and gone.
   */
  #lastLoader = ''
  /**
   * Counts the calls of `loadUrl`, so that a first load notices when a later one has overtaken it.
   */
  #lastLoad = 0
  #hasLoaded = false
  #loading = false
  #crashed = false
  #destroyed = false
  /** While above zero, the page goes somewhere because we said so. */
  #ownMoves = 0
  #zoom = 1
  /** What the page adds to the zoom of its site. */
  #scale = 1
  /**
   * The reason of the latest document request that failed. The event of an error page is read
   * without one, so `loadFailed` takes it from here.
   */
  #lastError = 'Failed'

  constructor(options: ChromiumPageOptions) {
    this.#options = options
    this.id = options.id
    this.window = options.window
    this.#setup = { startArgs: options.startArgs, presets: {}, keys: [], leftKeys: [] }
    // Whoever waits for the page hears of it; a window that fails with nobody waiting says so itself.
    this.#session.promise.catch(() => {})
  }

  get url(): string {
    return this.#url
  }
  get loading(): boolean {
    return this.#loading
  }
  get crashed(): boolean {
    return this.#crashed
  }
  get destroyed(): boolean {
    return this.#destroyed
  }
  get zoom(): number {
    return this.#zoom
  }
  set zoom(factor: number) {
    this.#zoom = factor
    this.applyZoom()
  }

  /**
   * `#zoom` is the whole factor, with the site's part in it, so only the quotient is sent. A zoom
   * of 1.5 on a site at 1.2 gives a scale of 1.25.
   */
  applyZoom(): void {
    const scale = this.#zoom / this.#options.siteZooms.of(this.#url)
    if (scale === this.#scale) return
    this.#scale = scale
    this.#configure((session) => session.send('Emulation.setDeviceMetricsOverride', { ...ownMetrics, scale }))
  }

  /** The person zoomed the whole site by this much. */
  followSiteZoom(change: number): void {
    // Sends nothing, since the site's share has changed by the same factor and the quotient stays.
    // Rounding to three decimals keeps errors from piling up: 1.1 times 1.1 becomes 1.21, not
    // 1.2100000000000002.
    this.#zoom = Math.round(this.#zoom * change * 1000) / 1000
  }

  /**
   * Neither the setter nor `followSiteZoom` announces a change; that takes this call.
   */
  reportZoom(): void {
    this.#events.emit('zoomChanged', this.#zoom)
  }

  /**
   * The link and the listeners stand before the session promise resolves, so that no waiting
   * command causes an event that nobody hears. Keys and presets set earlier are in the setup
   * already and go in with the first script.
   */
  attach({ browser, session, targetId, sendOn, holdText }: OpenedWindow): void {
    this.#mainFrame = targetId
    this.#browser = browser
    this.#sendOn = sendOn
    const take: TakeMessage = (message, answer) => {
      const [kind, id, name, args] = message
      if (kind !== 'shell') return this.#options.ipc.take(this, message, answer)
      // A report has the id 0 and gets no answer. `file` is a question, which `#answerFilePath`
      // answers.
      if (id === 0) this.#hearReport(name, args[0])
      if (name === 'file') void this.#answerFilePath(Number(args[0]), answer)
    }
    this.#link = new PageLink({ session, mainFrame: targetId, take, holdText })
    this.#listen(session)
    this.#session.resolve(session)
    // Document requests pause twice: before they go out, when `#mayGo` can still refuse them, and
    // when their answer or error is known. As `moveOn` waits for all this, the first page we load
    // is watched as well.
    this.#configure(() =>
      Promise.all([
        session.send('Page.enable'),
        session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
        session.send('Runtime.enable'),
        session.send('Runtime.addBinding', { name: pageNames.call }),
        session.send('Fetch.enable', {
          patterns: [
            { urlPattern: `*${pageNames.answers}*`, requestStage: 'Request' },
            { resourceType: 'Document', requestStage: 'Request' },
            { resourceType: 'Document', requestStage: 'Response' },
          ],
        }),
        this.#installScript(session),
      ]),
    )
  }

  /** The page is gone for good. */
  end(): void {
    // A second call does nothing, so `destroyed` is heard once.
    if (this.#destroyed) return
    this.#destroyed = true
    this.#loading = false
    this.#session.reject(new Error(closedMessage))
    this.#events.emit('destroyed')
  }

  /** Something in the main process, not the page, moves it or closes it. */
  async moveOn<Result>(move: (session: DevtoolsSession) => Promise<Result>): Promise<Result> {
    const session = await this.#connect()
    await this.#configured
    // Moves may overlap, so this is a count and not a flag. While it is above zero, `willNavigate`
    // is not raised and a page that asks before it is left gets a yes.
    this.#ownMoves++
    try {
      return await move(session)
    } finally {
      this.#ownMoves--
    }
  }

  /**
   * A query or fragment within `path` itself is lost, because both are overwritten, with nothing
   * if none is given. The `?` and the `#` may be left out: the hash `top` gives `#top`.
   */
  loadFile(path: string, { search = '', hash = '' }: { search?: string; hash?: string } = {}): Promise<void> {
    const address = new URL(path, `${localOrigin}/`)
    address.search = search
    address.hash = hash
    return this.loadUrl(address.href)
  }

  /**
   * Resolves when the document has loaded. It rejects if the load fails, if another document takes
   * its place, or if the page crashes or closes.
   */
  async loadUrl(url: string): Promise<void> {
    const load = ++this.#lastLoad
    const answer = await this.moveOn((session) => {
      const sendOn = this.#sendOn
      // Given up at the first load, whatever that is: the door answers one request, so later
      // loads, and a first one that is not HTTP, use `Page.navigate`.
      this.#sendOn = null
      return sendOn && /^https?:/.test(url)
        ? this.#beginWith(url, sendOn, load)
        : session.send<LoadStart>('Page.navigate', { url })
    })
    // The query may hold a token, and errors are logged.
    if (answer.errorText) throw new Error(`${url.split('?', 1)[0]} could not be loaded: ${answer.errorText}`)
    // Without a loader the page only moved within its document, and no load event would follow.
    if (answer.loaderId) await this.#whenLoaded(answer.loaderId, url)
  }

  /** The browser has begun to load the first page already, and only waits to hear which that is. */
  async #beginWith(url: string, sendOn: (url: string) => void, load: number): Promise<LoadStart> {
    // No command is sent that could return a `LoadStart`, so it is put together from the first
    // event that tells how the load went. If `#lastLoad` has moved on by then, the commit counts
    // as aborted for this caller. The listeners must stand before `sendOn`, or a quick commit
    // would be missed.
    const { promise: begun, resolve } = Promise.withResolvers<LoadStart>()
    const stops = [
      this.on('committed', () =>
        resolve(load === this.#lastLoad ? { loaderId: this.#loader } : { errorText: 'net::ERR_ABORTED' }),
      ),
      this.on('loadFailed', ({ isMainFrame, errorCode }) => isMainFrame && resolve({ errorText: errorCode })),
      this.on('destroyed', () => resolve({ errorText: closedMessage })),
    ]
    // Nothing else announces a request that was under way before anybody watched.
    this.reports.emit('heading', new URL(url).origin, this.#browser!)
    sendOn(url)
    const start = await begun
    for (const stop of stops) stop()
    return start
  }

  reload(ignoreCache = false): void {
    void this.#command(() =>
      this.moveOn(async (session) => {
        // The command is answered before the page is asked whether it may go.
        const { promise: over, resolve } = Promise.withResolvers<void>()
        // Listening starts before the command goes out, since loading could stop before its answer
        // is here. Waiting for the end keeps `#ownMoves` raised until then, so the page's question
        // about leaving is still answered with yes.
        const stops = (['stopLoading', 'gone', 'destroyed'] as const).map((name) =>
          this.#events.on(name, () => resolve()),
        )
        await session.send('Page.reload', { ignoreCache })
        await over
        for (const stop of stops) stop()
      }),
    )
  }

  /**
   * Before `attach` and after `end` the message is dropped without an error.
   */
  send(channel: string, ...args: unknown[]): void {
    if (!this.#destroyed) this.#link?.send(['send', channel, args])
  }

  get unreadUnits(): number {
    return this.#link?.unreadUnits ?? 0
  }

  /** A message for the page's own script. */
  tell(name: string, value: unknown): void {
    this.#link?.send(['shell', name, value])
  }

  /**
   * Counts from the next document on; unlike `catchKeys`, it tells the present one nothing.
   */
  preset(name: string, value: unknown): void {
    this.#setup.presets[name] = cloneText.write(value)
    this.#renewScript()
  }

  /**
   * The message reaches the present document, the renewed script those that follow.
   */
  catchKeys(keys: readonly CaughtKey[] | 'all'): void {
    this.#setup.keys = keys
    this.tell('keys', keys)
    this.#renewScript()
  }

  catchLeftKeys(keys: readonly CaughtKey[]): void {
    this.#setup.leftKeys = keys
    this.tell('leftKeys', keys)
    this.#renewScript()
  }

  /**
   * The event names no key. What works is `commands`, which the browser carries out as editing
   * commands where the focus is.
   */
  edit(command: EditCommand): void {
    const event = { type: 'rawKeyDown', commands: [command] }
    void this.#command((session) => session.send('Input.dispatchKeyEvent', event))
  }

  async insertCss(text: string): Promise<string> {
    const key = crypto.randomUUID()
    // `JSON.stringify` turns the text into a script literal, so quotes and line breaks in it
    // cannot end the string. The key is a property of the sheet, by which `removeCss` finds it.
    // Both last only as long as the document.
    await this.#run(`(() => {
      const sheet = new CSSStyleSheet()
      sheet.replaceSync(${JSON.stringify(text)})
      sheet.orvaneKey = '${key}'
      document.adoptedStyleSheets.push(sheet)
    })()`)
    return key
  }

  async removeCss(key: string): Promise<void> {
    // Keeps every sheet but the one with this key; a key that is not there changes nothing.
    const test = `(sheet) => sheet.orvaneKey !== ${JSON.stringify(key)}`
    await this.#run(`document.adoptedStyleSheets = document.adoptedStyleSheets.filter(${test})`)
  }

  async capture(): Promise<{ empty: boolean; png: Uint8Array }> {
    const session = await this.#connect()
    const { data } = await session.send<{ data: string }>('Page.captureScreenshot', { format: 'png' })
    return { empty: data === '', png: Buffer.from(data, 'base64') }
  }

  readonly history: Page['history'] = {
    entries: async () => {
      const session = await this.#connect()
      const { entries } = await session.send<{ entries: { url: string; title: string }[] }>('Page.getNavigationHistory')
      return entries.map(({ url, title }) => ({ url, title }))
    },
    clear: async () => {
      const session = await this.#connect()
      await session.send('Page.resetNavigationHistory')
    },
  }

  readonly devtools: Page['devtools'] = {
    send: async (method, params) => (await this.#connect()).send(method, params),
    // Returns at once, though the session may come later. `isWanted` covers a caller that stops
    // before then: without it the listener would be added afterwards, and nobody could remove it.
    on: (method, listener) => {
      let stop = () => {}
      let isWanted = true
      void this.#command(async (session) => {
        if (isWanted) stop = session.on(method, listener)
      })
      return () => {
        isWanted = false
        stop()
      }
    },
  }

  on<Name extends keyof PageEvents>(event: Name, listener: (...args: PageEvents[Name]) => void): () => void {
    return this.#events.on(event, listener as never)
  }

  onOpenWindow(listener: (url: string) => void): () => void {
    return this.#events.on('open', listener)
  }

  /** The browser opened a page for this one all the same, and it was closed. */
  reportOpened(url: string): void {
    // The same event as for a page that reports `open` itself, so listeners need not tell the two
    // apart.
    this.#events.emit('open', url)
  }

  /** Waits for a page that is just opening. */
  async #connect(): Promise<DevtoolsSession> {
    const session = await this.#session.promise
    if (this.#destroyed) throw new Error(closedMessage)
    return session
  }

  /**
   * A new document may come with a new process, which gets what the browser knew when the load began: a command that was
   * still under way is lost, so our own loads wait for it.
   */
  #configure(run: (session: DevtoolsSession) => Promise<unknown>): void {
    // Each setting starts when the one before is done. `#command` turns failures into a warning or
    // silence, so a refused setting does not block those after it.
    const earlier = this.#configured
    this.#configured = this.#command((session) => earlier.then(() => run(session)))
  }

  #command(run: (session: DevtoolsSession) => Promise<unknown>): Promise<unknown> {
    // The promise never rejects, so callers may drop it. Errors of a page that has ended, or of a
    // connection that is gone, are expected and not logged.
    return this.#session.promise.then(run).catch((err: unknown) => {
      if (!this.#destroyed && !(err instanceof DevtoolsGoneError)) {
        this.#options.logger.warn('a page refused a command', { err })
      }
    })
  }

  async #run(expression: string): Promise<void> {
    const session = await this.#connect()
    const answer = await session.send<{ exceptionDetails?: { text: string } }>('Runtime.evaluate', { expression })
    // An exception in the page does not make the command fail; it comes as part of the answer.
    if (answer.exceptionDetails) throw new Error(answer.exceptionDetails.text)
  }

  #renewScript(): void {
    // Until then the setup is only written down.
    if (this.#link) this.#configure((session) => this.#installScript(session))
  }

  /** The new script goes in before the old one comes out, so that no document begins without. */
  async #installScript(session: DevtoolsSession): Promise<void> {
    // Written only when its turn in the chain comes, with the setup as it is by then. If keys
    // change twice in a row, the last script has the newer ones.
    const source = writePageScript(this.#setup, this.#options.bridgeScript)
    const earlier = this.#scriptId
    const answer = await session.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', { source })
    this.#scriptId = answer.identifier
    if (!earlier) return
    // A page that is just changing documents may not find it: then both run, and the newer setup counts.
    await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: earlier }).catch(() => {})
  }

  #whenLoaded(loader: string, url: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const stops: (() => void)[] = []
      // Takes all listeners away before it finishes, so that later events find nobody waiting.
      const settle = (finish: () => void) => () => {
        for (const stop of stops) stop()
        finish()
      }
      // The answer to our command may come before the document does.
      const look = (isNew: boolean) => {
        // Say A is shown and we wait for B. While A stays, nothing is decided; when B commits, its
        // load event resolves. If C commits instead, `isNew` rejects. If B came and went before we
        // looked, `#loader` is C and `#lastLoader` is B, which rejects too.
        if (this.#loader === loader && this.#hasLoaded) settle(resolve)()
        else if (this.#loader !== loader && (isNew || this.#lastLoader === loader)) replaced()
      }
      const replaced = settle(() => reject(new Error(`Another page took the place of ${url}`)))
      const fail = settle(() => reject(new Error(`The page went away before ${url} had loaded`)))
      stops.push(
        this.on('committed', (_url, isSameDocument) => look(!isSameDocument)),
        this.on('loaded', () => look(false)),
        this.on('loadFailed', ({ isMainFrame }) => look(isMainFrame)),
        this.on('gone', fail),
        this.on('destroyed', fail),
      )
      // The page may have loaded or ended before these listeners stood, and no event would tell of
      // that again.
      if (this.#destroyed) fail()
      else look(false)
    })
  }

  #listen(session: DevtoolsSession): void {
    const isMain = (frameId: string) => frameId === this.#mainFrame

    session.on<{ frame: Frame }>('Page.frameNavigated', ({ frame }) => {
      // The loader of an error page is not taken over, so the lifecycle filter below drops its
      // `load` and it never counts as loaded.
      if (frame.unreachableUrl !== undefined) {
        if (isMain(frame.id)) this.#url = frame.unreachableUrl
        const failure = { url: frame.unreachableUrl, errorCode: this.#lastError, isMainFrame: isMain(frame.id) }
        this.#events.emit('loadFailed', failure)
      } else if (isMain(frame.id)) {
        this.#lastLoader = this.#loader
        this.#loader = frame.loaderId
        this.#hasLoaded = false
        this.#crashed = false
        this.#url = frame.url + (frame.urlFragment ?? '')
        // The new address may belong to a site with another zoom. `#zoom` stays, and the page's
        // share is worked out anew: at 1.5, a site that has 1.5 itself needs a scale of 1.
        this.applyZoom()
        // Goes out last, because `#whenLoaded` and `#beginWith` read the loader as soon as they
        // hear it.
        this.#events.emit('committed', this.#url, false)
      }
    })
    session.on<{ frameId: string; url: string }>('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (!isMain(frameId)) return
      this.#url = url
      this.#events.emit('committed', url, true)
    })
    session.on<{ frameId: string; url: string; navigationType: string }>('Page.frameStartedNavigating', (start) => {
      if (!isMain(start.frameId)) return
      // Without its first letter the ending fits both `sameDocument` and `historySameDocument`.
      const isSameDocument = start.navigationType.endsWith('ameDocument')
      this.#events.emit('startNavigation', start.url, isSameDocument)
    })
    session.on<{ frameId: string }>('Page.frameStartedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return
      this.#loading = true
      this.#events.emit('startLoading')
    })
    session.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return
      this.#loading = false
      this.#events.emit('stopLoading')
    })
    session.on<{ frameId: string; loaderId: string; name: string }>('Page.lifecycleEvent', (event) => {
      // Events of the former document may still arrive after the new one has committed; the loader
      // keeps them out.
      if (!isMain(event.frameId) || event.loaderId !== this.#loader) return
      if (event.name === 'DOMContentLoaded') this.#events.emit('domReady')
      if (event.name === 'firstContentfulPaint') this.#events.emit('painted')
      if (event.name === 'networkIdle') this.#events.emit('rested')
      if (event.name !== 'load') return
      this.#hasLoaded = true
      this.#loading = false
      this.#events.emit('loaded')
    })
    session.on('Inspector.targetCrashed', () => {
      this.#crashed = true
      this.#loading = false
      this.#events.emit('gone', 'crashed')
    })
    session.on<ConsoleCall>('Runtime.consoleAPICalled', (call) => this.#events.emit('console', readConsoleCall(call)))
    session.on<{ type: string }>('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return
      const answer = (accept: boolean) => void session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {})
      // The page stands still until it has its answer, so without a listener for `leaving` it gets
      // a yes at once. Otherwise the listener holds `answer` and decides.
      if (this.#ownMoves > 0 || !this.reports.has('leaving')) answer(true)
      else this.reports.emit('leaving', answer)
    })
    session.on<PausedRequest>('Fetch.requestPaused', (request) => {
      // What the link takes is settled there and must not be continued here a second time.
      if (this.#link?.takeRequest(request)) return
      const { requestId } = request
      const mayGo = !isMain(request.frameId) || this.#mayGo(request)
      const verdict = mayGo
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      // The navigation was given up meanwhile.
      verdict.catch(() => {})
    })
  }

  /**
   * Hears of both pauses of a main frame's request. One with a status or an error is past refusing
   * and goes on, after its error is noted for `loadFailed`. Only a request that has not gone out
   * yet is put to the listeners.
   */
  #mayGo({ request, redirectedRequestId, responseErrorReason, responseStatusCode }: PausedRequest): boolean {
    if (responseErrorReason) this.#lastError = responseErrorReason
    if (responseErrorReason || responseStatusCode !== undefined) return true
    if (this.#browser) this.reports.emit('heading', new URL(request.url).origin, this.#browser)
    const event = createPreventableEvent()
    // Redirects are put to the listeners even during our own moves. `willNavigate` is left out
    // then, and also for the address that is shown already: with `/list#top` open, a request for
    // `/list` raises nothing.
    if (redirectedRequestId) this.#events.emit('willRedirect', event, request.url)
    else if (this.#ownMoves === 0 && request.url !== this.#url.split('#')[0])
      this.#events.emit('willNavigate', event, request.url)
    return !event.defaultPrevented
  }

  async #answerFilePath(file: number, answer: (outcome: Outcome) => void): Promise<void> {
    // The page's own files have no path, and a page that has gone needs none.
    const path = await this.#link!.readFilePath(file).catch(() => null)
    // Listeners hear of the path before the page gets its answer. Without a path they hear
    // nothing, but the page is still answered, with null.
    if (path) this.#events.emit('fileGiven', path)
    answer([true, path])
  }

  /** The page may be a stranger's: only what it can honestly tell about itself is taken. */
  #hearReport(name: string, value: unknown): void {
    // Anything that is not a record counts as an empty one, so each field falls back by itself: a
    // missing `pixelRatio` becomes 1, an `x` that is no finite number 0, and a flag holds only if
    // it is exactly `true`.
    const fields = recordOf(value) ?? {}
    // A name that is not listed here is ignored.
    switch (name) {
      case 'began':
        this.#link?.begin()
        this.reports.emit('began', { dark: fields.dark === true, focused: fields.focused === true })
        break
      case 'placed':
        this.reports.emit('placed', finiteNumberOf(fields.pixelRatio) ?? 1, {
          x: finiteNumberOf(fields.x) ?? 0,
          y: finiteNumberOf(fields.y) ?? 0,
        })
        break
      case 'screens':
        this.reports.emit('screens')
        break
      case 'dark':
        this.reports.emit('dark', value === true)
        break
      case 'focus':
      case 'blur':
        this.#events.emit(name)
        break
      case 'reload':
        this.#events.emit('reloadHeld')
        break
      case 'contextMenu':
        this.#events.emit('contextMenu', { x: finiteNumberOf(fields.x) ?? 0, y: finiteNumberOf(fields.y) ?? 0 })
        break
      case 'key':
      case 'keyLeft':
        this.#events.emit(name, readKeyPress(fields))
        break
      case 'open':
        if (textOf(value)) this.#events.emit('open', String(value))
        break
    }
  }
}
