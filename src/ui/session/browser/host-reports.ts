import { useEffect } from 'react'
import type { BrowserHostReport } from '#common/browser/operations.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { browserTabStore } from './tabs.ts'

/** Changes within this time are reported together, because several tabs often change at once. */
const delayMs = 150

const listTabs = (): BrowserHostReport['tabs'] =>
  browserTabStore.read().tabs.map(({ tabId, sessionId }) => ({ tabId, sessionId }))

/** While active, tells the back end which browser tabs this window has, and when the person last used the window. */
export function useBrowserHostReports(isActive: boolean): void {
  const { app } = useBackendClient()
  useEffect(() => (isActive ? reportTabs((report) => app.reportBrowserHost(report)) : undefined), [app, isActive])
}

function reportTabs(send: (report: BrowserHostReport) => Promise<unknown>): () => void {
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
