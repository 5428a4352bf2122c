import { recordOf, textOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ExternalTranscripts } from '#backend/agents/adapters/members/transcripts.ts'
import { codeOf, isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { readLegacyEntries } from './legacy-document.ts'
import { readV2File, translateV2Entry } from './sessions-v2.ts'
import { legacyTurnFactsOf, translateLegacyEntry, type LegacyState } from './translate-legacy.ts'

export const replayHistory: NonNullable<ExternalTranscripts['replay']> = async (
  path,
  sessionId,
  logger,
  emit,
  { onFacts } = {},
) => {
  let count = 0
  const emitAll = (updates: SessionUpdate[], at?: string) => {
    for (const update of updates) emit(update, at)
    count += updates.length
  }
  try {
    await using file = await openOutsideFile(path)
    const { size } = await file.stat()
    const state: LegacyState = { calls: new Map(), open: new Set() }
    if (path.endsWith('.json')) {
      await readLegacyEntries(file, size, sessionId, (entry) => {
        const finishedAt = textOf(recordOf(entry)?.finishedAt)
        emitAll(translateLegacyEntry(entry, state), finishedAt)
        // An entry also holds the prompt that it answers, which begins the turn.
        const facts = onFacts && legacyTurnFactsOf(entry)
        if (facts) onFacts(facts, finishedAt ?? null)
      })
    } else emitAll((await readV2File(file, size, 'preview')).branch.flatMap(translateV2Entry))
    return { status: 'ok', count, truncated: false }
  } catch (err) {
    // The parser's own message quotes the conversation.
    const code = codeOf(err) ?? (err instanceof SyntaxError ? err.name : errorMessage(err))
    if (!isMissing(err)) logger.warn('auggie history replay unreadable', { sessionId, code })
    return { status: isMissing(err) ? 'not-found' : 'unreadable', count: 0, truncated: false }
  }
}
