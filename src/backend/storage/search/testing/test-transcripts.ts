/*
 * Defines the transcripts of a made-up agent, with one JSON object on each line. Tests build lines
 * with the small helpers and write them through `toTranscript`; `testFormat` reads them back and
 * turns them into session updates through `toUpdates`.
 */
import type { SessionUpdate } from '#common/session/updates.ts'
import { isRecord } from '#common/json/read.ts'
import type { ConversationFormat } from '#backend/agents/adapters/members/conversation-format.ts'

/** One line of a test agent's transcript: something that was said or done. */
export interface TestLine {
  say?: 'user' | 'agent' | 'subagent'
  text?: string
  tool?: string
  timestamp?: string | number
  summary?: true
  /** Ends the thread that reads the line, as a file does that is too much for it. */
  fatal?: true
}

/**
 * The last line ends with a newline too, so further lines can be appended to the file as they are.
 */
export const toTranscript = (lines: TestLine[]) => lines.map((line) => `${JSON.stringify(line)}\n`).join('')

export const user = (text: string, more: TestLine = {}): TestLine => ({ say: 'user', text, ...more })
export const agent = (text: string, more: TestLine = {}): TestLine => ({ say: 'agent', text, ...more })
export const tool = (name = 'ls'): TestLine => ({ tool: name })

export const testFormat: ConversationFormat = {
  unreadable: 'test conversation unreadable',
  translateLine(record) {
    if (!isRecord(record)) throw new Error('not a record')
    // In a worker thread, `process.exit` ends that thread and not the whole process.
    if ((record as TestLine).fatal) process.exit(1)
    return toUpdates(record as TestLine)
  },
  observeTurnFacts: (record) => ({ notPrompt: (record as TestLine).summary === true }),
  lineSkip: { head: (bytes) => (bytes.includes('"tool"') ? 'skip' : 'keep'), line: () => false },
  hostBlockTags: ['reminder'],
}

export function toUpdates({ say, text = '', tool: title }: TestLine): SessionUpdate[] {
  // A tool wins over anything said on the same line. Its name also serves as the call id, so two
  // `ls` lines share the id `ls`.
  if (title) {
    return [{ type: 'session_update', update: { sessionUpdate: 'tool_call', toolCallId: title, title } }]
  }
  const content = { type: 'text' as const, text }
  if (say === 'user') return [{ type: 'session_update', update: { sessionUpdate: 'user_message_chunk', content } }]
  // A subagent's words are an agent message with a parent tool call. A line without `say` counts
  // as the agent's.
  const _meta = say === 'subagent' ? { orvane: { parentToolCallId: 'task' } } : undefined
  return [
    { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk', content, ...(_meta && { _meta }) } },
  ]
}
