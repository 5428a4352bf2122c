import type { JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createConversationFold } from '../folding/conversation-fold.ts'
import type { TurnFacts } from '../folding/turn-facts.ts'
import type { SessionListing, SessionSource } from './session-source.ts'

export interface TerminalSession {
  sessionId: string
  /** The transcript that the agent's program writes. */
  filePath?: string
}

/** What is known of the sessions whose agent runs in a terminal. */
export interface TerminalSessions {
  /** All, or the one with the id. */
  sessions(sessionId?: string): TerminalSession[]
  /** Undefined for a file that is not there. */
  stat(path: string): Promise<{ size: number; mtimeMs: number } | undefined>
  /** The times (milliseconds) of the first and the last thing that the hooks of the session's program reported. */
  hookSpan(sessionId: string): { first: number; last: number } | undefined
  /** Reads the transcript from its beginning. What a record says beside the conversation comes before its updates. */
  replay(
    session: TerminalSession,
    onUpdate: (update: SessionUpdate, at: number | null) => void,
    onFacts: (facts: TurnFacts, at: number | null) => void,
  ): Promise<{ status: string; truncated: boolean }>
  /** What a failed tool call is counted as instead, such as `rejected`. */
  toolErrorKind?: (update: JsonRecord) => string | undefined
}

export function createTerminalSessionSource(terminals: TerminalSessions): SessionSource {
  async function list({ sessionId, filePath }: TerminalSession): Promise<SessionListing[]> {
    const file = filePath === undefined ? undefined : await terminals.stat(filePath)
    if (file) {
      const { size, mtimeMs } = file
      return [{ sessionId, fingerprint: `${size}:${mtimeMs}`, source: 'transcript', activeAt: mtimeMs }]
    }
    const span = terminals.hookSpan(sessionId)
    return span ? [{ sessionId, fingerprint: 'hooks', source: 'hooks', activeAt: span.last }] : []
  }

  return {
    listSessions: async (_since, sessionId) => (await Promise.all(terminals.sessions(sessionId).map(list))).flat(),
    async read(sessionId, reading) {
      const session = terminals.sessions(sessionId).find((known) => known.sessionId === sessionId)
      if (!session) return []
      const { filePath } = session
      if (filePath === undefined || !(await terminals.stat(filePath))) {
        const span = terminals.hookSpan(sessionId)
        return span ? [{ type: 'session', sessionId, at: span.first, source: 'hooks' }] : []
      }
      const { toolErrorKind } = terminals
      const fold = createConversationFold({ ...reading, sessionId, source: 'transcript', toolErrorKind })
      const { status, truncated } = await terminals.replay(session, fold.update, fold.facts)
      if (status !== 'ok') throw new Error(`transcript ${status}`)
      if (truncated) throw new Error('transcript too large to read whole')
      return fold.events()
    },
  }
}
