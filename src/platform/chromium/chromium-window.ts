/*
 * Drives one window of the browser through its devtools sessions. Commands can be given before the
 * window exists: they line up in one chain of promises that begins with the opening, and are
 * dropped once the window is gone. What the window knows of its place and state is read back from
 * the browser, after a change of state or when the page reports a move, and differences from the
 * last reading become events. Focus comes from the page instead. Destroying asks the browser to
 * close the target, while the end itself is recorded when the owner calls `markClosed` or when the
 * opening fails.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createPreventableEvent, Events } from '../events.ts'
import type { CloseHold, Rectangle, ShellWindow, WindowEvents, WindowOptions } from '../window.ts'
import type { OpenedWindow } from './browser-windows.ts'
import { ChromiumPage } from './chromium-page.ts'
import { DevtoolsGoneError, type DevtoolsSession } from './devtools.ts'
import type { IpcHost } from './ipc.ts'
import type { SiteZooms } from './site-zooms.ts'

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'
type Bounds = { left: number; top: number; width: number; height: number; windowState: WindowState }

export interface ChromiumWindowOptions extends WindowOptions {
  id: number
  ipc: IpcHost
  logger: ScopedLogger
  /**
   * May still be pending when the window is made. If it fails, the window counts as closed.
   */
  opening: Promise<OpenedWindow>
  siteZooms: SiteZooms
}

/** How long a page may take to show that it is alive once a close was refused. */
const unresponsiveAfterMs = 5_000
/**
 * How long a window that returns to normal is left alone before its place is read again.
 */
const settleMs = 300
/** Whether the desktop gives each window its size. One that takes a larger one on Wayland is cut off. */
const isTiled = () => ['SWAYSOCK', 'HYPRLAND_INSTANCE_SIGNATURE', 'NIRI_SOCKET'].some((name) => process.env[name])

export class ChromiumWindow implements ShellWindow {
  readonly id: number
  readonly page: ChromiumPage
  readonly opened: Promise<void>
  readonly #logger: ScopedLogger
  readonly #events = new Events<WindowEvents>()
  /**
   * Stays null until the browser has named the window's id, and queued work is skipped as long as
   * it is null.
   */
  #opened: (OpenedWindow & { windowId: number }) | null = null
  /** What is asked of the window happens in order, and only once it is there. */
  #work: Promise<unknown>
  #bounds: Rectangle
  /**
   * The place to return to from maximized or full screen, so readings in those states leave it
   * alone.
   */
  #normalBounds: Rectangle
  /**
   * The state of the last reading, not the one last asked for.
   */
  #state: WindowState = 'normal'
  /**
   * The browser is told to minimize a hidden window. This flag tells the two apart, so a hidden
   * window does not count as minimized.
   */
  #hidden: boolean
  #focused = false
  #destroyed = false
  #isChecking = false
  #isSettling = false
  #title = ''

