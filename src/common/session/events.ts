import type { SessionRecord } from './record.ts'
import type { SessionStreamFrame } from './stream.ts'

/** What the back end's events about sessions carry. */
export interface SessionEventPayloads {
  'session-update': SessionStreamFrame
  'session-history-changed': { sessionId: string }
  /** `reconnect` keeps what is shown until it was read again; every other reason empties the stream at once. */
  'session-reset': { sessionId: string; reason: 'reconnect' | 'clear' | (string & {}) }
  'state-changed': SessionRecord
  'sessions-changed': SessionRecord[]
}
