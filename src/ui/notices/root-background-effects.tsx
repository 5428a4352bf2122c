/*
 * Feeds session and terminal lists into notice trackers that outlive single renders, and draws
 * nothing itself. The current client, router and preferences go into one shared context, which the
 * trackers read through a function when they need it. Lists are passed on in effects, and only
 * once the preferences are no longer pending, so a new list from a query drives a new pass.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useApprovalAnnouncements } from '#ui/session/transcript/requests/approvals/use-approval-announcements.ts'
import { useNotificationPreferences } from '#ui/shell/notifications/notification-preferences.ts'
import { createLimitNotices } from './limit-notices.ts'
import type { NoticeContext } from './notice-context.ts'
import { createProgramNotices } from './program-notices.ts'
import { createSessionNotices } from './session-notices.ts'

function createNotices() {
  // Unset until the first call of use, so nothing may read the context before that.
  let context: NoticeContext
  const readContext = () => context
  return {
    use: (next: NoticeContext) => void (context = next),
    sessions: createSessionNotices(readContext),
    limits: createLimitNotices(readContext),
    programs: createProgramNotices(readContext),
  }
}

/** Notifies the person of what agents and programs want and do, wherever in the window they are. */
export function RootBackgroundEffects() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const preferences = useNotificationPreferences()
  useApprovalAnnouncements()
  const isReady = !preferences.pending
  const [notices] = useState(createNotices)
  // Must stay above the effects that feed the lists: React runs a component's effects in order, so
  // the trackers have the new context before a list from the same commit reaches them.
  useEffect(
    () => notices.use({ client, queryClient, router, preferences }),
    [notices, client, queryClient, router, preferences],
  )

  const { data: sessions } = useAgentSessions()
  useEffect(() => {
    if (!isReady || !sessions) return
    notices.sessions(sessions)
    notices.limits(sessions)
  }, [notices, sessions, isReady])

  const { data: terminals } = useQuery(terminalsQuery(client))
  useEffect(() => {
    if (isReady && terminals) notices.programs.follow(terminals)
  }, [notices, terminals, isReady])
  useEffect(() => client.events.onReconnect?.(() => notices.programs.noteReconnect()), [client, notices])
  useEffect(() => () => notices.programs.stop(), [notices])
  return null
}
