import type { ResourceStateChange, ResourceStateOutcome } from '#common/tasks/resource-changes.ts'
import type { BindingState } from '#common/tasks/task-resources.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'

/** How long a removal can be undone, and a resource that was archived be brought back from where it was. */
export const undoWindowMs = 8_000
/** The back end lets go of a removal that no page has renewed for two minutes. */
const renewIntervalMs = 30_000

export type HeldState = 'removed' | 'archived'

/** The time in which one resource can still be brought back. Times are those of `Date.now()`. */
export interface UndoCountdown {
  /** Another one for each countdown that begins, so that its ring begins anew. */
  countdown: number
  armedAt: number
  windowMs: number
  /** The countdown stands still since then. */
  pausedAt: number | null
  held: boolean
}

export interface HeldChanges {
  /** The time that is left to take a change back, by the ids of the resources. */
  countdowns: ReadonlyMap<string, UndoCountdown>
  /** What the last change did, to be told with an offer to undo it. */
  notice: { change: number; ids: readonly string[]; state: HeldState } | null
}

export interface ResourceStateCalls {
  setState(ids: string[], state: ResourceStateChange): Promise<ResourceStateOutcome>
  renew(ids: string[]): Promise<unknown>
  finalize(ids: string[]): Promise<unknown>
}

interface Change {
  id: number
  state: HeldState
  /** What can still be brought back, and whether the list has shown it as changed yet. */
  resources: Map<string, { seen: boolean }>
  armedAt: number
  /** Null while time runs. */
  pausedAt: number | null
  timer?: ReturnType<typeof setTimeout> | undefined
}

type ListedResource = { id: string; bindingState: BindingState }

export interface HeldChangeOperations {
  /** Removes or archives, and leaves time to undo it. */
  start: (ids: readonly string[], state: HeldState) => Promise<ResourceStateOutcome>
  /** Changes at once, with no time to undo it. */
  apply: (ids: readonly string[], state: ResourceStateChange) => Promise<ResourceStateOutcome>
  /** Brings back what the change with this number took away; without one, the change of the notice. */
  undo: (change?: number) => Promise<ResourceStateOutcome | undefined>
  /** Puts the notice away. The change goes on. */
  dismiss: () => void
  pause: () => void
  resume: () => void
  /** Carries every removal out now. */
  flush: () => Promise<void>
}

export interface HeldChangeMachine extends HeldChangeOperations, Pick<PageValue<HeldChanges>, 'read' | 'subscribe'> {
  /** From now on the changes are made with these. */
  connect: (calls: ResourceStateCalls) => void
  /** The resources as they are now: what was restored elsewhere is no longer held here. */
  follow: (resources: readonly ListedResource[]) => void
}

const noChanges: HeldChanges = { countdowns: new Map(), notice: null }
let lastChange = 0

/** Holds removals back for a while. If the page ends in that time, the back end carries them out. */
export function createHeldChanges(calls: ResourceStateCalls): HeldChangeMachine {
  const state = createPageValue(noChanges)
  const changes = new Map<number, Change>()
  let renewal: ReturnType<typeof setInterval> | undefined
  let noticed: number | undefined
  let isPaused = false

  function show(): void {
    const countdowns = new Map<string, UndoCountdown>()
    for (const { armedAt, id: countdown, pausedAt, resources } of changes.values()) {
      const entry = { countdown, armedAt, windowMs: undoWindowMs, pausedAt, held: pausedAt !== null }
      for (const id of resources.keys()) countdowns.set(id, entry)
    }
    const last = noticed === undefined ? undefined : changes.get(noticed)
    const notice = last ? { change: last.id, ids: [...last.resources.keys()], state: last.state } : null
    state.set(changes.size === 0 ? noChanges : { countdowns, notice })
    const isHolding = removing().length > 0
    if (isHolding) renewal ??= setInterval(renew, renewIntervalMs)
    else {
      clearInterval(renewal)
      renewal = undefined
    }
  }

  const removing = (): string[] =>
    [...changes.values()].flatMap((change) => (change.state === 'removed' ? [...change.resources.keys()] : []))
  const renew = () => logFailure('holding removals back', calls.renew(removing()))

  /** Whoever takes a change decides what becomes of it; its countdown can't do so any more. */
  function take(id: number): Change | undefined {
    const change = changes.get(id)
    clearTimeout(change?.timer)
    changes.delete(id)
    return change
  }

  function run(change: Change): void {
    clearTimeout(change.timer)
    if (change.pausedAt !== null) return
    const left = change.armedAt + undoWindowMs - Date.now()
    change.timer = setTimeout(() => void end(change.id).catch(() => {}), Math.max(0, left))
  }

  /** A refused removal was told of by its request, and the back end tries it again. */
  async function end(id: number): Promise<void> {
    const change = take(id)
    show()
    if (change?.state === 'removed') await calls.finalize([...change.resources.keys()])
  }

  return {
    read: state.read,
    subscribe: state.subscribe,
    connect(next) {
      calls = next
    },
    async start(ids, target) {
      const outcome = await calls.setState([...ids], target === 'removed' ? 'removing' : target)
      if (outcome.applied.length === 0) return outcome
      const now = Date.now()
      const change: Change = {
        id: ++lastChange,
        state: target,
        resources: new Map(outcome.applied.map((id) => [id, { seen: false }])),
        armedAt: now,
        pausedAt: isPaused ? now : null,
      }
      changes.set(change.id, change)
      noticed = change.id
      run(change)
      show()
      return outcome
    },
    apply: (ids, target) => calls.setState([...ids], target),
    async undo(id = noticed) {
      const change = id === undefined ? undefined : take(id)
      if (!change) return undefined
      show()
      try {
        return await calls.setState([...change.resources.keys()], 'live')
      } catch (err) {
        // It is still to be had back, and gets its whole time again.
        const now = Date.now()
        changes.set(change.id, { ...change, armedAt: now, pausedAt: isPaused ? now : null })
        run(changes.get(change.id)!)
        show()
        throw err
      }
    },
    dismiss() {
      noticed = undefined
      show()
    },
    pause() {
      if (isPaused) return
      isPaused = true
      const now = Date.now()
      for (const change of changes.values()) {
        change.pausedAt = now
        run(change)
      }
      show()
    },
    resume() {
      if (!isPaused) return
      isPaused = false
      const now = Date.now()
      for (const change of changes.values()) {
        change.armedAt += now - (change.pausedAt ?? now)
        change.pausedAt = null
        run(change)
      }
      show()
    },
    async flush() {
      await Promise.allSettled([...changes.keys()].map(end))
    },
    follow(resources) {
      if (changes.size === 0) return
      const states = new Map(resources.map(({ bindingState, id }) => [id, bindingState]))
      let hasChanged = false
      for (const change of changes.values()) {
        for (const [id, resource] of change.resources) {
          const now = states.get(id)
          if (now && now !== 'live') resource.seen = true
          // A list that was read before the change still has the resource as it was.
          else if (resource.seen) hasChanged = change.resources.delete(id)
        }
        if (change.resources.size === 0) take(change.id)
      }
      if (hasChanged) show()
    },
  }
}
