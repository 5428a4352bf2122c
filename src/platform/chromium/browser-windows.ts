import { setTimeout as wait } from 'node:timers/promises'
import { localOrigin } from '../shell.ts'
import type { Browser } from './browser.ts'
import type { DevtoolsSession } from './devtools.ts'
import { blankPagePath } from './page-server.ts'

/** A window that the browser has opened on a blank page. */
export interface OpenedWindow {
  browser: DevtoolsSession
  session: DevtoolsSession
  targetId: string
}

export interface BrowserWindowsOptions {
  onClosed: (targetId: string) => void
  /** A page found a road to a window of its own, which is closed again. */
  onStray: (url: string, openerId: string | undefined) => void
}

interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string
}

const openTimeoutMs = 30_000
const lookEveryMs = 5
const blankPage = localOrigin + blankPagePath
let lastNumber = 0

export const nextBlankPage = () => `${blankPage}?${++lastNumber}`

/** The windows of a running browser. None stays that was not asked for here. */
export function watchBrowserWindows(browser: Browser, { onClosed, onStray }: BrowserWindowsOptions) {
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
      onStray(url, openerId)
    }
  }
  session.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => meet(targetInfo))
  session.on<{ targetInfo: TargetInfo }>('Target.targetInfoChanged', ({ targetInfo }) => meet(targetInfo))
  session.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
    if (ours.delete(targetId)) onClosed(targetId)
  })
  session.send('Target.setDiscoverTargets', { discover: true }).catch(() => {})

  return {
    /** Given a page that opens with the browser, only waits for its window. */
    async open(firstPage?: string): Promise<OpenedWindow> {
      const url = firstPage ?? nextBlankPage()
      const { promise: appeared, resolve } = Promise.withResolvers<string>()
      expected.set(url, resolve)
      if (!firstPage) browser.openWindow(url)
      const targetId = await Promise.race([
        appeared,
        browser.ended.then(() => null),
        wait(openTimeoutMs, null, { ref: false }),
      ])
      expected.delete(url)
      if (targetId === null) throw new Error('The browser did not open a window.')
      const page = await browser.attach(targetId)
      await waitUntilShown(page, url)
      return { browser: session, session: page, targetId }
    },
  }
}

/**
 * The browser names a page's address before the page is there, and changes the page's process in between. What is set up
 * too early belongs to the wrong one and is lost.
 */
async function waitUntilShown(page: DevtoolsSession, url: string): Promise<void> {
  for (;;) {
    const answer = await page.send<{ result: { value: string } }>('Runtime.evaluate', { expression: 'location.href' })
    if (answer.result.value === url) return
    await wait(lookEveryMs)
  }
}
