/*
 * Keeps a hold on the checkout around each active session and each plain terminal for as long as
 * it counts as busy. Events and two initial lists feed two separate judges, which release a holder
 * that no longer counts and place one that is new or has moved. Placing turns a path into a
 * checkout root and stores, by holder id, the function that undoes the hold. When the repositories
 * or worktrees change, the remembered paths are resolved again, as the same path may now belong to
 * another root.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'

const activeStates = new Set<SessionState>(['spawning', 'initialized', 'idle', 'running', 'unread', 'waiting'])

/** Our own agent runs there, and may change files at any moment. */
export const isActiveSession = ({ external, state }: Pick<SessionRecord, 'external' | 'state'>): boolean =>
  !external && activeStates.has(state)

const isPlainTerminal = ({ taskId, agentSessionId, exited }: TerminalRecord) => !taskId && !agentSessionId && !exited

interface HolderOptions {
  events: BackendEventEmitter
  hold: (root: string) => () => void
  /** Makes what answers the root of the checkout that holds a path; the empty text for none. */
  resolveCheckoutRoots: () => (path: string) => string
  listSessions: () => readonly SessionRecord[]
  listTerminals: () => readonly TerminalRecord[]
}

/** Holds the checkout of every active session and plain terminal. Answers what releases them all. */
export function holdBusyCheckouts(options: HolderOptions): () => void {
  const sessions = createHolders(options, isActiveSession)
  const terminals = createHolders(options, isPlainTerminal)
  const moveAll = () => [sessions, terminals].forEach((holders) => holders.moveAll())
  const stopListening = listen(options.events, {
    'state-changed': (session) => sessions.judge([session]),
    'sessions-changed': sessions.judgeAll,
    'terminal-state-changed': (terminal) => terminals.judge([terminal]),
    'terminals-changed': terminals.judgeAll,
    'catalog-changed': ({ repos }) => repos && moveAll(),
    'worktrees-changed': moveAll,
  })
  sessions.judgeAll(options.listSessions())
  terminals.judgeAll(options.listTerminals())
  return () => {
    stopListening()
    // No id is listed in an empty list, so each remaining hold is released; listening has ended by
    // then, so no event adds another.
    for (const holders of [sessions, terminals]) holders.judgeAll([])
  }
}

function createHolders<Holder>({ hold, resolveCheckoutRoots }: HolderOptions, counts: (holder: Holder) => boolean) {
  type Placed = Holder & { id: string; worktreePath: string }
  // A path outside every checkout still gets an entry, without `release`, so that `moveAll` can
  // find a root for it later.
  const held = new Map<string, { worktreePath: string; root: string; release?: () => void }>()

  function release(id: string) {
    held.get(id)?.release?.()
    held.delete(id)
  }

  function place(holders: readonly { id: string; worktreePath: string }[]) {
    let rootOf: ((path: string) => string) | undefined
    for (const { id, worktreePath } of holders) {
      // The resolver is made at the first holder and shared by the rest of the loop; with nothing
      // to place, it is not made at all.
      const root = (rootOf ??= resolveCheckoutRoots())(worktreePath)
      const before = held.get(id)
      if (before?.root === root) before.worktreePath = worktreePath
      else {
        release(id)
        held.set(id, { worktreePath, root, release: root ? hold(root) : undefined })
      }
    }
  }

  function judge(holders: readonly Placed[]) {
    for (const holder of holders) if (!counts(holder)) release(holder.id)
    place(holders.filter((holder) => counts(holder) && held.get(holder.id)?.worktreePath !== holder.worktreePath))
  }

  return {
    judge,
    judgeAll: (holders: readonly Placed[]) => {
      const listed = new Set(holders.map(({ id }) => id))
      for (const id of held.keys()) if (!listed.has(id)) release(id)
      judge(holders)
    },
    // The entries are copied first, because `place` deletes and sets keys of `held` while it runs.
    moveAll: () => place(Array.from(held, ([id, { worktreePath }]) => ({ id, worktreePath }))),
  }
}
