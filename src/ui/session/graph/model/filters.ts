/*
 * Decides whether a session passes the chosen filters, and collects the agents and repositories to
 * choose from. A session has to pass each condition: the two sets of ids, the live or ended
 * switch, and the text search.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { isDormant } from '#ui/session/view/status/session-facts.ts'

export interface AgentGraphFilters {
  /**
   * With this and `endedOnly` both set, no session passes.
   */
  liveOnly: boolean
  endedOnly: boolean
  /** The chosen agents and repositories. An empty set stands for all. */
  adapterIds: ReadonlySet<string>
  repoIds: ReadonlySet<string>
  query: string
  /** Finished tool calls are grouped into clusters. */
  groupTools: boolean
}

export type FilteredSession = Pick<SessionRecord, 'adapterId' | 'adapterName' | 'label' | 'repoId' | 'state'>

/**
 * An errored session counts as ended even when it isn't dormant.
 */
export const isLiveSession = (session: FilteredSession): boolean => !isDormant(session) && session.state !== 'errored'

export function sessionMatchesFilters(
  session: FilteredSession,
  repository: { name: string } | undefined,
  { repoIds, adapterIds, liveOnly, endedOnly, query }: AgentGraphFilters,
): boolean {
  if (repoIds.size > 0 && !repoIds.has(session.repoId)) return false
  if (adapterIds.size > 0 && !adapterIds.has(session.adapterId)) return false
  const isLive = isLiveSession(session)
  if ((liveOnly && !isLive) || (endedOnly && isLive)) return false
  // A blank query becomes an empty string, which any text includes, so it lets the session pass.
  const wanted = query.trim().toLowerCase()
  return [session.label, session.adapterName, repository?.name ?? ''].some((text) =>
    text.toLowerCase().includes(wanted),
  )
}

/** The agents and repositories that can be filtered by. */
export function collectGraphFacets(sessions: readonly FilteredSession[]) {
  // Where sessions share an adapter id, the last one's name is kept.
  const adapters = new Map(sessions.map(({ adapterId, adapterName }) => [adapterId, adapterName]))
  return {
    adapters: [...adapters].map(([id, name]) => ({ id, name })),
    repoIds: [...new Set(sessions.map(({ repoId }) => repoId).filter(Boolean))],
  }
}
