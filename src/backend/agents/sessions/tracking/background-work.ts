import type { BackgroundTask } from '#common/session/record.ts'
import {
  nativeHookRunKey,
  reduceNativeHookRun,
  type NativeHookRun,
  type NativeHookRunChange,
  type NativeHookRunEvent,
  type NativeHookRuns,
} from './native-hook-runs.ts'

/**
 * `holding`: a finished turn isn't over before this work is. `detached`: the work goes on while the session rests.
 * `teammate`: like `holding`, except while the teammate is idle.
 */
export type BackgroundWorkRole = 'holding' | 'detached' | 'teammate'

/** Work that an agent's host reports as running beside its turn. */
export interface BackgroundWorkEntry {
  taskId: string
  role: BackgroundWorkRole
  /** Whether an agent does the work. */
  agent: boolean
  /** Whether the work belongs to the host's own household, so that it neither holds a turn nor counts as work. */
  ambient: boolean
  description: string
}

/** The background work as it is stored for the next back end. */
export interface BackgroundWorkSnapshot {
  backgroundTasks: BackgroundTask[]
  holdingIds: string[]
  unreadHeld: boolean
}

/** Which members of an agent's team wait for something to do. */
export interface IdleTeammates {
  readonly size: number
  settle(previous: readonly BackgroundWorkEntry[], current: readonly BackgroundWorkEntry[]): void
  clear(): void
}

const noIdleTeammates: IdleTeammates = { size: 0, settle: () => {}, clear: () => {} }

export interface BackgroundWorkOptions {
  /** How long it stays known that a task has left the census. */
  endedRetentionMs?: number
  /** After this time without a report, a child agent program counts as gone. */
  childSilenceMs?: number
  idleTeammates?: IdleTeammates
  /** Called when the answers of `backgroundTasks`, `heldCount` or `hasChildRuns` have changed. */
  onChange: () => void
}

const defaultChildSilenceMs = 30 * 60_000

/** What an agent left running: the census of its host, shells that its tool calls started, and agent programs of its own. */
export class BackgroundWorkTracker {
  readonly #options: BackgroundWorkOptions
  readonly #idleTeammates: IdleTeammates
  #census = new Map<string, BackgroundWorkEntry>()
  /** Tasks that have ended for certain. A census that was taken before may still list them. */
  readonly #tombstones = new Set<string>()
  readonly #censusEndedAt = new Map<string, number>()
  /** The descriptions of shells, by task id. */
  #shells = new Map<string, string>()
  readonly #childRuns: NativeHookRuns = new Map()
  #unreadHeld = false
  #published = ''

  constructor(options: BackgroundWorkOptions) {
    this.#options = options
    this.#idleTeammates = options.idleTeammates ?? noIdleTeammates
    this.#published = this.#publishedState()
  }

  get census(): ReadonlyMap<string, BackgroundWorkEntry> {
    return this.#census
  }

  /** When tasks left the census, in milliseconds, by task id. */
  get censusEndedAt(): ReadonlyMap<string, number> {
    return this.#censusEndedAt
  }

  /** Restores stored work. Answers whether the news of a finished turn was held back. */
  restore(
    { backgroundTasks, holdingIds, unreadHeld }: BackgroundWorkSnapshot,
    { processExited = false } = {},
  ): boolean {
    this.#census.clear()
    this.#idleTeammates.clear()
    if (!processExited) {
      for (const { taskId, description } of backgroundTasks) {
        this.#census.set(taskId, { taskId, role: 'detached', agent: false, ambient: false, description })
      }
      for (const taskId of holdingIds) {
        this.#census.set(taskId, { taskId, role: 'holding', agent: true, ambient: false, description: '' })
      }
    }
    this.#unreadHeld = unreadHeld
    this.#publish()
    return unreadHeld
  }

