import { isRecent } from '#common/schedules/recent.ts'
import { isBusy, isOver, type SessionState } from '#common/session/state.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { UnattendedQueue, UnattendedWork } from './unattended-queue.ts'

/**
 * The sessions that go on although no person asked them to. Each takes a place among the agents at work until its turn is over.
 * One that waits for a person, or for another agent, takes none: it would keep out what it waits for.
 */
export interface UnattendedTurns {
  /**
   * Asks for a place for the session's next turn. False while there is none: `onTurn` is called when the session may
   * ask again. A session that is at work by itself just goes on.
   */
  begin(sessionId: string, kind: UnattendedWork['kind'], onTurn: () => unknown): boolean
  /** Follows a session that has its place already, such as that of an automation's run. */
  follow(sessionId: string): void
  /** Gives the place back, because no turn came of it. */
  giveUp(sessionId: string): void
  /**
   * Lets go of a session with which a person goes on, or which they have stopped: it takes no place, and waits for
   * none.
   */
  letGo(sessionId: string): void
  /** Why prompts of the session wait, for the person. */
  waitsFor(sessionId: string): string | undefined
  stateChanged(sessionId: string, state: SessionState): void
  /** Lets go of the sessions that are gone. */
  sweep(isGone: (sessionId: string) => boolean): void
  dispose(): void
}

export interface UnattendedTurnsOptions {
  db: Pick<AppDatabase, 'endBegunWork' | 'listBegunWork' | 'noteBegunWork'>
  queue: UnattendedQueue
  /** Whether the agent has asked to be told when something arrives. */
  waitsForItems: (sessionId: string) => boolean
  /** How long a session may take to begin its turn. */
  turnGraceMs: number
}

/** The kinds whose work waits as a prompt in the session's queue. */
const promptKinds = ['prompt', 'reset'] as const satisfies UnattendedWork['kind'][]

const noteOf = (sessionId: string) => `woken-turn ${sessionId}`

export function createUnattendedTurns({
  db,
  queue,
  waitsForItems,
  turnGraceMs,
}: UnattendedTurnsOptions): UnattendedTurns {
  const states = new Map<string, SessionState>()
  const turns = new Map<string, { begunAt: number; hasRun: boolean }>()
  let nextLook: NodeJS.Timeout | undefined

  /** Whether the session's turn is under way, also while it waits for somebody. */
  function isUnderWay(id: string): boolean {
    const turn = turns.get(id)
    if (!turn) return false
    return turn.hasRun ? isBusy(states.get(id) ?? 'idle') : isRecent(turn.begunAt, turnGraceMs)
  }
  const isAtWork = (id: string) => isUnderWay(id) && states.get(id) !== 'waiting' && !waitsForItems(id)

  /** Stores that the session's agent is at work: it may outlive this back end, and must count for the next one too. */
  function noteRun(sessionId: string): void {
    const turn = turns.get(sessionId)
    if (!turn || turn.hasRun) return
    turn.hasRun = true
    db.noteBegunWork('woken-turn', noteOf(sessionId), { sessionId })
  }

  function follow(sessionId: string): void {
    if (isUnderWay(sessionId)) return
    turns.set(sessionId, { begunAt: Date.now(), hasRun: false })
    // One that never begins leaves its place without a word.
    clearTimeout(nextLook)
    nextLook = setTimeout(() => queue.look(), turnGraceMs).unref()
    // The session goes from one turn into the next.
    if (isBusy(states.get(sessionId) ?? 'idle')) noteRun(sessionId)
  }

  function end(sessionId: string): void {
    const turn = turns.get(sessionId)
    if (!turn) return
    turns.delete(sessionId)
    if (turn.hasRun) db.endBegunWork(noteOf(sessionId))
    queue.look()
  }

  for (const { id, details } of db.listBegunWork<{ sessionId: string }>('woken-turn')) {
    follow(details.sessionId)
    db.endBegunWork(id)
  }
  const stopCounting = queue.follow(() => turns.keys().filter(isAtWork))

  return {
    follow,
    letGo(sessionId) {
      end(sessionId)
      for (const kind of promptKinds) queue.leave(`${kind} ${sessionId}`)
    },
    giveUp(sessionId) {
      if (!turns.get(sessionId)?.hasRun) end(sessionId)
    },
    begin(sessionId, kind, onTurn) {
      const id = `${kind} ${sessionId}`
      if (isUnderWay(sessionId)) queue.leave(id)
      else if (!queue.enter({ id, kind }, onTurn)) return false
      follow(sessionId)
      return true
    },
    waitsFor: (sessionId) =>
      promptKinds.map((kind) => queue.waitsFor(`${kind} ${sessionId}`)).find((reason) => reason !== undefined),
    stateChanged(sessionId, state) {
      states.set(sessionId, state)
      if (isBusy(state)) noteRun(sessionId)
      // One that a shutdown lets go of has not come to rest.
      if (state === 'waiting' || isOver(state)) queue.look()
      else if (!isBusy(state) && turns.get(sessionId)?.hasRun) end(sessionId)
    },
    sweep(isGone) {
      for (const sessionId of new Set([...states.keys(), ...turns.keys()])) {
        if (!isGone(sessionId)) continue
        end(sessionId)
        states.delete(sessionId)
      }
    },
    dispose() {
      clearTimeout(nextLook)
      stopCounting()
    },
  }
}
