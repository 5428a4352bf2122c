import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { HostAgentBrowser } from '#contract/desktop-channels/agent-browser.ts'
import type { BackendEventPayloads } from '#contract/events.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useCallerEvents } from '#ui/foundation/events/use-caller-events.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useAgentBrowserHost } from './browser-host.ts'
import { useBrowserHostReports } from './host-reports.ts'
import { followPages } from './live-pages.ts'
import { closeSessionBrowserTabs } from './tabs.ts'

/** The error that an agent gets from a window that has no embedded browser. */
const noEmbeddedBrowser = {
  ok: false,
  error: { code: 'failed', message: 'The embedded browser is not available in this window.' },
} as const

/**
 * Answers the browser requests of agents. Each one gets an answer, if only an error, so that no agent waits in vain.
 */
function useBrowserRequestAnswers(host: HostAgentBrowser | undefined): void {
  const { app } = useBackendClient()
  // The back end sends requests to a page that reports its tabs, so the reports wait until this page listens.
  const [isListening, setListening] = useState(false)
  useBrowserHostReports(isListening && host !== undefined)
  useCallerEvents<BackendEventPayloads['browser-request']>(
    (events, listener) => {
      setListening(true)
      return events.onBrowserRequest(listener)
    },
    async ({ requestId, ...call }) => {
      const answer = host
        ? await import('./tool-requests.ts').then((tools) => tools.handleBrowserToolRequest(call, host))
        : noEmbeddedBrowser
      // If the answer is lost, the back end's wait runs out.
      app.answerBrowserRequest(requestId, answer).catch(() => {})
    },
  )
}

/** Closes a session's browser tabs when the session is gone. */
function useClosingWithSessions(): void {
  const { data: sessions } = useQuery(agentSessionsQuery(useBackendClient()))
  const before = useRef<ReadonlySet<string>>(new Set())
  useEffect(() => {
    if (!sessions) return
    const ids = new Set(sessions.map(({ id }) => id))
    for (const id of before.current.difference(ids)) closeSessionBrowserTabs(id)
    before.current = ids
  }, [sessions])
}

function LiveTabs({ host }: { host: HostAgentBrowser }) {
  useClosingWithSessions()
  useEffect(() => followPages(host), [host])
  return null
}

function AgentBrowser() {
  const host = useAgentBrowserHost()
  useBrowserRequestAnswers(host)
  return host && <LiveTabs host={host} />
}

export default { windows: ['main'], gates: 'inside', Component: AgentBrowser } satisfies HostSlot
