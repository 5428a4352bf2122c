import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import { createKeyedRunQueue, type KeyedRunQueue } from './run-queue.ts'

/** What can be under way for a session, with what others may read of it. */
export interface OperationExtras {
  /** The whole start of a new session, from its request on. `spawn` is only the launch of a chat's agent. */
  start: { request: StartSessionRequest }
  /**
   * The check whether an agent may start: its place first, then its account and the agent itself. Prompts wait for
   * that. `goOn` is called when a person wants the agent.
   */
  admission: { stop(): void; goOn(): void; obstacles: readonly LaunchObstacle[] } | undefined
  spawn: undefined
  /** The session's agent has outlived the last back end and is about to be found again. */
  reattach: undefined
  /** Stands beside an admission that may take hours, so that nothing else waits for it. */
  'launch-wait': undefined
  reconnect: undefined
  /** A reconnect that was asked for and may still wait for its turn. */
  'reconnect-request': undefined
  stop: { hurry(): void }
  /** Stands beside a `stop` that only puts the session to sleep. */
  sleep: undefined
  terminate: undefined
  archive: undefined
  delete: { attachmentRoot?: string }
  restart: undefined
  fork: undefined
  /** A prompt is being prepared for its session. */
  'prompt-admission': undefined
  /** The agent is being pointed at its inbox. */
  'inbox-delivery': undefined
  /** The person has asked the agent to read its inbox. */
  'inbox-read': undefined
  'account-move': { accountId: string | null }
  /** The chat's agent is started anew for changed MCP servers as soon as it rests. */
  'mcp-reset': { session: object; isRerunWanted: boolean }
}
export type OperationKind = keyof OperationExtras

/** Jobs of one session that must not overlap. */
export type GateJob = 'reconnect' | 'restart' | 'move'

/**
 * All that is under way for sessions, so that operations which wait can see each other. After every wait ask `owns` and
 * `isDeleted` before going on: the session may be another one's by then. Work inside of `gate` must not wait for the
 * gate, nor for a `reconnect-request` that may wait there.
 */
export interface SessionOperationRegistry {
  /**
   * Notes an operation; whoever waits for it gets `completion`. The result ends the record, and answers false when a
   * later operation of the kind has taken its place.
   */
  track<Kind extends OperationKind>(
    id: string,
    kind: Kind,
    completion: Promise<unknown>,
    extra?: OperationExtras[Kind],
  ): () => boolean
  /** Notes an operation that others see but never wait for. */
  begin<Kind extends OperationKind>(id: string, kind: Kind, extra?: OperationExtras[Kind]): () => boolean
  /** The operation under way, if there is one. Its outcome comes to whoever waits for it, a failure too. */
  pending(id: string, kind: OperationKind): Promise<unknown> | undefined
  has(id: string, kind: OperationKind): boolean
  extra<Kind extends OperationKind>(id: string, kind: Kind): OperationExtras[Kind] | undefined
  sessionsWith(kind: OperationKind): string[]
  drop(id: string, kind: OperationKind): void
  /** Resolves when none of these operations is under way any more, however they ended. */
  whenSettled(id: string, kinds: readonly OperationKind[]): Promise<void>
  /** Waits for the outcome, but not for an agent that can't start for long: then the answer is `launch-wait`. */
  unlessItWaits<T>(id: string, outcome: Promise<T>): Promise<T | 'launch-wait'>

  /** Whether the object is the session's live one. */
  owns(id: string, session: object): boolean
  isDeleted(id: string): boolean
  markDeleted(id: string): void
  unmarkDeleted(id: string): void

  /** While anybody holds the fence, the session is neither reconnected nor started again. */
  readonly fence: SessionFence
  readonly gate: KeyedRunQueue<GateJob>

  requestStop(id: string): void
  /** Begins to watch for stops: the result tells whether one was asked for since. */
  watchStops(id: string): StopWatch

  /** Begins the shutdown: from here on nothing is started. */
  beginShutdown(): void
  readonly isShuttingDown: boolean
}

export interface SessionFence {
  hold(id: string, token: symbol): void
  release(id: string, token: symbol): void
  has(id: string): boolean
  clear(id: string): void
}

export interface StopWatch {
  stopped(): boolean
  release(): void
}

