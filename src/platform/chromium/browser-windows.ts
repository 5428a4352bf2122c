import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from './browser.ts'
import type { DevtoolsSession } from './devtools.ts'
import { nextDoor, type HoldText } from './page-server.ts'

/** A window that the browser has opened, and that waits at the door for its first page. */
export interface OpenedWindow {
  browser: DevtoolsSession
  session: DevtoolsSession
  targetId: string
  /** Answers the window's first request. Works once, and only for what is served over HTTP. */
  sendOn: (url: string) => void
  holdText: HoldText
}

export interface BrowserWindowsOptions {
  /** `isLast`: the browser has no other window of ours, not even one that is just opening. */
  onClosed: (targetId: string, isLast: boolean) => void
  /** A page found a road to a window of its own, which is closed again. */
  onStray: (url: string, openerId: string | undefined, targetId: string) => void
  sendOn: (doorAddress: string, url: string) => void
  holdText: HoldText
}

interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string
}

const openTimeoutMs = 30_000

/** The windows of a running browser. None stays that was not asked for here. */
export function watchBrowserWindows(browser: Browser, options: BrowserWindowsOptions) {
  const { onClosed, onStray, sendOn, holdText } = options
  const { session } = browser
  /** What waits for a window, by the address with which that opens. */
  const expected = new Map<string, (targetId: string) => void>()
  const ours = new Set<string>()

  const meet = ({ targetId, type, url, openerId }: TargetInfo) => {
    // A page without an address yet is met again when it has one.
    if (type !== 'page' || url === '' || ours.has(targetId)) return
    const claim = expected.get(url)
    if (claim) {
      ours.add(targetId)
      claim(targetId)
    } else if (!url.startsWith('devtools:')) {
      session.send('Target.closeTarget', { targetId }).catch(() => {})
      onStray(url, openerId, targetId)
    }
  }
  session.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => meet(targetInfo))
  session.on<{ targetInfo: TargetInfo }>('Target.targetInfoChanged', ({ targetInfo }) => meet(targetInfo))
  session.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
    if (ours.delete(targetId)) onClosed(targetId, ours.size + expected.size === 0)
  })
  session.send('Target.setDiscoverTargets', { discover: true }).catch(() => {})

  return {
    /** Given the door of a window that opens with the browser, only waits for that. */
    async open(firstDoor?: string): Promise<OpenedWindow> {
      const url = firstDoor ?? nextDoor()
      const { promise: appeared, resolve } = Promise.withResolvers<string>()
      expected.set(url, resolve)
      if (!firstDoor) browser.openWindow(url)
      const targetId = await Promise.race([
        appeared,
        browser.ended.then(() => null),
        wait(openTimeoutMs, null, { ref: false }),
      ])
      expected.delete(url)
      if (targetId === null) throw new Error('The browser did not open a window.')
      const page = await browser.attach(targetId)
      return { browser: session, session: page, targetId, sendOn: (first) => sendOn(url, first), holdText }
    },
  }
}
