/** A correction that the person made. */
export interface Observation {
  /** Of the term. */
  key: string
  term: string
  heard: string
  heardKey: string
}

/** A correction counts only when it was made twice: once may be a change of mind. Forgotten when the page closes. */
export function createPendingConfirmations(capacity = 200) {
  const pending = new Map<string, Observation>()
  let generation = 0
  const idOf = ({ key, heardKey }: Observation) => JSON.stringify([key, heardKey])
  const dropWhere = (isMeant: (observation: Observation) => boolean) => {
    for (const [id, observation] of pending) if (isMeant(observation)) pending.delete(id)
  }
  return {
    /** Whether it was made before. */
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
    /** Higher after each reset: work that began before it is to be thrown away. */
    generation: () => generation,
  }
}
