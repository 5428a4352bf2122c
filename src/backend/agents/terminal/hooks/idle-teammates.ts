import type { BackgroundWorkEntry } from '#backend/agents/sessions/tracking/background-work.ts'

const everyTeammate = '*'

/** Which members of an agent's team wait for something to do. The `note` and `wake` methods answer whether that changed. */
export class IdleTeammates {
  /** The names of the teammates that wait, by their ids, oldest first. */
  readonly #names = new Map<string, string | undefined>()
  readonly #active = new Set<string>()

  get size(): number {
    return this.#active.size > 0 ? 0 : this.#names.size
  }

  noteIdle(id: string, name: string | undefined): boolean {
    const wasActive = this.#active.delete(id)
    if (this.#names.has(id) && this.#names.get(id) === name) return wasActive
    this.#names.set(id, name)
    return true
  }

  wake(id: string): boolean {
    const changed = this.#names.delete(id) || !this.#active.has(id)
    this.#active.add(id)
    return changed
  }

  noteEnded(id: string): boolean {
    return this.#active.delete(id)
  }

  /** Notes that a message was sent to `target`. A teammate whose name is unknown may be the one. */
  wakeNamed(target: string): boolean {
    const before = this.#names.size
    for (const [id, name] of this.#names) {
      if (target === everyTeammate || name === undefined || name === target || id === target) this.#names.delete(id)
    }
    return this.#names.size < before
  }

  evict(count: number): void {
    for (const id of this.#names.keys().take(count).toArray()) this.#names.delete(id)
  }

  settle(previous: readonly BackgroundWorkEntry[], current: readonly BackgroundWorkEntry[]): void {
    const remaining = new Set(current.map(({ taskId }) => taskId))
    this.evict(previous.filter((entry) => isTeammate(entry) && !remaining.has(entry.taskId)).length)
    if (this.#names.size > current.filter(isTeammate).length) this.#names.clear()
    if (!current.some(({ agent }) => agent)) this.#active.clear()
  }

  clear(): void {
    this.#names.clear()
    this.#active.clear()
  }
}

const isTeammate = ({ role }: BackgroundWorkEntry) => role === 'teammate'
