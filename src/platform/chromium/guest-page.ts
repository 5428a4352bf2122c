/*
 * Follows one page of the browser and lets the program steer it. `holdGuestPage` attaches a
 * session, folds its events into the state `shown` by way of `change`, and tells its own listeners
 * through `events`. Commands go out over the same session, while a debugger gets a second one from
 * `attachDebugger`; its end, or that of the page, frees the place for another client. The count of
 * open views decides whether a dialog of the page waits for the person.
 */
import { isDeepStrictEqual } from 'node:util'
import { rejectOnAbort, waitWithTimeout } from '#common/async/cancellation.ts'
import { hideLogin, type PageDialog, type PageState } from '#common/browser/pages.ts'
import { Events } from '../events.ts'
import type { DebuggerClient, GuestDebugger, GuestPage, GuestPageEvents } from '../guest-browser.ts'
import type { Browser } from './browser.ts'
import { createGuestSize, openGuestView } from './guest-view.ts'

/** A page as the guest browser holds it. */
export interface HeldGuestPage {
  page: GuestPage
  /** Settles when the server has answered, or could not be reached. */
  load(url: string): Promise<unknown>
  markDestroyed(withBrowser?: boolean): void
  /** The browser has heard something new of the page, such as its title. */
  look(): void
  reportOpened(opened: GuestPage): void
}

interface DialogOpening {
  type: PageDialog['type']
  message: string
  defaultPrompt?: string
}

interface History {
  currentIndex: number
  entries: { id: number; url: string; title: string }[]
}

const responseMs = 1_000
const ignore = () => {}

