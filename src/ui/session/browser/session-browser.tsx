/*
 * Connects a session to its browser pane: the hook reads and toggles the open state in
 * `browserTabStore`, and the component loads the pane on demand and closes it through the same
 * store.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useAgentBrowserHost } from './browser-host.ts'
import { browserTabStore, setBrowserPaneOpen } from './tabs.ts'

const BrowserPane = late(() => import('./pane/browser-pane.tsx'), 'BrowserPane')

/** Whether a session's browser pane is open; undefined in a window that has no browser. */
export function useSessionBrowser(sessionId: string): { isShown: boolean; toggle: () => void } | undefined {
  const isShown = usePageValue(browserTabStore).paneOpen.has(sessionId)
  // The store is read before this return, so both hooks run on every render, as React requires.
  if (!useAgentBrowserHost()) return undefined
  return { isShown, toggle: () => setBrowserPaneOpen(sessionId, !isShown) }
}

export const SessionBrowser = ({ session }: { session: SessionRecord }) => (
  <BrowserPane session={session} onHide={() => setBrowserPaneOpen(session.id, false)} />
)
