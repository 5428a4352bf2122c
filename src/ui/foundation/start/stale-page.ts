import { wait } from '#common/async/wait.ts'
import { isServedPage } from '../client/session-token.ts'
import { logFailure } from '../diagnostics/page-log.ts'
import { isPageNeeded } from '../unsaved-work.ts'

const storageKey = 'orvane.reloadedStalePage'
/** A page that finds modules missing again so soon, though its server was there both times, is broken, not stale. */
const loopWindowMs = 60_000

const askAgainMs = 2_000

let isInstalled = false
let reload: Promise<void> | undefined

interface StalePageOptions {
  /** What the person has not saved keeps the page, whose missing parts stay away for as long. */
  onHeld: () => void
}

/** A page that stayed open while its server was updated finds the rest of its modules gone, and is loaded anew. */
export function installStalePageReload({ onHeld }: StalePageOptions): void {
  if (isInstalled) return
  isInstalled = true
  addEventListener('vite:preloadError', (event) => {
    const sinceReloadMs = Date.now() - Number(sessionStorage.getItem(storageKey))
    if (!isServedPage() || sinceReloadMs < loopWindowMs) return
    event.preventDefault()
    logFailure('loading the page anew', (reload ??= reloadOnceServed(onHeld)))
  })
}

/** Without a server the person would be left with the browser's own error page. What they have not saved comes first. */
async function reloadOnceServed(onHeld: () => void): Promise<void> {
  const isServed = () =>
    fetch(location.origin + location.pathname, { cache: 'no-store' }).then(
      ({ ok }) => ok,
      () => false,
    )
  const wasServed = await isServed()
  let isHeldReported = false
  for (let isThere = wasServed; !isThere || isPageNeeded(); isThere = await isServed()) {
    await wait(askAgainMs)
    // Most of what holds a page, such as a prompt on its way, is over by now.
    if (isHeldReported || !isThere || !isPageNeeded()) continue
    isHeldReported = true
    onHeld()
  }
  if (wasServed) sessionStorage.setItem(storageKey, String(Date.now()))
  location.reload()
}
