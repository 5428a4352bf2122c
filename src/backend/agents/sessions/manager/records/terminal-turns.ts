import { stat } from 'node:fs/promises'
import { isPrompt } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { closesTurn } from '#backend/agents/sessions/chat/stream.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { isPlatformSessionId } from '../history/transcript-source.ts'
import type { ManagerGround } from '../manager-ground.ts'
import { resumeHandleOf, storedTranscriptOf } from './stored-conversation.ts'

/** Orvane stores entries of other types also while the agent runs elsewhere. */
const conversationTypes: readonly SessionUpdate['type'][] = [
  'user_prompt',
  'session_update',
  'turn_complete',
  'turn_closed',
]

/**
 * What is said while an agent runs in a terminal stands in its program's own transcript alone. A session that was a chat
 * before has a log, which gets those turns here once the terminal rests: else they would be missing in what is shown of the
 * session, and between the turns of the chat that goes on. With `outside`, it also gets what the person has said to the
 * program outside of Orvane since the chat's agent ended.
 */
export async function takeOverTerminalTurns(
  { db, launching, logger, transcripts }: Pick<ManagerGround, 'db' | 'launching' | 'logger' | 'transcripts'>,
  row: SessionMetadata,
  { outside = false } = {},
): Promise<void> {
  const { id, adapterId, accountId, conversationScope, forkPending } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  const platformSessionId = resumeHandleOf(row)
  if (!adapter?.externalTranscripts || forkPending || !isPlatformSessionId(platformSessionId)) return
  const wasInTerminal = (row.strategySwitchFrom ?? effectiveStrategy(adapter, row.strategy)) === 'terminal'
  if (!(wasInTerminal || outside) || !db.hasSessionUpdates(id)) return
  const isOfAccount =
    conversationScope && conversationScope === launching.accounts.conversationScope(adapterId, accountId)
  if (adapter.conversationStore && !isOfAccount) return

  function endOfLog(): number | undefined {
    const last = db.getLastSessionUpdate(id, conversationTypes)
    // Of a turn that was cut off, the log may have a part of what the transcript has whole.
    const hasEnded = last !== undefined && closesTurn(last.update)
    return wasInTerminal || hasEnded ? Date.parse(last?.at ?? '') || 0 : undefined
  }
  try {
    const end = endOfLog()
    const source = { ...storedTranscriptOf(row, platformSessionId), sessionId: wasInTerminal ? id : undefined }
    const path = end === undefined ? undefined : await transcripts.locate(source)
    const file = path === undefined ? undefined : await stat(path).catch(() => undefined)
    if (path === undefined || (file && file.mtimeMs <= end!)) return
    const { log } = await transcripts.readWhole(source, path)
    db.transaction(() => {
      // Somebody else may have taken them over during the waits.
      const last = endOfLog() ?? Infinity
      let time = 0
      const timed = log.map(({ update, at }) => ({ update, time: (time = Date.parse(at ?? '') || time) }))
      const added: { update: SessionUpdate; time: number }[] = timed.filter((entry) => entry.time > last)
      if (!wasInTerminal) {
        // Before that stands what programs write when a turn or they themselves end.
        const first = added.findIndex(({ update }) => isPrompt(update))
        if (first === -1) return
        added.splice(0, first)
        added.push({ update: { type: 'turn_closed', scope: 'process', outcome: 'completed' }, time })
      }
      for (const entry of added) db.appendSessionUpdate(id, entry.update, new Date(entry.time).toISOString())
    })
  } catch (err) {
    logger.warn('the turns in a terminal could not be added to the log of their session', { sessionId: id, err })
  }
}
