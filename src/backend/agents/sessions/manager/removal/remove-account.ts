/*
 * Decides which sessions of an account outlive it, and carries out the removal. The first step
 * only sorts the sessions into a keep and a purge list and changes nothing. The second takes those
 * lists as given, ends the sessions in both, and then detaches the kept rows, runs the caller's
 * commit and deletes the purged rows in one transaction. What is held in memory and the attachment
 * folders go only after that transaction, because they can't be brought back by it.
 */
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { locateTranscript } from '#backend/agents/adapters/locate-transcript.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { AccountRemovalImpact } from '#common/session/session-requests.ts'
import { suppressHooks } from '../registry/outside-conversations.ts'
import { endForRemoval } from './end-for-removal.ts'
import type { RemovalRoom } from './removal-room.ts'
import { endAll } from './remove-repository.ts'
import { deleteStoredSession, forgetSession, prepareDeletion, removeAttachments } from './stored-session.ts'

/**
 * What becomes of an account's sessions when it is removed. A session outlives the account when the agent's own login
 * can go on with its conversation, or when it has none.
 */
export async function accountRemovalImpact(room: RemovalRoom, accountId: string): Promise<AccountRemovalImpact> {
  const { db, live } = room
  const rows = db.getAllSessionMetadata().filter((row) => row.accountId === accountId)
  // Made once for the whole loop, so that all rows share its cache of conversation lists.
  const isKept = createKeepTest(room, accountId)
  const impact: AccountRemovalImpact = { keep: [], purge: [] }
  for (const row of rows) {
    const { id, taskId, archived, lastActiveAt } = row
    const list = (await isKept(row)) ? impact.keep : impact.purge
    list.push({ id, taskId, archived, lastActiveAt, live: live.has(id) })
  }
  // A live session without a stored row offers nothing the keep test could judge, so it is purged.
  // It has no stored time of last activity either and gets the present one.
  const stored = new Set(rows.map(({ id }) => id))
  const lastActiveAt = new Date().toISOString()
  for (const { id, taskId = null } of liveOf(room, accountId).filter((session) => !stored.has(session.id))) {
    impact.purge.push({ id, taskId, archived: false, lastActiveAt, live: true })
  }
  return impact
}

const liveOf = ({ live }: RemovalRoom, accountId: string) =>
  live.values().filter((session) => session.accountId === accountId)

export const hasRunningSessions = (room: RemovalRoom, accountId: string) => liveOf(room, accountId).length > 0

/**
 * Makes a test for sessions that outlive the account. The account's list of conversations is read once for each agent.
 */
function createKeepTest({ launching, logger }: RemovalRoom, accountId: string) {
  const { accounts, getAdapterMap } = launching
  const isShared = accounts.row(accountId)?.historyMode === 'shared'
  // Holds promises rather than results, so a failed listing is remembered as well and not tried
  // again for the next row.
  const listed = new Map<string, Promise<ReadonlySet<string> | undefined>>()

  async function listIds({ id, accountTranscripts }: AgentAdapter): Promise<ReadonlySet<string> | undefined> {
    try {
      return await accountTranscripts?.listIds(accountId)
    } catch (err) {
      // The undefined result means unknown, not empty: the test below then refuses to keep a
      // session that depends on this list.
      logger.warn('the conversations of an account could not be listed', { adapterId: id, accountId, err })
      return undefined
    }
  }

  return async (row: SessionMetadata): Promise<boolean> => {
    const { hasMessages, priorPlatformIds, resumeHandle } = row
    // A conversation may have had earlier ids, and the account holding any one of them counts.
    // Empty handles are dropped.
    const conversationIds = [resumeHandle, ...priorPlatformIds].filter(Boolean)
    // Accounts that read the own login's history where it lies may still keep some conversations to themselves.
    if (accounts.sharesHistory(accountId)) {
      // With a handle, the session is kept unless the account holds one of its ids to itself.
      // Without one, it is kept if the history mode is shared or nothing was ever said: a row with
      // messages but no handle is purged when the mode is not shared.
      return resumeHandle ? !accounts.holdsConversation(accountId, conversationIds) : isShared || !hasMessages
    }
    if (isShared) return true
    const adapter = getAdapterMap().get(row.adapterId)
    const isInOwnHistory = adapter?.externalTranscripts?.locate && conversationIds.length > 0
    // The account is blanked for this lookup, so that a transcript counts only if it can be found
    // without the account.
    if (isInOwnHistory && (await locateTranscript(adapter, { ...row, accountId: null }))) return true
    if (!adapter?.accountTranscripts) return false
    // No id and no messages means there is no conversation to lose.
    if (conversationIds.length === 0) return !hasMessages
    const ids = listed.get(adapter.id) ?? listIds(adapter)
    listed.set(adapter.id, ids)
    const known = await ids
    // Kept only if the list could be read and has none of the ids. For ids a and b, a list with
    // only c keeps the session, while a list with b, or no list, purges it.
    return known !== undefined && !conversationIds.some((id) => known.has(id))
  }
}

