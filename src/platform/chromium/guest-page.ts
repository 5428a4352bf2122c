import { rejectOnAbort, waitWithTimeout } from '#common/async/cancellation.ts'
import { Events } from '../events.ts'
import type { DebuggerClient, GuestDebugger, GuestPage, GuestPageEvents } from '../guest-browser.ts'
import type { Browser } from './browser.ts'

/** A page as the guest browser holds it. */
export interface HeldGuestPage {
  page: GuestPage
  /** Settles when the server has answered, or could not be reached. */
  load(url: string): Promise<unknown>
  markDestroyed(): void
  reportOpened(opened: GuestPage): void
}

const responseMs = 1_000
const ignore = () => {}

/** Follows a target through a session of its own, which answers also while a debugger's is stuck or gone. */
export async function holdGuestPage(browser: Browser, targetId: string, userAgent: string): Promise<HeldGuestPage> {
  const session = await browser.attach(targetId)
  const events = new Events<GuestPageEvents>()
  const state = { destroyed: false, crashed: false, loading: false, debugged: false }
  /** The page announces each window just before its target appears. */
  const openedKinds: ('popup' | 'tab')[] = []

  session.on<{ frameId: string }>('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === targetId) state.loading = true
  })
  session.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== targetId) return
    state.loading = false
    events.emit('stopped-loading')
  })
  session.on('Page.domContentEventFired', () => {
    state.loading = false
    events.emit('dom-ready')
  })
  session.on<{ frame: { id: string } }>('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== targetId) return
    state.crashed = false
    events.emit('navigated')
  })
  session.on('Inspector.targetCrashed', () => {
    state.crashed = true
    events.emit('crashed')
  })
  session.on<{ windowFeatures: string[] }>('Page.windowOpen', ({ windowFeatures }) =>
    openedKinds.push(windowFeatures.includes('toolbar') ? 'tab' : 'popup'),
  )
  // Nobody sees a dialog of a browser without windows, and the page would stand still behind it.
  session.on('Page.javascriptDialogOpening', () => {
    if (!state.debugged) session.send('Page.handleJavaScriptDialog', { accept: false }).catch(ignore)
  })
  session.send('Page.enable').catch(ignore)

  const page: GuestPage = {
    contentId: targetId,
    userAgent,
    isDestroyed: () => state.destroyed,
    isCrashed: () => state.crashed,
    isLoading: () => state.loading,
    on: (name, listener) => events.on(name, listener),
    async reload() {
      state.loading = true
      await session.send('Page.reload')
    },
    stop: () => session.send('Page.stopLoading'),
    async interruptScript() {
      // Sent to a page that is idle, it would end the next script that the page runs.
      const answered = await waitWithTimeout(session.send('Runtime.evaluate', { expression: '0' }), responseMs)
      if (!answered) await waitWithTimeout(session.send('Runtime.terminateExecution'), responseMs)
    },
    async capture(signal) {
      const frame = Promise.withResolvers<string>()
      const stopListening = session.on<{ data: string }>('Page.screencastFrame', ({ data }) => frame.resolve(data))
      session.send('Page.startScreencast', { format: 'png' }).catch(frame.reject)
      try {
        return await rejectOnAbort(frame.promise, signal)
      } finally {
        stopListening()
        session.send('Page.stopScreencast').catch(ignore)
      }
    },
    async attachDebugger(client) {
      if (state.debugged) throw new Error('Another client holds the debugger of the page.')
      state.debugged = true
      const release = () => void (state.debugged = false)
      return attachDebugger(browser, targetId, client, release, events).catch((err: unknown) => {
        release()
        throw err
      })
    },
    async close() {
      if (!state.destroyed) await browser.session.send('Target.closeTarget', { targetId }).catch(ignore)
      markDestroyed()
    },
  }

  function markDestroyed(): void {
    if (state.destroyed) return
    state.destroyed = true
    events.emit('destroyed')
  }

  return {
    page,
    load: (url) => session.send('Page.navigate', { url }),
    markDestroyed,
    reportOpened(opened) {
      const kind = openedKinds.shift() ?? 'tab'
      if (events.has('window-opened')) events.emit('window-opened', opened, kind)
      else void opened.close()
    },
  }
}

async function attachDebugger(
  { session: browserSession, devtools }: Browser,
  targetId: string,
  client: DebuggerClient,
  release: () => void,
  events: Events<GuestPageEvents>,
): Promise<GuestDebugger> {
  const { sessionId: own } = await browserSession.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  })
  /** The debugger reaches its own page and what lies in it, and no other page of the browser. */
  const sessions = new Set([own])
  const stops = [
    events.on('destroyed', end),
    devtools.onEvent((sessionId, method, params) => {
      const child = params?.sessionId ?? ''
      if (method === 'Target.detachedFromTarget' && child === own) return end()
      if (!sessions.has(sessionId)) return
      if (method === 'Target.attachedToTarget') sessions.add(child)
      if (method === 'Target.detachedFromTarget') sessions.delete(child)
      client.onMessage(method, params, sessionId === own ? undefined : sessionId)
    }),
  ]

  function end(): void {
    if (!sessions.has(own)) return
    sessions.clear()
    for (const stop of stops) stop()
    release()
    browserSession.send('Target.detachFromTarget', { sessionId: own }).catch(ignore)
    client.onDetach()
  }

  return {
    send: (method, params, sessionId = own) =>
      sessions.has(sessionId)
        ? devtools.sessionOf(sessionId).send(method, params)
        : Promise.reject(new Error('Target page, context or browser has been closed')),
    detach: end,
  }
}
