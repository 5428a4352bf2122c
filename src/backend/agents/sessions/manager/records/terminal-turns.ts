import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { isPlatformSessionId } from '../history/transcript-source.ts'
import type { ManagerGround } from '../manager-ground.ts'
import { resumeHandleOf } from './stored-conversation.ts'

/** Orvane stores entries of other types also while the agent runs in a terminal. */
const conversationTypes: readonly SessionUpdate['type'][] = [
  'user_prompt',
  'session_update',
  'turn_complete',
  'turn_closed',
]

/**
 * What is said while an agent runs in a terminal stands in its program's own transcript alone. A session that was a chat
 * before has a log, which gets those turns here once the terminal rests: else they would be missing in what is shown of the
 * session, and between the turns of the chat that goes on.
 */
export async function takeOverTerminalTurns(
  { db, launching, logger, transcripts }: Pick<ManagerGround, 'db' | 'launching' | 'logger' | 'transcripts'>,
  row: SessionMetadata,
): Promise<void> {
  const { id, adapterId, accountId, conversationScope, forkPending, resumeSource, worktreePath: cwd } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  const platformSessionId = resumeHandleOf(row)
  if (!adapter?.externalTranscripts || forkPending || !isPlatformSessionId(platformSessionId)) return
  const ranAs = row.strategySwitchFrom ?? effectiveStrategy(adapter, row.strategy)
  if (ranAs !== 'terminal' || !db.hasSessionUpdates(id)) return
  const isOfAccount =
    conversationScope && conversationScope === launching.accounts.conversationScope(adapterId, accountId)
  if (adapter.conversationStore && !isOfAccount) return
  try {
    const source = { adapterId, platformSessionId, cwd, accountId, conversationScope, resumeSource }
    const path = await transcripts.locate(source)
    if (path === undefined) return
    const { log } = await transcripts.readWhole(source, path)
    const stored = await db.readNamedSessionUpdateLog(id)
    db.transaction(() => {
      // Somebody else may have taken them over during the waits.
      const rows = stored
        ? [...stored.rows, ...db.getSessionUpdatesAfterRowId(id, stored.lastRowId)]
        : db.getSessionUpdates(id)
      const last = Date.parse(rows.findLast(({ update }) => conversationTypes.includes(update.type))?.at ?? '') || 0
      let time = 0
      for (const { update, at } of log) {
        time = Date.parse(at ?? '') || time
        if (time > last) db.appendSessionUpdate(id, update, new Date(time).toISOString())
      }
    })
  } catch (err) {
    logger.warn('the turns in a terminal could not be added to the log of their session', { sessionId: id, err })
  }
}