  snapshot(): BackgroundWorkSnapshot {
    const holding = this.#census.values().filter(holdsTurn)
    const holdingIds = holding.map(({ taskId }) => taskId).toArray()
    return { backgroundTasks: this.backgroundTasks(), holdingIds, unreadHeld: this.#unreadHeld }
  }

  replaceCensus(entries: readonly BackgroundWorkEntry[], now: number): void {
    const previous = this.#census
    const current = entries.filter(({ taskId }) => !this.#tombstones.has(taskId))
    this.#census = new Map(current.map((entry) => [entry.taskId, entry]))
    for (const taskId of previous.keys()) if (!this.#census.has(taskId)) this.#censusEndedAt.set(taskId, now)
    for (const taskId of this.#census.keys()) this.#censusEndedAt.delete(taskId)
    this.#idleTeammates.settle([...previous.values()], current)
    for (const [taskId, endedAt] of this.#censusEndedAt) {
      if (now - endedAt > (this.#options.endedRetentionMs ?? 0)) this.#censusEndedAt.delete(taskId)
    }
    for (const taskId of this.#shells.keys()) {
      const entry = this.#census.get(taskId)
      if (entry) this.#shells.set(taskId, entry.description)
    }
    this.#publish()
  }

  censusLists(taskId: string): boolean {
    return this.#census.has(taskId)
  }

  /** Sets which shells the session's tool calls left running. Those that are no longer named are forgotten. */
  claimShells(tasks: readonly BackgroundTask[]): void {
    this.#shells = new Map(
      tasks
        .filter(({ taskId }) => !this.#tombstones.has(taskId))
        .map(({ taskId, description }) => [taskId, this.#shells.get(taskId) || description]),
    )
    this.#publish()
  }

  /** Notes that the task has ended for certain. It doesn't come back, whatever the host still lists. */
  taskEnded(taskId: string, now = Date.now()): void {
    this.#tombstones.add(taskId)
    if (this.#census.delete(taskId)) this.#censusEndedAt.set(taskId, now)
    this.reapShell(taskId)
  }

  /** Forgets a shell of which nothing was heard for too long. If the host lists it again, it is back. */
  reapShell(taskId: string): void {
    this.#shells.delete(taskId)
    this.#publish()
  }

  /** Forgets the census, because a new host process knows nothing of what the one before it ran. */
  hostProcessStarted(): void {
    this.#census.clear()
    this.#tombstones.clear()
    this.#censusEndedAt.clear()
    this.#idleTeammates.clear()
    this.#publish()
  }

  /** The work that goes on while the session rests, for its record. */
  backgroundTasks(): BackgroundTask[] {
    const tasks = new Map(this.#shells)
    for (const { taskId, role, ambient, description } of this.#census.values()) {
      if (role === 'detached' && !ambient) tasks.set(taskId, description)
      else tasks.delete(taskId)
    }
    return [...tasks].map(([taskId, description]) => ({ taskId, description }))
  }

  /** Whether something goes on that doesn't keep the session busy. */
  detached(): boolean {
    return this.backgroundTasks().length > 0
  }

  /** How much work keeps a finished turn from ending. */
  heldCount(): number {
    const holding = this.#census.values().filter(holdsTurn).toArray()
    const teammates = holding.filter(({ role }) => role === 'teammate').length
    const busyChildren = this.#childRuns
      .values()
      .filter(({ busy }) => busy)
      .toArray()
    return holding.length - Math.min(teammates, this.#idleTeammates.size) + busyChildren.length
  }

  /** Whether a stop of the agent now would cost work that holds its turn. */
  workAtRisk(): boolean {
    return this.heldCount() > 0
  }

  applyChildHook(
    child: { adapterId: string; adapterName: string },
    event: NativeHookRunEvent,
    now: number,
  ): NativeHookRunChange {
    const change = reduceNativeHookRun(this.#childRuns, child, event, now)
    this.#publish()
    return change
  }

  hasChildRuns(): boolean {
    return this.#childRuns.size > 0
  }

  /** The run of a child program, by its `nativeHookRunKey`. */
  childRun(key: string): NativeHookRun | undefined {
    return this.#childRuns.get(key)
  }

  endChildRun(key: string): NativeHookRun | undefined {
    const run = this.#childRuns.get(key)
    this.#childRuns.delete(key)
    this.#publish()
    return run
  }

  /** Removes the child programs that went silent, and answers them. */
  reapSilentChildRuns(now: number, awakeSince = 0): NativeHookRun[] {
    const silenceMs = this.#options.childSilenceMs ?? defaultChildSilenceMs
    const silent = [...this.#childRuns.values()].filter(
      ({ lastSeenAt }) => now - Math.max(lastSeenAt, awakeSince) >= silenceMs,
    )
    for (const { adapterId, conversationId } of silent) {
      this.#childRuns.delete(nativeHookRunKey(adapterId, conversationId))
    }
    this.#publish()
    return silent
  }

  /**
   * Holds back that the session has news, because work of the same turn still goes on. It is marked as unread once that
   * has ended.
   */
  holdUnread(): void {
    this.#unreadHeld = true
  }

  get unreadHeld(): boolean {
    return this.#unreadHeld
  }

  /** Ends that hold. Answers whether there was one. */
  endUnreadHold(): boolean {
    const wasHeld = this.#unreadHeld
    this.#unreadHeld = false
    return wasHeld
  }

  /** Forgets all work, because the agent is gone. */
  reset(): void {
    this.#shells.clear()
    this.#childRuns.clear()
    this.#unreadHeld = false
    this.hostProcessStarted()
  }

  #publishedState(): string {
    return JSON.stringify([this.backgroundTasks(), this.heldCount(), this.hasChildRuns()])
  }

  #publish(): void {
    const state = this.#publishedState()
    if (state === this.#published) return
    this.#published = state
    this.#options.onChange()
  }
}

function holdsTurn({ role, ambient }: BackgroundWorkEntry): boolean {
  return role !== 'detached' && !ambient
}
