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

/** A page that stayed open while its server was updated finds the rest of its modules gone, and is loaded anew. */
export function installStalePageReload(): void {
  if (isInstalled) return
  isInstalled = true
  addEventListener('vite:preloadError', (event) => {
    const sinceReloadMs = Date.now() - Number(sessionStorage.getItem(storageKey))
    if (!isServedPage() || !navigator.onLine || sinceReloadMs < loopWindowMs) return
    event.preventDefault()
    logFailure('loading the page anew', (reload ??= reloadOnceServed()))
  })
}

/** Without a server the person would be left with the browser's own error page. What they have not saved comes first. */
async function reloadOnceServed(): Promise<void> {
  const isServed = () =>
    fetch(location.origin + location.pathname, { cache: 'no-store' }).then(
      ({ ok }) => ok,
      () => false,
    )
  const wasServed = await isServed()
  for (let isThere = wasServed; !isThere || isPageNeeded(); isThere = await isServed()) await wait(askAgainMs)
  if (wasServed) sessionStorage.setItem(storageKey, String(Date.now()))
  location.reload()
}
