/** A correction that the person made. */
export interface Observation {
  /** The comparison key of the term. */
  key: string
  term: string
  heard: string
  heardKey: string
}

/**
 * Remembers corrections that were made once: only the second time do they count, since once may be a change of mind.
 * They are forgotten when the page closes.
 */
export function createPendingConfirmations(capacity = 200) {
  const pending = new Map<string, Observation>()
  let generation = 0
  const idOf = ({ key, heardKey }: Observation) => JSON.stringify([key, heardKey])
  const dropWhere = (isMeant: (observation: Observation) => boolean) => {
    for (const [id, observation] of pending) if (isMeant(observation)) pending.delete(id)
  }
  return {
    /** Answers whether the same correction was made before, and remembers it if not. */
    confirm(observation: Observation): boolean {
      if (pending.delete(idOf(observation))) return true
      dropWhere(({ heardKey }) => heardKey === observation.heardKey)
      pending.set(idOf(observation), observation)
      for (const oldest of pending.keys()) {
        if (pending.size <= capacity) break
        pending.delete(oldest)
      }
      return false
    },
    forgetTerm(key: string): void {
      dropWhere((observation) => observation.key === key)
      generation++
    },
    clear(): void {
      pending.clear()
      generation++
    },
    /** Grows with each reset. Learning that began under an earlier number must drop its result. */
    generation: () => generation,
  }
}