interface Operation {
  completion?: Promise<unknown>
  extra?: unknown
  /** Resolves when the record goes, however the operation ended. */
  gone: PromiseWithResolvers<void>
}

export function createSessionOperations({
  findLive,
}: {
  findLive: (id: string) => object | undefined
}): SessionOperationRegistry {
  const operations = new Map<OperationKind, Map<string, Operation>>()
  const deleted = new Set<string>()
  const stopWatches = new Map<string, Set<{ stopped: boolean }>>()
  const waitWatches = new Map<string, Set<(waits: 'launch-wait') => void>>()
  let isShuttingDown = false

  const find = (id: string, kind: OperationKind) => operations.get(kind)?.get(id)

  function remove(id: string, kind: OperationKind): void {
    const ofKind = operations.get(kind)
    ofKind?.get(id)?.gone.resolve()
    ofKind?.delete(id)
  }

  function record(id: string, kind: OperationKind, operation: Omit<Operation, 'gone'>): () => boolean {
    remove(id, kind)
    const entry: Operation = { ...operation, gone: Promise.withResolvers() }
    const ofKind = operations.get(kind) ?? new Map<string, Operation>()
    operations.set(kind, ofKind.set(id, entry))
    if (kind === 'launch-wait') waitWatches.get(id)?.forEach((tell) => tell('launch-wait'))
    return () => {
      const isCurrent = find(id, kind) === entry
      if (isCurrent) remove(id, kind)
      return isCurrent
    }
  }

  return {
    track: (id, kind, completion, extra) => record(id, kind, { completion, extra }),
    begin: (id, kind, extra) => record(id, kind, { extra }),
    pending: (id, kind) => find(id, kind)?.completion,
    has: (id, kind) => find(id, kind) !== undefined,
    extra: <Kind extends OperationKind>(id: string, kind: Kind) => find(id, kind)?.extra as OperationExtras[Kind],
    sessionsWith: (kind) => [...(operations.get(kind)?.keys() ?? [])],
    drop: remove,
    async whenSettled(id, kinds) {
      const current = () => kinds.flatMap((kind) => find(id, kind) ?? [])
      for (let waiting = current(); waiting.length > 0; waiting = current()) {
        await Promise.all(waiting.map(({ gone }) => gone.promise))
      }
    },
    async unlessItWaits(id, outcome) {
      const waits = Promise.withResolvers<'launch-wait'>()
      if (find(id, 'launch-wait')) waits.resolve('launch-wait')
      const watches = waitWatches.get(id) ?? new Set()
      waitWatches.set(id, watches.add(waits.resolve))
      try {
        return await Promise.race([outcome, waits.promise])
      } finally {
        watches.delete(waits.resolve)
        if (watches.size === 0 && waitWatches.get(id) === watches) waitWatches.delete(id)
      }
    },

    owns: (id, session) => findLive(id) === session,
    isDeleted: (id) => deleted.has(id),
    markDeleted: (id) => void deleted.add(id),
    unmarkDeleted: (id) => void deleted.delete(id),

    beginShutdown() {
      isShuttingDown = true
      for (const { extra } of operations.get('admission')?.values() ?? [])
        (extra as OperationExtras['admission'])?.stop()
    },
    get isShuttingDown() {
      return isShuttingDown
    },

    fence: createFence(),
    gate: createKeyedRunQueue(),

    requestStop(id) {
      for (const watch of stopWatches.get(id) ?? []) watch.stopped = true
    },
    watchStops(id) {
      const watch = { stopped: false }
      const watches = stopWatches.get(id) ?? new Set()
      stopWatches.set(id, watches.add(watch))
      return {
        stopped: () => watch.stopped,
        release() {
          watches.delete(watch)
          if (watches.size === 0 && stopWatches.get(id) === watches) stopWatches.delete(id)
        },
      }
    },
  }
}

function createFence(): SessionFence {
  const tokens = new Map<string, Set<symbol>>()
  return {
    hold: (id, token) => void tokens.set(id, (tokens.get(id) ?? new Set()).add(token)),
    release(id, token) {
      const held = tokens.get(id)
      held?.delete(token)
      if (held?.size === 0) tokens.delete(id)
    },
    has: (id) => tokens.has(id),
    clear: (id) => void tokens.delete(id),
  }
}