  constructor(options: ChromiumWindowOptions) {
    const { id, ipc, logger, opening, bounds = {}, show = true, title, zoomFactor } = options
    const { bridgeScript = '', extraArgs: startArgs = [], siteZooms } = options
    this.id = id
    this.#logger = logger
    this.#hidden = !show
    this.#bounds = { x: 0, y: 0, width: 0, height: 0, ...(typeof bounds === 'object' && bounds) }
    this.#normalBounds = this.#bounds
    this.page = new ChromiumPage({ id, window: this, ipc, logger, bridgeScript, startArgs, siteZooms })
    if (zoomFactor !== undefined) this.page.zoom = zoomFactor
    this.page.on('focus', () => this.#setFocused(true))
    this.page.on('blur', () => this.#setFocused(false))
    this.page.reports.on('began', ({ focused }) => this.#setFocused(focused))
    this.page.reports.on('placed', () => void this.#run(() => this.#readPlace()))
    this.page.reports.on('leaving', (answer) => answer(this.#askToClose()))

    // Bounds given as a function are worked out now that the window has opened. Until then the
    // normal bounds are all zero.
    this.opened = opening.then((opened) => this.#open(opened, typeof bounds === 'function' ? bounds() : bounds))
    // `opened` still rejects for whoever awaits it, but the queue goes on from a settled promise,
    // and later commands find the window destroyed and do nothing.
    this.#work = this.opened.catch((err: unknown) => {
      logger.error('a window could not be opened', { windowId: id, err })
      this.markClosed()
    })
    if (title) this.setTitle(title)
  }

  get destroyed(): boolean {
    return this.#destroyed
  }
  get focused(): boolean {
    return this.#focused
  }
  get visible(): boolean {
    return !this.#hidden && !this.#destroyed
  }
  get minimized(): boolean {
    return this.#state === 'minimized' && !this.#hidden
  }
  get maximized(): boolean {
    return this.#state === 'maximized'
  }
  get fullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  normalBounds(): Rectangle {
    return { ...this.#normalBounds }
  }

  /**
   * The normal bounds change at once, before the browser has been asked. A maximized, minimized or
   * full-screen window is brought back to normal first. Desktops that tile their windows ignore
   * the call.
   */
  setBounds(bounds: Partial<Rectangle>): void {
    if (isTiled()) return
    this.#normalBounds = { ...this.#normalBounds, ...bounds }
    void this.#run(async () => {
      if (this.#state !== 'normal') await this.#setPlace({ windowState: 'normal' })
      await this.#setPlace(toBrowserBounds(bounds))
    })
  }

  get title(): string {
    return this.#title
  }

  setTitle(title: string): void {
    this.#title = title
    this.#events.emit('titled')
    // JSON quoting turns the title into a string literal, so quotes or line breaks in it cannot
    // end the expression early.
    void this.#run(({ session }) =>
      session.send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(title)}` }),
    )
  }

  show(): void {
    this.#hidden = false
    this.#setState('normal', () => this.#state === 'minimized')
    // Queued behind the change of state, so listeners hear of it after the window has been
    // restored.
    void this.#run(async () => this.#events.emit('show'))
  }

  hide(): void {
    this.#hidden = true
    this.#setState('minimized')
  }

  focus(): void {
    this.restore()
    void this.#run(({ session }) => session.send('Page.bringToFront'))
  }

  restore(): void {
    this.#setState('normal', () => this.#state === 'minimized')
  }

  minimize(): void {
    this.#setState('minimized')
  }

  maximize(): void {
    this.#setState('maximized')
  }

  unmaximize(): void {
    // The condition keeps a full-screen window as it is, as `setFullScreen(false)` does for a
    // maximized one.
    this.#setState('normal', () => this.#state === 'maximized')
  }

  setFullScreen(full: boolean): void {
    if (full) this.#setState('fullscreen')
    else this.#setState('normal', () => this.#state === 'fullscreen')
  }

  get targetId(): string | null {
    return this.#opened?.targetId ?? null
  }

  /** Whether nobody objects to the window's end. */
  mayClose(): boolean {
    return this.#destroyed || this.#askToClose()
  }

  /**
   * The promise resolves even when the work fails or is skipped, because `#run` logs errors
   * instead of passing them on.
   */
  withSession(work: (session: DevtoolsSession) => Promise<unknown>): Promise<void> {
    return this.#run(({ session }) => work(session))
  }

  holdClose(hold: CloseHold): void {
    this.page.tell('holdClose', hold)
    // The browser listens to a page that wants to stay only once a person has used it.
    if (hold) void this.#run(({ session }) => session.send('Runtime.evaluate', { expression: '0', userGesture: true }))
  }

  close(): void {
    if (this.mayClose()) this.destroy()
  }

  /**
   * Asks nobody for consent, unlike `close`. A window that is still opening is closed after that,
   * and `destroyed` stays false until `markClosed` is called.
   */
  destroy(): void {
    void this.#run(({ browser, targetId }) => browser.send('Target.closeTarget', { targetId }))
  }

  setOverlay(): boolean {
    return false
  }

  on<Name extends keyof WindowEvents>(event: Name, listener: (...args: WindowEvents[Name]) => void): () => void {
    return this.#events.on(event, listener)
  }

  /** The browser no longer has this window. */
  markClosed(): void {
    // Several paths may report the same end, such as a closed window and then the end of its
    // browser, but `closed` is emitted once.
    if (this.#destroyed) return
    this.#destroyed = true
    this.#focused = false
    this.page.end()
    this.#events.emit('closed')
  }

  /**
   * The queue starts with this method, so it must call `#setPlace` and `#readPlace` directly:
   * awaiting `#run` in here would wait for itself for ever.
   */
  async #open(opened: OpenedWindow, bounds: Partial<Rectangle>): Promise<void> {
    const { browser, targetId } = opened
    this.#normalBounds = { ...this.#normalBounds, ...bounds }
    this.page.attach(opened)
    const { windowId } = await browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
    this.#opened = { ...opened, windowId }
    if (Object.keys(bounds).length > 0 && !isTiled()) {
      if (process.env.WAYLAND_DISPLAY) await this.#waitForWayland()
      await this.#setPlace(toBrowserBounds(bounds))
    }
    await this.#readPlace()
    // A hidden window is minimized after the first reading, which has noted its normal bounds by
    // then. Readings of a minimized window record no place.
    if (!this.#hidden) return
    await this.#setPlace({ windowState: 'minimized' })
    await this.#readPlace()
  }

  /** A size that is set before Wayland has taken the window in is lost. From then on the window says that it is at 0, 0. */
  async #waitForWayland(): Promise<void> {
    const { browser, windowId } = this.#opened!
    // Gives up after 50 tries of 20 ms, about a second plus the time for the answers, and the size
    // is then set anyway.
    for (let tries = 1; tries <= 50; tries++) {
      const { bounds } = await browser.send<{ bounds: Bounds }>('Browser.getWindowBounds', { windowId })
      if (bounds.left === 0 && bounds.top === 0) return
      await wait(20)
    }
  }

  /** Does nothing once the window is gone: everything may still be asked of it. */
  #run(work: (opened: OpenedWindow) => Promise<unknown>): Promise<void> {
    // Whether the window is there is checked when the turn comes, not when the work is queued.
    // Work must not await another `#run`, which would be waiting behind it.
    const done = this.#work.then(async () => {
      if (this.#opened && !this.#destroyed) await work(this.#opened)
    })
    this.#work = done.catch((err: unknown) => {
      if (!(err instanceof DevtoolsGoneError))
        this.#logger.warn('a window refused a command', { windowId: this.id, err })
    })
    return this.#work as Promise<void>
  }

  /**
   * `isNeeded` is asked when the turn comes. With `minimize()` and `restore()` in a row, the state
   * is still normal at the second call, but minimized by the time its work runs.
   */
  #setState(windowState: WindowState, isNeeded = () => true): void {
    void this.#run(async () => {
      if (!isNeeded()) return
      // The browser goes from one special state to another only by way of the normal one.
      if (this.#state !== 'normal' && windowState !== 'normal') await this.#setPlace({ windowState: 'normal' })
      await this.#setPlace({ windowState })
      // The state is taken from the browser's answer, since the desktop may not have done what was
      // asked.
      await this.#readPlace()
    })
  }

  async #setPlace(bounds: Partial<Bounds>): Promise<void> {
    const { browser, windowId } = this.#opened!
    await browser.send('Browser.setWindowBounds', { windowId, bounds })
  }

  async #readPlace(): Promise<void> {
    const { browser, windowId } = this.#opened!
    // A window that is just closing has no place any more.
    const answer = await browser.send<{ bounds: Bounds }>('Browser.getWindowBounds', { windowId }).catch(() => null)
    // Without an answer the last known state and bounds stay, and no event is emitted.
    if (!answer) return
    const { left, top, width, height, windowState: state } = answer.bounds
    const before = this.#state
    this.#state = state
    // Leaving is told before entering: a window that was maximized at the last reading and is now
    // full screen emits `unmaximize`, then `enterFull`.
    if (before === 'maximized' && state !== before) this.#events.emit('unmaximize')
    if (before === 'fullscreen' && state !== before) this.#events.emit('leaveFull')
    if (state === 'maximized' && state !== before) this.#events.emit('maximize')
    if (state === 'fullscreen' && state !== before) this.#events.emit('enterFull')
    // The bounds of this answer are not recorded, so the normal bounds survive until the reading
    // after the pause.
    if (before !== 'normal' && state === 'normal') return this.#settle()
    // The state has been recorded by now, even while settling; just the place is left out.
    if (state === 'minimized' || this.#isSettling) return

    const old = this.#bounds
    this.#bounds = { x: left, y: top, width, height }
    if (state === 'normal') this.#normalBounds = this.#bounds
    if (left !== old.x || top !== old.y) this.#events.emit('move')
    if (width !== old.width || height !== old.height) this.#events.emit('resize')
  }

  /** A window that comes back to its own size reports other places until the desktop has put it there. */
  #settle(): void {
    if (this.#isSettling) return
    this.#isSettling = true
    setTimeout(() => {
      // Must be cleared before the new reading runs, or that reading would skip the bounds as
      // well.
      this.#isSettling = false
      void this.#run(() => this.#readPlace())
    }, settleMs).unref()
  }

  /**
   * The page may report the same focus twice, as with `began` and `focus`, and the second report
   * emits nothing.
   */
  #setFocused(focused: boolean): void {
    if (this.#focused === focused) return
    this.#focused = focused
    this.#events.emit(focused ? 'focus' : 'blur')
  }

  /**
   * Listeners must object while the event is being emitted, because the answer is read right after
   * it.
   */
  #askToClose(): boolean {
    const event = createPreventableEvent()
    this.#events.emit('close', event)
    if (event.defaultPrevented) void this.#checkPage()
    return !event.defaultPrevented
  }

  /** Whoever refused the close waits for the page; a page that hangs must not keep its window open for ever. */
  async #checkPage(): Promise<void> {
    if (this.#isChecking || !this.#opened) return
    this.#isChecking = true
    let isLate = false
    // A page that answers after 3 seconds causes no event. One that answers after 6 causes
    // `unresponsive` at 5 and `responsive` at 6.
    const late = setTimeout(() => {
      isLate = true
      this.#events.emit('unresponsive')
    }, unresponsiveAfterMs)
    // Sent past the queue, where an earlier command that waits for the same hanging page would
    // hold it up. A failed command ends the wait like an answer.
    await this.#opened.session.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
    clearTimeout(late)
    this.#isChecking = false
    if (isLate && !this.#destroyed) this.#events.emit('responsive')
  }
}

function toBrowserBounds({ x, y, width, height }: Partial<Rectangle>): Partial<Bounds> {
  const place = { left: x, top: y, width, height }
  // Sides that were not given are left out, so the browser keeps them: x 10.6 and width 700 become
  // left 11 and width 700, without top or height.
  const given = Object.entries(place).filter((entry): entry is [keyof typeof place, number] => entry[1] !== undefined)
  return Object.fromEntries(given.map(([name, value]) => [name, Math.round(value)]))
}
