/*
 * Turns the result of an agent's publishing call into changes of the stored task links. A
 * published page becomes an artifact link of the session's task, and its title is refreshed
 * wherever the address is held; a deleted page loses its links in all tasks. Both paths collect
 * the ids of the tasks they touched, which are then announced together in one call.
 */
import type { ArtifactResult } from '#common/agents/artifact-result.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { normalizeUrl } from '#backend/storage/tables/task-links.ts'

/**
 * What happened to a page, with the address as the agent gave it and not in its normalized form.
 */
export interface ArtifactChange {
  kind: 'published' | 'deleted'
  url: string
}

type LinkStore = Pick<
  AppDatabase,
  | 'attachTaskLink'
  | 'detachTaskLink'
  | 'listTaskLinks'
  | 'listUrlAndArtifactTaskLinks'
  | 'refreshLinkSnapshot'
  | 'transaction'
>

export interface ArtifactObserverOptions {
  db: LinkStore
  logger: ScopedLogger
  /** Has pages read the links of these tasks again. */
  announceLinksChanged: (taskIds: ReadonlySet<string>) => void
}

/**
 * Without a `taskId` no link is added, but existing links are still refreshed or removed. The
 * answer is null for results that are neither a publication nor a deletion.
 */
export type ObserveArtifactResult = (
  session: { id: string; taskId?: string },
  result: ArtifactResult,
) => ArtifactChange | null

/** Keeps the pages that agents publish among the links of their tasks. Never fails the session that it watches. */
export function createArtifactObserver(options: ArtifactObserverOptions): ObserveArtifactResult {
  const { db, logger, announceLinksChanged } = options

  /** Makes the page an artifact among the links of the task. True when the link is new or has changed. */
  function holdAsArtifact(taskId: string, sessionId: string, url: string, title: string): boolean {
    const held = db.listTaskLinks(taskId).filter(({ link }) => link.url === url)
    // A link that is already an artifact stays as it is. A new title reaches it through the
    // refresh in notePublished.
    if (held.some(({ link }) => link.kind === 'artifact')) return false
    const attach = () =>
      db.attachTaskLink(
        taskId,
        { kind: 'artifact', url, provider: null, identifier: null, snapshot: { title } },
        { addedBy: 'agent', sessionId },
      )
    const plain = held.filter(({ link }) => link.kind === 'url')
    if (plain.length === 0) return attach()
    for (const { id } of plain) {
      // Both steps succeed or fail together, so a failed attach does not cost the task the link it
      // had.
      db.transaction(() => {
        db.detachTaskLink(taskId, id)
        attach()
      })
    }
    return true
  }

  function notePublished(session: { id: string; taskId?: string }, url: string, title: string): Set<string> {
    const { id, taskId } = session
    const isNew = taskId !== undefined && holdAsArtifact(taskId, id, url, title)
    // Read after holdAsArtifact, so that a link it has just made is among the holders.
    const holders = db.listUrlAndArtifactTaskLinks().filter(({ link }) => link.url === url)
    // A new artifact link counts as a change for every holder, even if the refresh below alters
    // nothing. With tasks a and b holding the address, publishing in a puts both in the set.
    const changed = new Set(isNew ? holders.map((holder) => holder.taskId) : [])
    // Tasks can share one link, so keying by link id refreshes each link once.
    const links = new Map(holders.map(({ link }) => [link.id, link]))
    for (const { kind, provider } of links.values()) {
      for (const refreshed of db.refreshLinkSnapshot(kind, url, provider, { title })) changed.add(refreshed)
    }
    return changed
  }

  function noteDeleted(url: string): Set<string> {
    const holders = db.listUrlAndArtifactTaskLinks().filter(({ link }) => link.url === url)
    // A task counts as changed only if its link was really detached.
    return new Set(holders.flatMap(({ taskId, id }) => (db.detachTaskLink(taskId, id) ? [taskId] : [])))
  }

  return (session, result) => {
    if (result.kind === 'other') return null
    const { kind, url } = result
    // As links are stored.
    const address = normalizeUrl(url)
    try {
      const changed = kind === 'published' ? notePublished(session, address, result.title) : noteDeleted(address)
      // Publishing again with nothing altered leaves the set empty, and nothing is announced.
      if (changed.size > 0) announceLinksChanged(changed)
    } catch (err) {
      const { id: sessionId, taskId } = session
      logger.error('failed to observe Artifact tool result', { sessionId, taskId, err })
    }
    // Reached after a logged failure too: the caller learns what the agent did, not whether it was
    // stored.
    return { kind, url }
  }
}
