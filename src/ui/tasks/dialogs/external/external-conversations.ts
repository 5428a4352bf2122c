/*
 * Gathers the conversations of some folders from two sources: the sessions that agent programs run
 * now and those they have stored. Both are brought into one shape, with the running ones first,
 * and a stored one is left out when a running one has the same conversation key. The separate
 * count of running ones applies the same two filters but doesn't search for stored conversations.
 */
import { useQuery } from '@tanstack/react-query'
import { useCallback, useMemo } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useDiscoveredSessionsForFolders } from '#ui/foundation/helpers/discovered-sessions.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'
import { conversationKeyOf, workingDirectoryOf, type ExternalTarget } from './external-target.ts'

export interface ListedExternal {
  /** As panels of conversations group them. */
  kind: 'session' | 'resumable-session'
  /**
   * Tells rows apart: the session's id for a running one, the conversation key together with the
   * folder for a stored one.
   */
  key: string
  target: ExternalTarget
  /** Null for one that its program has not named. */
  title: string | null
  agentName: string
  /** Milliseconds; 0 when unknown. */
  lastActiveAt: number
}

export const runsElsewhere = (sessions: readonly SessionRecord[]) => sessions.filter(({ external }) => external)

/** The conversations that agent programs hold, or have stored, in some folders. */
export function useExternalConversations(folders: readonly string[], enabled = true) {
  const client = useBackendClient()
  const { data: running } = useAgentSessions(runsElsewhere)
  const { data: agents } = useQuery(agentsQuery(client))
  const { sessions: stored, errors, isSettled, isFetching } = useDiscoveredSessionsForFolders(folders, { enabled })
  const conversations = useMemo(() => {
    const places = new Set(folders)
    // Shows the bare adapter id while the agents are still loading, or when none of them has that
    // id.
    const nameOf = (adapterId: string) => agents?.find(({ id }) => id === adapterId)?.name ?? adapterId
    const live = (running ?? [])
      .filter(({ worktreePath }) => places.has(worktreePath))
      .map((session): ListedExternal => {
        const target = { kind: 'live', session } as const
        const { id, label, adapterName, adapterId } = session
        const agentName = adapterName || nameOf(adapterId)
        // An empty label counts as no title, so that the row falls back to the text for untitled
        // ones.
        const title = label || null
        return { kind: 'session', key: id, target, title, agentName, lastActiveAt: lastActivityAt(session) }
      })
    // A program that is at work has also stored the conversation.
    const held = new Set(live.map(({ target }) => conversationKeyOf(target)))
    const past = stored.flatMap((discovered): ListedExternal[] => {
      const target = { kind: 'discovered', discovered } as const
      const key = conversationKeyOf(target)
      // Without a key the program couldn't take the conversation up again, so there is no use in
      // listing it.
      if (key === undefined || held.has(key)) return []
      const { title = null, adapterId, lastActiveAt } = discovered
      const [agentName, place] = [nameOf(adapterId), workingDirectoryOf(target)]
      // The folder is part of the key because one conversation may be stored for two folders: the
      // same conversation in /a and /b gives two rows, and they must not share a key.
      return [{ kind: 'resumable-session', key: `${key}\0${place}`, target, title, agentName, lastActiveAt }]
    })
    return [...live, ...past]
  }, [agents, folders, running, stored])
  // Only the first error is passed on. A search that is not enabled counts as settled, or whoever
  // waits for it would wait without end.
  return { conversations, error: errors[0], isSettled: isSettled || !enabled, isFetching }
}

/** How many conversations agent programs hold now in some folders. */
export function useLiveExternalCount(folders: readonly string[]): number {
  // The selector stays the same function as long as the caller passes the same folders array. The
  // count is 0 until the sessions are known.
  const { data = 0 } = useAgentSessions(
    useCallback(
      (sessions: readonly SessionRecord[]) =>
        runsElsewhere(sessions).filter(({ worktreePath }) => folders.includes(worktreePath)).length,
      [folders],
    ),
  )
  return data
}
