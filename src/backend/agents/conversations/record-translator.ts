import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ConversationRef, ReadRequest } from '#backend/storage/conversations/conversation-reader.ts'
import type { ConversationFormat } from '../adapters/members/conversation-format.ts'
import { isPrompt, timeOfRecord } from '../adapters/shared/turn-boundaries.ts'
import type { StoredRecord } from './stores/conversation-store.ts'
import type { RecordNotes, ToldRecord } from './told-record.ts'

/** What a translator remembers of one conversation up to one place. */
export type TranslatorState = Record<string, unknown>

export function createRecordTranslator(format: ConversationFormat, ref: ConversationRef, logger: ScopedLogger) {
  /**
   * Reads a record; undefined when that fails. Programs write records that no version of their reader knows yet, and
   * the rest of the conversation still counts.
   */
  function attempt<Result>(read: () => Result): Result | undefined {
    try {
      return read()
    } catch (err) {
      logger.debug('transcript line skipped', { conversationId: ref.conversationId, err })
      return undefined
    }
  }

  function notesOf(record: unknown): RecordNotes | undefined {
    const notes = withoutUndefined({
      observed: attempt(() => format.observe?.(record)) ?? undefined,
      touchedPaths: attempt(() => format.observeTouchedPaths?.(record)),
      spent: attempt(() => format.observeSpend?.(record)) ?? undefined,
      promptCache: attempt(() => format.observePromptCache?.(record)),
      continuation: attempt(() => format.continuation?.(record)),
      titled: attempt(() => format.titlePart?.(record)),
    })
    return Object.keys(notes).length > 0 ? notes : undefined
  }

  return ({ record, start, end }: StoredRecord, state: TranslatorState, only: ReadRequest['only']): ToldRecord => {
    if (!isNestedAtMost(deepestNesting, record)) {
      logger.debug('transcript line skipped', { conversationId: ref.conversationId, start, deepestNesting })
      return { start, end, at: null, updates: [] }
    }
    const facts = only === 'notes' ? undefined : attempt(() => format.observeTurnFacts?.(record))
    const updates =
      only === 'notes' ? [] : attempt(() => format.translateLine(record, state, ref.conversationId, logger))
    return {
      start,
      end,
      at: attempt(() => timeOf(format, record)) ?? null,
      updates: only === 'words' ? wordsIn(updates ?? [], facts?.notPrompt) : (updates ?? []),
      ...withoutUndefined({
        stopReason: only ? undefined : attempt(() => format.stopReasonOf?.(record)),
        facts: (only ? undefined : facts) ?? undefined,
        factsFollow: facts ? format.holdsWholeTurns : undefined,
        notes: only === 'words' ? undefined : notesOf(record),
      }),
    }
  }
}

/**
 * How deeply a record may be nested. What lies far deeper can't be copied, compared or handed to another thread, and
 * would end the reader's.
 */
const deepestNesting = 500

function isNestedAtMost(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return true
  return levels > 0 && Object.values(value).every((member) => isNestedAtMost(levels - 1, member))
}

/** When a record was written, as an ISO time. Programs write ISO times, milliseconds or seconds. */
function timeOf(format: ConversationFormat, record: unknown): string | null {
  const time = format.timeOf ? undefined : finiteNumberOf(recordOf(record)?.timestamp)
  if (time === undefined) return timeOfRecord(format, record)
  const earliestMilliseconds = 1e11
  return new Date(Math.round(time < earliestMilliseconds ? time * 1000 : time)).toJSON()
}

const somethingElse: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

const isSaid = (update: SessionUpdate) =>
  update.type === 'user_prompt' ||
  (update.type === 'session_update' &&
    ['user_message_chunk', 'agent_message_chunk'].includes(update.update.sessionUpdate))

/** The updates with words. Anything between them ends a message, but may be large, so a small update stands for it. */
export function wordsIn(updates: readonly SessionUpdate[], notPrompt = false): SessionUpdate[] {
  const said = updates.filter((update) => !notPrompt || !isPrompt(update))
  return said.flatMap((update, index) => {
    if (isSaid(update)) return [update]
    return index > 0 && !isSaid(said[index - 1]!) ? [] : [somethingElse]
  })
}
