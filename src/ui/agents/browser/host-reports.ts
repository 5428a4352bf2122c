import type { BrowserHostReport } from '#common/browser/operations.ts'
import { browserTabStore } from './tabs.ts'

/** Several tabs often change together. */
const delayMs = 150

const listTabs = (): BrowserHostReport['tabs'] =>
  browserTabStore.read().tabs.map(({ tabId, sessionId }) => ({ tabId, sessionId }))

/** Tells the back end which tabs this window has, and when the person was last here. Answers how to stop. */
export function reportBrowserTabs(send: (report: BrowserHostReport) => Promise<unknown>): () => void {
  // A window that only opened in the background can show pages as well, if no other can.
  let focusedAt = document.hasFocus() ? Date.now() : 0
  let lastTabs = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  const ignore = () => {}
  function report(): void {
    const tabs = listTabs()
    lastTabs = JSON.stringify(tabs)
    send({ focusedAt, tabs }).catch(ignore)
  }
  const leave = () => void send({ focusedAt: null, tabs: [] }).catch(ignore)

  const listeners = new AbortController()
  const { signal } = listeners
  addEventListener(
    'focus',
    () => {
      focusedAt = Date.now()
      report()
    },
    { signal },
  )
  addEventListener('pagehide', leave, { signal })
  const stopFollowing = browserTabStore.subscribe(() => {
    if (JSON.stringify(listTabs()) === lastTabs) return
    clearTimeout(timer)
    timer = setTimeout(report, delayMs)
  })
  report()
  return () => {
    listeners.abort()
    stopFollowing()
    clearTimeout(timer)
    leave()
  }
}
