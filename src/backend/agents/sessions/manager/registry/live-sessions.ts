import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SessionFailure } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'

export interface LiveSessionKinds {
  acp: AcpAgentSession
  terminal: TerminalAgentSession
}
export type LiveSession = LiveSessionKinds[SessionStrategy]

/** What a kind of sessions can do and others can't. A fact that a kind doesn't name is unknown. */
export type SessionCapability = 'emptySendFlushesQueue'

/** One stop of one session. */
export interface StopContext {
  /** Cancels a running turn first, and gives the agent time to end by itself. */
  grace: boolean
  /** Resolves when someone no longer wants to wait. */
  hurried: Promise<void>
  /** The session is to end; otherwise it only sleeps or moves. */
  deliberate: boolean
  keepsQueue: boolean
  /** The fence of the session, held for this stop. */
  fence: symbol
  forceRequested(): boolean
}

/** What can be done with every live session, whatever its kind. */
export interface LiveKindOperations<Session> {
  capabilities: Readonly<Partial<Record<SessionCapability, boolean>>>
  /** Stops the session. False when another object took it over meanwhile. */
  stop(session: Session, context: StopContext): Promise<boolean>
  /** Ends the process and what ties it to its Orbiter. */
  teardown(session: Session, reason: 'stop' | 'relaunch'): Promise<void>
  /** Why the last turn has failed, as long as the session rests on that. */
  turnFailure(session: Session): SessionFailure | undefined
  landedQuietly(session: Session): boolean
  conversationId(session: Session): string | undefined
  toCore(session: Session): SessionRecord
  markRead(session: Session): void
  markUnread(session: Session): void
  wakeForInbox(session: Session): Promise<string>
  inboxWakeInFlight(session: Session): boolean
}

export type LiveKindTables = { [Kind in SessionStrategy]: LiveKindOperations<LiveSessionKinds[Kind]> }

type Bound<Operation> = Operation extends (session: never, ...args: infer Args) => infer Answer
  ? (...args: Args) => Answer
  : Operation

/** A live session with the operations of its kind. */
export type LiveSessionEntry = { kind: SessionStrategy; session: LiveSession } & {
  [Name in keyof LiveKindOperations<LiveSession>]: Bound<LiveKindOperations<LiveSession>[Name]>
}

/** The sessions of one kind within the registry; like a `Map` of them, in the order of their start. */
export interface LiveKindMap<Session> extends Iterable<[string, Session]> {
  get(id: string): Session | undefined
  has(id: string): boolean
  /** Adds a session, in place of whatever the id had, of either kind. */
  set(id: string, session: Session): this
  /** Removes a session, if it is of this kind. */
  delete(id: string): boolean
  clear(): void
  readonly size: number
  entries(): IterableIterator<[string, Session]>
  keys(): IterableIterator<string>
  values(): IterableIterator<Session>
  forEach(callback: (session: Session, id: string, map: LiveKindMap<Session>) => void): void
}

/** Every live session by its id. */
export interface LiveSessionRegistry {
  has(id: string): boolean
  get(id: string): LiveSessionEntry | undefined
  /** The session; fails when it isn't live. */
  require(id: string): LiveSessionEntry
  kindOf(id: string): SessionStrategy | undefined
  values(): LiveSession[]
  /** @uncalled */
  can(id: string, capability: SessionCapability): boolean
  lacks(id: string, capability: SessionCapability): boolean
  /** Notes that the object makes room for another one: what it still reports of its state counts for nothing. */
  markReplaced(session: LiveSession): void
  isReplaced(session: LiveSession): boolean
  readonly acp: LiveKindMap<AcpAgentSession>
  readonly terminal: LiveKindMap<TerminalAgentSession>
}

/** Makes the registry. The tables are read at each use, since their functions need the registry themselves. */
export function createLiveSessions(getTables: () => LiveKindTables): LiveSessionRegistry {
  const store = new Map<string, LiveSessionEntry>()
  const replaced = new WeakSet<LiveSession>()

  const register =
    <Kind extends SessionStrategy>(kind: Kind) =>
    (session: LiveSessionKinds[Kind]) =>
      bindEntry(kind, session, getTables()[kind] as LiveKindOperations<LiveSessionKinds[Kind]>)

  return {
    has: (id) => store.has(id),
    get: (id) => store.get(id),
    require(id) {
      const entry = store.get(id)
      if (!entry) throw new Error(`No session: ${id}`)
      return entry
    },
    kindOf: (id) => store.get(id)?.kind,
    values: () => [...store.values()].map(({ session }) => session),
    can: (id, capability) => store.get(id)?.capabilities[capability] === true,
    lacks: (id, capability) => store.get(id)?.capabilities[capability] === false,
    markReplaced: (session) => void replaced.add(session),
    isReplaced: (session) => replaced.has(session),
    acp: createKindMap(store, 'acp', register('acp')),
    terminal: createKindMap(store, 'terminal', register('terminal')),
  }
}

function bindEntry<Session extends LiveSession>(
  kind: SessionStrategy,
  session: Session,
  operations: LiveKindOperations<Session>,
): LiveSessionEntry {
  return {
    kind,
    session,
    capabilities: operations.capabilities,
    stop: (context) => operations.stop(session, context),
    teardown: (reason) => operations.teardown(session, reason),
    turnFailure: () => operations.turnFailure(session),
    landedQuietly: () => operations.landedQuietly(session),
    conversationId: () => operations.conversationId(session),
    toCore: () => operations.toCore(session),
    markRead: () => operations.markRead(session),
    markUnread: () => operations.markUnread(session),
    wakeForInbox: () => operations.wakeForInbox(session),
    inboxWakeInFlight: () => operations.inboxWakeInFlight(session),
  }
}

function createKindMap<Kind extends SessionStrategy>(
  store: Map<string, LiveSessionEntry>,
  kind: Kind,
  register: (session: LiveSessionKinds[Kind]) => LiveSessionEntry,
): LiveKindMap<LiveSessionKinds[Kind]> {
  type Session = LiveSessionKinds[Kind]

  function* entries(): Generator<[string, Session], undefined> {
    for (const [id, entry] of store) if (entry.kind === kind) yield [id, entry.session as Session]
    return undefined
  }
  function* pick<Index extends 0 | 1>(index: Index): Generator<[string, Session][Index], undefined> {
    for (const entry of entries()) yield entry[index]
    return undefined
  }
  const get = (id: string) => {
    const entry = store.get(id)
    return entry?.kind === kind ? (entry.session as Session) : undefined
  }

  const map: LiveKindMap<Session> = {
    get,
    has: (id) => get(id) !== undefined,
    set(id, session) {
      store.set(id, register(session))
      return map
    },
    delete: (id) => get(id) !== undefined && store.delete(id),
    clear() {
      for (const id of pick(0)) store.delete(id)
    },
    get size() {
      return [...entries()].length
    },
    entries,
    keys: () => pick(0),
    values: () => pick(1),
    forEach(callback) {
      for (const [id, session] of entries()) callback(session, id, map)
    },
    [Symbol.iterator]: entries,
  }
  return map
}