/** Follows a target through a session of its own, which answers also while a debugger's is stuck or gone. */
export async function holdGuestPage(browser: Browser, targetId: string, userAgent: string): Promise<HeldGuestPage> {
  const session = await browser.attach(targetId)
  const events = new Events<GuestPageEvents>()
  const state = { destroyed: false, debugged: false }
  const size = createGuestSize(browser, targetId, session)
  let shown: PageState = {
    url: 'about:blank',
    title: '',
    loading: false,
    documents: 0,
    canGoBack: false,
    canGoForward: false,
    crashed: false,
    dialog: null,
    choice: null,
  }
  let views = 0

  function change(fields: Partial<PageState>): void {
    // The state is replaced and not altered, so whoever holds an earlier `state()` keeps it as it
    // was. Equal fields emit nothing, which lets `readHistory` run after many events without
    // needless `changed`.
    const next = { ...shown, ...fields }
    if (isDeepStrictEqual(next, shown)) return
    shown = next
    events.emit('changed')
  }

  /** Knows the page also where it was here before us. */
  async function readHistory(): Promise<void> {
    const { currentIndex, entries } = await session.send<History>('Page.getNavigationHistory')
    // With three entries and index 2, the page can go back but not forward, since 2 is not below
    // 2. Without an entry both texts are empty.
    const { url = '', title = '' } = entries[currentIndex] ?? {}
    // Before its first document a page has no address.
    change({
      url: hideLogin(url) || 'about:blank',
      title,
      canGoBack: currentIndex > 0,
      canGoForward: currentIndex < entries.length - 1,
    })
  }
  const followHistory = () => void readHistory().catch(ignore)
  /** The page announces each window just before its target appears. */
  const openedKinds: ('popup' | 'tab')[] = []

  session.on<{ frameId: string }>('Page.frameStartedLoading', ({ frameId }) => {
    // The main frame of a page bears the id of its target; frames inside the page do not count as
    // loading.
    if (frameId === targetId) change({ loading: true })
  })
  session.on<{ frameId: string }>('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== targetId) return
    change({ loading: false })
    followHistory()
    events.emit('stopped-loading')
  })
  session.on('Page.domContentEventFired', () => {
    change({ loading: false })
    followHistory()
    events.emit('dom-ready')
  })
  session.on<{ frame: { id: string; url: string; unreachableUrl?: string } }>('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== targetId) return
    // When a load fails, `frame.url` is the address of the browser's error page, and
    // `unreachableUrl` the one that was wanted.
    const url = hideLogin(frame.unreachableUrl ?? frame.url)
    // The open choice belonged to the document before. Moves within a document do not come here,
    // so they leave `documents` as it is.
    change({ crashed: false, choice: null, documents: shown.documents + 1, url })
    events.emit('navigated')
    followHistory()
  })
  session.on<{ frameId: string }>('Page.navigatedWithinDocument', ({ frameId }) => {
    if (frameId === targetId) followHistory()
  })
  session.on('Inspector.targetCrashed', () => {
    change({ crashed: true, loading: false, dialog: null, choice: null })
    events.emit('crashed')
  })
  session.on<{ windowFeatures: string[] }>('Page.windowOpen', ({ windowFeatures }) =>
    openedKinds.push(windowFeatures.includes('toolbar') ? 'tab' : 'popup'),
  )
  session.on<DialogOpening>('Page.javascriptDialogOpening', ({ type, message, defaultPrompt: defaultText = '' }) => {
    // With a view open, the dialog waits for the person. With only a debugger attached it is left
    // alone, for its client to answer.
    if (views > 0) change({ dialog: { type, message, defaultText } })
    // Nobody sees it, and the page would stand still behind it.
    else if (!state.debugged) answerDialog(false)
  })
  session.on('Page.javascriptDialogClosed', () => change({ dialog: null }))
  // Whoever has clicked for it would wait for a file that never comes.
  session.on<{ suggestedFilename: string }>('Page.downloadWillBegin', ({ suggestedFilename: message }) => {
    if (views > 0) change({ dialog: { type: 'download', message, defaultText: '' } })
  })
  // Notices are made here, so the browser has no dialog to be answered for them; clearing the
  // state is enough.
  const isNotice = () => shown.dialog?.type === 'download' || shown.dialog?.type === 'login'
  function answerDialog(accept: boolean, promptText?: string): void {
    if (isNotice()) change({ dialog: null })
    else session.send('Page.handleJavaScriptDialog', { accept, promptText }).catch(ignore)
  }
  // Sent once all listeners are in place, so that no event is missed.
  session.send('Page.enable').catch(ignore)
  await readHistory()

  const page: GuestPage = {
    contentId: targetId,
    userAgent,
    isDestroyed: () => state.destroyed,
    isCrashed: () => shown.crashed,
    isLoading: () => shown.loading,
    state: () => shown,
    on: (name, listener) => events.on(name, listener),
    async reload() {
      change({ loading: true })
      await session.send('Page.reload')
    },
    async go(move) {
      if ('url' in move) {
        // A notice is out of date once the page goes elsewhere. A dialog of the page's script
        // stays, as it still needs its answer.
        if (isNotice()) change({ dialog: null })
        const { errorText } = await session.send<{ errorText?: string }>('Page.navigate', { url: move.url })
        // The browser shows nothing of it.
        if (errorText === 'net::ERR_INVALID_AUTH_CREDENTIALS') {
          change({ dialog: { type: 'login', message: '', defaultText: '' } })
        }
        // The person has gone elsewhere meanwhile.
        if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(errorText)
        return
      }
      if (move.action === 'reload') return page.reload()
      if (move.action === 'stop') return page.stop()
      const { currentIndex, entries } = await session.send<History>('Page.getNavigationHistory')
      // At either end of the history this is undefined, as with index -1 for going back from the
      // first entry, and nothing happens.
      const entry = entries[currentIndex + (move.action === 'back' ? -1 : 1)]
      if (entry) await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    emulate: size.emulate,
    isViewed: () => views > 0,
    async openView(wanted, viewer) {
      const view = await openGuestView(browser, targetId, {
        ...viewer,
        size,
        wanted,
        onChoice: (choice) => change({ choice }),
      })
      // Counted only once the view is open, so a failed opening leaves the number right. Each view
      // must be closed just once, as every `close` takes one off.
      views++
      return {
        ...view,
        answer(answer) {
          if ('accept' in answer) answerDialog(answer.accept, answer.text)
          else view.choose(answer.choice)
        },
        close() {
          views--
          if (shown.dialog) answerDialog(false)
          view.close()
        },
      }
    },
    stop: () => session.send('Page.stopLoading'),
    async interruptScript() {
      // Sent to a page that is idle, it would end the next script that the page runs.
      const answered = await waitWithTimeout(session.send('Runtime.evaluate', { expression: '0' }), responseMs)
      // Any answer is an object and thus truthy, although the expression gives 0. Only silence for
      // the whole wait leads here.
      if (!answered) await waitWithTimeout(session.send('Runtime.terminateExecution'), responseMs)
    },
    async capture(signal) {
      const frame = Promise.withResolvers<string>()
      // The first frame of a screencast serves as the picture; later ones change nothing.
      const stopListening = session.on<{ data: string }>('Page.screencastFrame', ({ data }) => frame.resolve(data))
      const started = session.send('Page.startScreencast', { format: 'png' })
      // If the screencast cannot start, no frame would come, so the failure is handed to whoever
      // waits for one.
      started.catch(frame.reject)
      try {
        return await rejectOnAbort(frame.promise, signal)
      } finally {
        stopListening()
        // Stops only after the start was answered, also when the signal has aborted the wait. A
        // start that failed needs no stop.
        started.then(() => session.send('Page.stopScreencast')).catch(ignore)
      }
    },
    async attachDebugger(client) {
      if (state.debugged) throw new Error('Another client holds the debugger of the page.')
      // Set before anything is awaited, so that of two clients asking at once the second is
      // refused.
      state.debugged = true
      const release = () => void (state.debugged = false)
      return attachDebugger(browser, targetId, client, release, events).catch((err: unknown) => {
        release()
        throw err
      })
    },
    async close() {
      if (!state.destroyed) await browser.session.send('Target.closeTarget', { targetId }).catch(ignore)
      // May follow an earlier call; `destroyed` is emitted only the first time.
      markDestroyed()
    },
  }

  function markDestroyed(withBrowser = false): void {
    if (state.destroyed) return
    state.destroyed = true
    events.emit('destroyed', withBrowser)
  }

  return {
    page,
    load: (url) => session.send('Page.navigate', { url }),
    markDestroyed,
    look: followHistory,
    reportOpened(opened) {
      // Takes the announcements in the order in which they came. A window without one counts as a
      // tab.
      const kind = openedKinds.shift() ?? 'tab'
      // With no listener nobody would take the new page over, so it is closed.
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
      // For these two events `params.sessionId` names the session that comes or goes, and
      // `sessionId` the one that reports it.
      const child = params?.sessionId ?? ''
      // Must stand before the check below: the end of `own` is reported by the browser's session,
      // which is not in the set.
      if (method === 'Target.detachedFromTarget' && child === own) return end()
      if (!sessions.has(sessionId)) return
      // If `own` is A and a frame of another process attaches as B, messages of B pass from now on
      // and carry the id B, while those of A carry none.
      if (method === 'Target.attachedToTarget') sessions.add(child)
      if (method === 'Target.detachedFromTarget') sessions.delete(child)
      client.onMessage(method, params, sessionId === own ? undefined : sessionId)
    }),
  ]

  function end(): void {
    // `own` in the set means that the debugger is still attached. The set is emptied first, so
    // `end` does its work once, even if `onDetach` calls `detach`.
    if (!sessions.has(own)) return
    sessions.clear()
    for (const stop of stops) stop()
    release()
    // Fails when the session has gone by itself, which is then no matter.
    browserSession.send('Target.detachFromTarget', { sessionId: own }).catch(ignore)
    client.onDetach()
  }

  return {
    // Commands to a session outside the set are refused here and never reach the browser.
    send: (method, params, sessionId = own) =>
      sessions.has(sessionId)
        ? devtools.sessionOf(sessionId).send(method, params)
        : Promise.reject(new Error('Target page, context or browser has been closed')),
    detach: end,
  }
}
