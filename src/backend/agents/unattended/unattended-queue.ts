/**
 * What lets an agent go on although nobody is there to see it, in the order in which it begins: a word of the person, a prompt of
 * another agent, news, the reset of a usage limit, and the run of an automation.
 */
const kindsInOrder = ['action', 'prompt', 'wake', 'reset', 'automation'] as const

export interface UnattendedWork {
  /** Identifies the work: the same id waits only once. */
  id: string
  kind: (typeof kindsInOrder)[number]
}

/**
 * Keeps the agents that start by themselves to a number that the machine can bear. What waits is stored by whoever asks, such as
 * an unread inbox or a queued run, and so are the agents at work known there; after a restart all ask again.
 */
export interface UnattendedQueue {
  /**
   * Asks for a place. False while all are taken: the work is then in line, and `onTurn` is called when it may ask
   * again.
   */
  enter(work: UnattendedWork, onTurn: () => unknown): boolean
  /** Takes the work out of the queue, because it needs no place any more. */
  leave(id: string): void
  /** Why the work waits, for the person. */
  waitsFor(id: string): string | undefined
  /**
   * Counts the agents that a starter names as at work, also one that is only beginning. An agent that waits for a
   * person, or for another agent, must not be named: it would keep out what it waits for. The result ends this.
   */
  follow(listAtWork: () => Iterable<string>): () => void
  /** Looks for free places, because an agent may have come to rest. */
  look(): void
}

export const maxUnattendedAgents = 8

/**
 * How many places long turns must leave free that nobody waits for. Otherwise an agent that others wait for would stand
 * in line behind them.
 */
const keptFree: Partial<Record<UnattendedWork['kind'], number>> = { reset: 2, automation: 2 }

interface Waiting extends UnattendedWork {
  onTurn: () => unknown
  /** The work was told that it may begin, and has not asked again yet. */
  isCalled: boolean
}

export function createUnattendedQueue({
  background,
  maxAgents = maxUnattendedAgents,
}: {
  /** Aborted when the back end ends: the agents that it lets go of then make room for nobody. */
  background: AbortSignal
  maxAgents?: number
}): UnattendedQueue {
  const sources = new Set<() => Iterable<string>>()
  const waiting = new Map<string, Waiting>()

  const countFree = () => maxAgents - new Set(sources.values().flatMap((listAtWork) => [...listAtWork()])).size
  const roomFor = ({ kind }: UnattendedWork, free: number) => free - (keptFree[kind] ?? 0)
  const line = () => kindsInOrder.flatMap((kind) => [...waiting.values()].filter((work) => work.kind === kind))

  async function call(work: Waiting): Promise<void> {
    work.isCalled = true
    try {
      await work.onTurn()
    } finally {
      // Something else has seen to it meanwhile.
      if (work.isCalled && waiting.get(work.id) === work) {
        waiting.delete(work.id)
        look()
      }
    }
  }

  function look(): void {
    if (waiting.size === 0 || background.aborted) return
    const free = countFree()
    const called = line().filter((work, index) => index < roomFor(work, free) && !work.isCalled)
    for (const work of called) void call(work)
  }

  return {
    look,
    enter({ id, kind }, onTurn) {
      const known = waiting.get(id)
      const work = Object.assign(known ?? { id }, { kind, onTurn, isCalled: false }) as Waiting
      waiting.set(id, work)
      const mayBegin = !background.aborted && line().indexOf(work) < roomFor(work, countFree())
      if (mayBegin) waiting.delete(id)
      // The work before this may have no use for a free place at the moment.
      else queueMicrotask(look)
      return mayBegin
    },
    leave: (id) => void waiting.delete(id),
    waitsFor: (id) =>
      waiting.has(id)
        ? 'As many agents are at work by themselves as may be at a time. It starts when one of them is done.'
        : undefined,
    follow(listAtWork) {
      sources.add(listAtWork)
      return () => void sources.delete(listAtWork)
    },
  }
}
