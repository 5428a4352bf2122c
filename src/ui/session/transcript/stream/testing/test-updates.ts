/*
 * Builds session updates in few words, numbers them into log entries and folds them into a stream
 * state, so that a test can state a log and compare the resulting rows as short strings. The
 * builders' updates go through numbered, which gives each a sequence number and a time; fold
 * passes those entries to foldHistoryUpdates, and outline turns transcript rows into one line
 * each.
 */
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TranscriptEntry } from '../entries.ts'
import { foldHistoryUpdates } from '../apply-frame.ts'
import { createEmptySessionStream, type SessionStreamState } from '../stream-state.ts'

/** For tests: entries of a log, in few words. */

type Meta = Record<string, unknown>

/**
 * The cast lets a test write members that the type checker does not compare with AcpSessionUpdate.
 */
const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })
const text = (words: string) => ({ type: 'text', text: words })

export const say = (words: string, messageId?: string, _meta?: Meta) =>
  agent({ sessionUpdate: 'agent_message_chunk', content: text(words), messageId, _meta })
export const think = (words: string, _meta?: Meta) =>
  agent({ sessionUpdate: 'agent_thought_chunk', content: text(words), _meta })
export const echo = (words: string, messageId?: string) =>
  agent({ sessionUpdate: 'user_message_chunk', content: text(words), messageId })
/**
 * The id doubles as the title; members come last, so they can replace it.
 */
export const call = (toolCallId: string, members: object = {}) =>
  agent({ sessionUpdate: 'tool_call', toolCallId, title: toolCallId, ...members })
export const news = (toolCallId: string, members: object) =>
  agent({ sessionUpdate: 'tool_call_update', toolCallId, ...members })
export const other = (sessionUpdate: string, members: object) => agent({ sessionUpdate, ...members })
export const prompt = (words: string, members: object = {}): SessionUpdate => ({
  type: 'user_prompt',
  text: words,
  ...members,
})
export const end = (stopReason = 'end_turn'): SessionUpdate => ({ type: 'turn_complete', stopReason })
/**
 * Fits the _meta parameter of say and think, and ties the message to a parent tool call.
 */
export const inside = (parentToolCallId: string) => ({ orvane: { parentToolCallId } })

const firstTime = Date.parse('2026-03-01T10:00:00Z')

/** One second lies between two entries. */
export const numbered = (updates: readonly SessionUpdate[], firstSeq = 1): SequencedUpdate[] =>
  updates.map((update, index) => {
    // The time follows from seq, not from the index: entry 5 is at 10:00:05, whichever call
    // numbered it.
    const seq = firstSeq + index
    return { seq, update, at: new Date(firstTime + seq * 1000).toISOString() }
  })

/**
 * Numbering goes on after before.lastSeq, so a log folded in two steps gets the same numbers and
 * times as one folded at once.
 */
export const fold = (updates: readonly SessionUpdate[], before = createEmptySessionStream()): SessionStreamState =>
  foldHistoryUpdates(before, 'session', numbered(updates, before.lastSeq + 1))

/** What a person would see of the rows. */
export function outline(rows: readonly TranscriptEntry[]): string[] {
  return rows.map((row) => `${row.parentToolCallId ? `${row.parentToolCallId}/` : ''}${describe(row)}`)
}

function describe(row: TranscriptEntry): string {
  switch (row.type) {
    case 'user':
      return `user: ${row.content}`
    case 'assistant':
      return `agent: ${row.content.map((part) => (part.type === 'text' ? part.text : `[${part.type}]`)).join('')}`
    case 'thought':
      return `thought: ${row.text}`
    case 'tool_call':
      return `${row.title} ${row.status}${row.interrupted ? ' interrupted' : ''}`
    case 'plan':
      return `plan: ${row.entries.map(({ content }) => content).join(', ')}`
    case 'permission_request':
      // The order matters: abandoned wins over resolved, and a resolved request without a chosen
      // option reads "resolved".
      return `permission ${row.abandoned ? 'abandoned' : row.resolved ? (row.selectedOptionId ?? 'resolved') : 'open'}`
    case 'elicitation_request':
      return `question ${row.outcome ?? 'open'}`
    case 'compaction':
      return `compaction ${row.status}: ${row.summary}`
    case 'shared_context':
      return `context: ${row.items.map(({ title }) => title).join(', ')}`
    case 'system':
      return `system: ${row.content}`
  }
}
