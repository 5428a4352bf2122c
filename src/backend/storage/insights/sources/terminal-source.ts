import type { JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createConversationFold } from '../folding/conversation-fold.ts'
import type { TurnFacts } from '../folding/turn-facts.ts'
import type { SessionListing, SessionReading, SessionSource, TailStart } from './session-source.ts'

export interface TerminalSession {
  sessionId: string
  /** The transcript that the agent's program writes. */
  filePath?: string
}

/** What is known of the sessions whose agent runs in a terminal. */
export interface TerminalSessions {
  /** All sessions, those that aren't archived, or the one with the id. */
  sessions(which?: { id: string } | 'open'): TerminalSession[]
  /** The size and time of the transcript; undefined when there is none. */
  stat(session: TerminalSession): Promise<{ size: number; mtimeMs: number } | undefined>
  /** The times (milliseconds) of the first and the last thing that the hooks of the session's program reported. */
  hookSpan(sessionId: string): { first: number; last: number } | undefined
  /**
   * Reads the transcript from its beginning, or from a position that an earlier replay has `sealed`; the status is
   * `rewritten` when that position is lost. What a record says beside the conversation comes before its updates.
   */
  replay(
    session: TerminalSession,
    from: unknown,
    onUpdate: (update: SessionUpdate, at: number | null, place: number) => void,
    onFacts: (facts: TurnFacts, at: number | null, place: number) => void,
  ): Promise<{ status: string; truncated: boolean; seal: (place: number) => Promise<unknown> }>
  /** Names what a failed tool call is counted as instead of a failure, such as `rejected`. */
  toolErrorKind?: (update: JsonRecord) => string | undefined
}

/** Where the last turn begins, as it is stored between two reads. */
interface TurnPosition {
  sealed: unknown
  /** The agent's mode at that time. */
  modeId?: string
}

export function createTerminalSessionSource(terminals: TerminalSessions): SessionSource {
  async function list(session: TerminalSession): Promise<SessionListing[]> {
    const { sessionId } = session
    const file = session.filePath === undefined ? undefined : await terminals.stat(session)
    if (file) {
      const { size, mtimeMs } = file
      return [{ sessionId, fingerprint: `${size}:${mtimeMs}`, source: 'transcript', activeAt: mtimeMs }]
    }
    const span = terminals.hookSpan(sessionId)
    return span ? [{ sessionId, fingerprint: 'hooks', source: 'hooks', activeAt: span.last }] : []
  }

  const find = (sessionId: string) =>
    terminals.sessions({ id: sessionId }).find((known) => known.sessionId === sessionId)

  /** Reads the events of a session. Null when the transcript doesn't go on from `tail`. */
  async function read(session: TerminalSession, reading: SessionReading, tail: TailStart | null) {
    const { toolErrorKind } = terminals
    const from = tail?.position as TurnPosition | undefined
    const fold = createConversationFold({
      ...reading,
      sessionId: session.sessionId,
      source: 'transcript',
      toolErrorKind,
      firstTurnKey: tail?.turnKey,
    })
    if (from?.modeId) fold.facts({ mode: { id: from.modeId } }, null)
    const { status, truncated, seal } = await terminals.replay(session, from?.sealed, fold.update, fold.facts)
    if (tail && status !== 'ok') return null
    if (status !== 'ok') throw new Error(`transcript ${status}`)
    if (truncated) throw new Error('transcript too large to read whole')
    const events = fold.events()
    const last = events.findLast((event) => event.type === 'turn' && event.phase === 'start')
    if (last && 'position' in last && typeof last.position === 'number') {
      const sealed = await seal(last.position)
      last.position = sealed ? ({ sealed, modeId: last.modeId } satisfies TurnPosition) : undefined
    }
    return events
  }

  return {
    // Programs write on without telling, but hardly for what was put away.
    mark: () => 0,
    async listSessions(since, id) {
      const which = id === undefined ? undefined : { id }
      return (await Promise.all(terminals.sessions(which ?? (since === null ? undefined : 'open')).map(list))).flat()
    },
    async read(sessionId, reading) {
      const session = find(sessionId)
      if (!session) return []
      if (session.filePath !== undefined && (await terminals.stat(session)))
        return (await read(session, reading, null))!
      const span = terminals.hookSpan(sessionId)
      return span ? [{ type: 'session', sessionId, at: span.first, source: 'hooks' }] : []
    },
    async readTail(sessionId, reading, tail) {
      const session = find(sessionId)
      return session?.filePath === undefined ? null : read(session, reading, tail)
    },
  }
}
