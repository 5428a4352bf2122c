import { isDeepStrictEqual } from 'node:util'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ToldRecord } from '#backend/agents/conversations/told-record.ts'

export interface News {
  record: ToldRecord
  updates: SessionUpdate[]
}

/** Remembers what was shown of records that their program may still change. */
export class OpenRecords {
  /** The updates that were shown, by the place of their record. */
  #shown = new Map<number, readonly SessionUpdate[]>()

  /** The updates that are to be shown now. Null when the conversation no longer says what was shown of it. */
  take(records: readonly ToldRecord[], open: readonly ToldRecord[]): News[] | null {
    const before = this.#shown
    this.#shown = new Map(open.map(({ start, updates }) => [start, updates]))
    const all = [...records, ...open]
    if (before.keys().some((start) => !all.some((record) => record.start === start && record.updates.length > 0)))
      return null
    const news: News[] = []
    for (const record of all) {
      const updates = growthOf(before.get(record.start) ?? [], record.updates)
      if (!updates) return null
      news.push({ record, updates })
    }
    return news
  }
}

/**
 * The updates that a page still needs which has those of `before`. Null when the change isn't one that adds to them.
 */
function growthOf(before: readonly SessionUpdate[], now: readonly SessionUpdate[]): SessionUpdate[] | null {
  const growth: SessionUpdate[] = []
  for (const [index, update] of now.entries()) {
    const shown = before[index]
    if (shown === undefined) growth.push(update)
    else if (!isDeepStrictEqual(shown, update)) {
      const more = moreOf(shown, update)
      if (!more) return null
      growth.push(more)
    }
  }
  return now.length < before.length ? null : growth
}

function moreOf(shown: SessionUpdate, now: SessionUpdate): SessionUpdate | undefined {
  if (shown.type !== 'session_update' || now.type !== 'session_update') return undefined
  const [before, after] = [shown.update, now.update]
  if (isCall(before) && isCall(after) && before.toolCallId === after.toolCallId) {
    return { type: 'session_update', update: { ...after, sessionUpdate: 'tool_call_update' } }
  }
  if (!isChunk(before) || !isChunk(after) || before.sessionUpdate !== after.sessionUpdate) return undefined
  const [said, says] = [before.content, after.content]
  if (said.type !== 'text' || says.type !== 'text' || !says.text.startsWith(said.text)) return undefined
  return { type: 'session_update', update: { ...after, content: { ...says, text: says.text.slice(said.text.length) } } }
}

type Update = Extract<SessionUpdate, { type: 'session_update' }>['update']

const isCall = (update: Update) => update.sessionUpdate === 'tool_call' || update.sessionUpdate === 'tool_call_update'
const isChunk = (update: Update) =>
  update.sessionUpdate === 'user_message_chunk' ||
  update.sessionUpdate === 'agent_message_chunk' ||
  update.sessionUpdate === 'agent_thought_chunk'
