/*
 * Decides whether a resolved link to an agent's session can be imported now, and hands the session
 * to the importer if so. The checks run in order, and the first that fails names the result.
 */
import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { DeepLinkResolution } from '#common/links/deep-link.ts'
import type { SessionRecord } from '#common/session/record.ts'

export type AgentSessionCreation = 'none' | 'tasks-unavailable' | 'queued' | 'started'

/** Makes a task of a conversation that began outside of Orvane, one at a time. */
export interface SessionImporter {
  busy: boolean
  later(options: { front: boolean }): void
  fromLive(session: SessionRecord): void
  fromDiscovered(session: DiscoveredConversation): void
}

export function startAgentSessionImport(
  resolved: DeepLinkResolution,
  { offHost, tasksLoaded, dequeued }: { offHost: boolean; tasksLoaded: boolean; dequeued: boolean },
  importer: SessionImporter,
): AgentSessionCreation {
  if (resolved.target !== 'session-agent' || offHost) return 'none'
  const found = resolved.session
  if (found.status !== 'tracked' && found.status !== 'discovered') return 'none'
  // Comes before the busy check, so nothing is queued while the tasks are not loaded.
  if (!tasksLoaded) return 'tasks-unavailable'
  if (importer.busy) {
    importer.later({ front: dequeued })
    return 'queued'
  }
  if (found.status === 'tracked') importer.fromLive(found.session)
  else importer.fromDiscovered(found.session)
  // Says only that the importer was called: its methods return nothing, so a later failure does
  // not show here.
  return 'started'
}
