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
 * `holding`: a finished turn isn't over before this work is. `detached`: it goes on while the session rests.
 * `teammate`: holds like `holding`, except while the teammate is idle.
 */
export type BackgroundWorkRole = 'holding' | 'detached' | 'teammate'

/** Work that an agent's host reports as running beside its turn. */
export interface BackgroundWorkEntry {
  taskId: string
  role: BackgroundWorkRole
  /** An agent does it. */
  agent: boolean
  /** It belongs to the host's own household, so it neither holds a turn nor counts as work. */
  ambient: boolean
  description: string
}

/** What survives a restart of the back end. */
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
  /** Child agent programs that report nothing for this long are let go. */
  childSilenceMs?: number
  idleTeammates?: IdleTeammates
  /** What `backgroundTasks`, `heldCount` or `hasChildRuns` answer has changed. */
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
  /** Descriptions by task id. */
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

  /** Milliseconds, by task id. */
  get censusEndedAt(): ReadonlyMap<string, number> {
    return this.#censusEndedAt
  }

  /** Answers whether the news of a finished turn was held back. */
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

  /** Tells which shells the session's tool calls left running. Those that it names no longer are forgotten. */
  claimShells(tasks: readonly BackgroundTask[]): void {
    this.#shells = new Map(
      tasks
        .filter(({ taskId }) => !this.#tombstones.has(taskId))
        .map(({ taskId, description }) => [taskId, this.#shells.get(taskId) || description]),
    )
    this.#publish()
  }

  /** The task has ended for certain; it doesn't come back, whatever the host still lists. */
  taskEnded(taskId: string, now = Date.now()): void {
    this.#tombstones.add(taskId)
    if (this.#census.delete(taskId)) this.#censusEndedAt.set(taskId, now)
    this.reapShell(taskId)
  }

  /** Nothing was heard of the shell for too long. Should the host list it again, it is back. */
  reapShell(taskId: string): void {
    this.#shells.delete(taskId)
    this.#publish()
  }

  /** A new host process knows nothing of what the one before it ran. */
  hostProcessStarted(): void {
    this.#census.clear()
    this.#tombstones.clear()
    this.#censusEndedAt.clear()
    this.#idleTeammates.clear()
    this.#publish()
  }

  /** Work that goes on while the session rests, for its record. */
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

  /** How much work keeps a finished turn from landing. */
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

  /** By `nativeHookRunKey`. */
  childRun(key: string): NativeHookRun | undefined {
    return this.#childRuns.get(key)
  }

  endChildRun(key: string): NativeHookRun | undefined {
    const run = this.#childRuns.get(key)
    this.#childRuns.delete(key)
    this.#publish()
    return run
  }

  /** Lets go of the child programs that went silent, and answers them. */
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

  /** The session has news, but work of the same turn still goes on: it is told as unread once that has ended. */
  holdUnread(): void {
    this.#unreadHeld = true
  }

  get unreadHeld(): boolean {
    return this.#unreadHeld
  }

  /** Answers whether there was a hold. */
  endUnreadHold(): boolean {
    const wasHeld = this.#unreadHeld
    this.#unreadHeld = false
    return wasHeld
  }

  /** The agent is gone, and all of its work with it. */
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
