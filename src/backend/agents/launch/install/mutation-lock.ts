import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

export interface MutationHolder {
  operation: 'install' | 'upgrade'
  adapterId: AgentAdapterId
}

export class AdapterMutationCancelledError extends Error {
  override name = 'AdapterMutationCancelledError'
}

/** Makes installs and upgrades run one at a time: package managers break each other's work. */
export class AdapterMutationLock {
  /** Whoever holds the lock, and behind them those who wait. */
  readonly #line: { holder: MutationHolder; admit: () => void }[] = []

  /** Waits for the lock, and answers what releases it. `onWait` learns who is ahead. */
  async acquire(
    holder: MutationHolder,
    { signal, onWait }: { signal?: AbortSignal; onWait?: (ahead: MutationHolder) => void } = {},
  ): Promise<() => void> {
    if (signal?.aborted) throw new AdapterMutationCancelledError()
    const line = this.#line
    if (line[0]) onWait?.(line[0].holder)
    const turn = Promise.withResolvers<void>()
    const place = { holder: { ...holder }, admit: turn.resolve }
    const leave = () => {
      if (line.includes(place)) line.splice(line.indexOf(place), 1)
      line[0]?.admit()
    }
    const abort = () => turn.reject(new AdapterMutationCancelledError())
    line.push(place)
    line[0]!.admit()
    signal?.addEventListener('abort', abort)
    try {
      await turn.promise
      return leave
    } catch (err) {
      leave()
      throw err
    } finally {
      signal?.removeEventListener('abort', abort)
    }
  }
}
