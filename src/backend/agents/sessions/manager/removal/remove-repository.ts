/*
 * Removes the sessions of a repository, and closes agent terminals that no session lays claim to.
 * Sessions are first marked as deleted and ended, then their rows go in one transaction, and last
 * their entries in memory and their attachments. A failed end stops this before any row is
 * touched. Closing the untracked terminals is a separate task that also serves worktrees and only
 * logs its failures.
 */
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import { suppressHooks } from '../registry/outside-conversations.ts'
import { endForRemoval } from './end-for-removal.ts'
import type { RemovalRoom } from './removal-room.ts'
import { deleteStoredSession, forgetSession, prepareDeletion, removeAttachments } from './stored-session.ts'

/**
 * Removes every session of a repository that is removed. When one can't be ended, all of them stay as they are stored.
 */
export async function removeRepositorySessions(room: RemovalRoom, repoId: string): Promise<void> {
  if (!repoId) return
  const { attachmentRootOf, db, live, operations, roster } = room
  const stored = db.getSessionsForRepo(repoId)
  const running = live.values().filter((session) => session.repoId === repoId)
  // Keyed by id, so a session that is both running and stored is handled once. The stored one
  // comes later and its task decides the attachment root. The roots are worked out now because the
  // rows they come from are about to go.
  const roots = new Map([...running, ...stored].map(({ id, taskId }) => [id, attachmentRootOf(taskId ?? null)]))
  const ids = [...roots.keys()]
  // Only marks set by this call may be taken back on failure, so ids that another deletion has
  // marked are left out.
  const marked = ids.filter((id) => !operations.isDeleted(id))
  for (const id of marked) operations.markDeleted(id)
  const terminals = [...live.terminal.values()].filter((session) => session.repoId === repoId)
  const endSuppression = suppressHooks(room, terminals)
  try {
    await endAll(ids.map((id) => endForRemoval(room, id, 'delete')))
    await prepareDeletion(room, ids)
    // Each folder is returned with its id and removed only after the transaction, as files can't
    // be rolled back.
    const folders = db.transaction(() => ids.map((id) => [id, deleteStoredSession(room, id, roots.get(id))] as const))
    for (const id of ids) {
      live.acp.delete(id)
      live.terminal.delete(id)
      forgetSession(room, id)
    }
    await Promise.all(folders.map(([id, folder]) => removeAttachments(room, id, folder)))
  } catch (err) {
    for (const id of marked) operations.unmarkDeleted(id)
    endSuppression()
    throw err
  } finally {
    if (ids.length > 0) roster.requestSessionsChanged()
  }
}

/** Waits for all ends, and then fails with the first failure: nothing may still end while marks are taken back. */
export async function endAll(ends: Promise<unknown>[]): Promise<void> {
  // Promise.all alone would reject at the first failure while other ends are still running. As all
  // have settled by the second line, the failure that is thrown is the first by place in the list,
  // not by time.
  await Promise.allSettled(ends)
  await Promise.all(ends)
}

/** Closes the terminals of agents that no session knows any more, in a worktree or a repository that is removed. */
export async function closeUntrackedAgentTerminals(
  { agentTerminals, db, live, logger }: RemovalRoom,
  home: { worktreePath: string } | { repoId: string },
): Promise<void> {
  // Terminals of live sessions are spared, and so are those of stored sessions whose stop was
  // never confirmed: a row still knows of them.
  const tracked = new Set([
    ...[...live.terminal.values()].flatMap(({ terminalId, ownedTerminalIds }) => [terminalId, ...ownedTerminalIds]),
    ...db.getSessionsWithTerminalError().flatMap((row) => (hasUnconfirmedStop(row) ? [row.terminalId] : [])),
  ])
  const isHere = (terminal: { worktreePath: string; repoId: string }) =>
    'repoId' in home ? terminal.repoId === home.repoId : terminal.worktreePath === home.worktreePath
  // Terminals without an agent session id are left alone, even if they lie in the removed place.
  const untracked = agentTerminals
    .listTerminals()
    .filter((terminal) => terminal.agentSessionId && isHere(terminal) && !tracked.has(terminal.id))
  await Promise.all(
    untracked.map(async ({ id: terminalId, agentSessionId }) => {
      // Each closing catches its own failure, so one terminal that resists keeps neither the
      // others nor the caller from going on.
      const fields = { ...home, terminalId, agentSessionId }
      try {
        const { status } = await agentTerminals.closeTerminalAndWait(terminalId, { force: true })
        if (status !== 'exited') {
          logger.warn('untracked agent terminal of a removed home did not confirm its exit', fields)
        }
      } catch (err) {
        logger.warn('closing an untracked agent terminal of a removed home failed', { ...fields, err })
      }
    }),
  )
}