/**
 * Removes the sessions of an account, and then the account itself by `commit`. When one can't be ended, all stays as it
 * was.
 */
export async function removeAccountSessions(
  room: RemovalRoom,
  accountId: string,
  impact: AccountRemovalImpact,
  commit: () => unknown,
): Promise<AccountRemovalImpact & { terminated: number }> {
  const { attachmentRootOf, db, live, logger, operations, roster } = room
  const { fence } = operations
  const token = Symbol('account-removal')
  // Sessions that were already marked belong to another deletion. They are left out here so that a
  // failure below takes back only the marks this call has set.
  const marked = impact.purge.filter(({ id }) => !operations.isDeleted(id))
  const fenced = impact.keep.filter(({ id }) => !operations.isDeleted(id))
  // Taken before anything is ended, since its length is reported as the number of terminated
  // sessions.
  const running = liveOf(room, accountId)
  const purged = new Set(impact.purge.map(({ id }) => id))
  for (const { id } of marked) operations.markDeleted(id)
  for (const { id } of fenced) fence.hold(id, token)
  const terminals = [...live.terminal.values()].filter(({ id }) => purged.has(id))
  const endSuppression = suppressHooks(room, terminals)
  let folders: (readonly [string, string | undefined])[]
  try {
    // The marks must be set by now, because they choose the mode: purged sessions end with
    // 'delete', kept ones with 'stop' unless a deletion of their own is under way.
    await endAll(
      [...impact.purge, ...impact.keep].map(({ id }) =>
        endForRemoval(room, id, operations.isDeleted(id) ? 'delete' : 'stop'),
      ),
    )
    await prepareDeletion(room, [...purged])
    // The account goes in the same transaction as its sessions, so a commit that throws leads to
    // the catch below before anything in memory is forgotten. The result of commit is not awaited,
    // so it has to do its work synchronously.
    folders = db.transaction(() => {
      for (const { id } of impact.keep) db.setSessionAccountId(id, null)
      commit()
      return impact.purge.map(({ id, taskId }) => [id, deleteStoredSession(room, id, attachmentRootOf(taskId))])
    })
  } catch (err) {
    for (const { id } of marked) operations.unmarkDeleted(id)
    endSuppression()
    throw err
  } finally {
    // Kept sessions are released after success and failure alike, with the token they were held
    // by.
    for (const { id } of fenced) fence.release(id, token)
    roster.requestSessionsChanged()
  }
  // The rows are gone for good here, so a failure is logged for its session and the others are
  // still cleaned up.
  for (const [id, folder] of folders) {
    try {
      forgetSession(room, id)
      await removeAttachments(room, id, folder)
    } catch (err) {
      logger.warn('account removal: purging a session leftover failed', { sessionId: id, err })
    }
  }
  return { terminated: running.length, ...impact }
}
