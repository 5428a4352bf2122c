/** Tells from a program's output alone whether it is at work. */
export interface OutputActivityTimers {
  noteOutput(sessionId: string): void
  /** Takes a session for active and past its start, because it is known to be at work. */
  resume(sessionId: string): void
  /**
   * Takes the silence of a session for one during its start. Its next silence then counts as the first one, also if
   * this one goes on.
   */
  restart(sessionId: string): void
  release(sessionId: string): void
}

export function createOutputActivityTimers({
  readyAfterMs,
  idleAfterMs,
  now = () => performance.now(),
  onActive,
  onIdle,
}: {
  /** How long a session must be silent to count as idle for the first time. */
  readyAfterMs: number
  idleAfterMs: number
  now?: () => number
  onActive: (sessionId: string) => void
  onIdle: (sessionId: string) => void
}): OutputActivityTimers {
  const active = new Map<string, { lastOutputAt: number; timer: NodeJS.Timeout }>()
  const ready = new Set<string>()

  const quietMsOf = (id: string) => (ready.has(id) ? idleAfterMs : readyAfterMs)
  const wait = (id: string, ms: number) => setTimeout(() => look(id), ms).unref()

  function look(id: string) {
    const spell = active.get(id)!
    const remainingMs = quietMsOf(id) - (now() - spell.lastOutputAt)
    if (remainingMs > 0) return void (spell.timer = wait(id, remainingMs))
    active.delete(id)
    ready.add(id)
    onIdle(id)
  }

  /** Notes output. True when a spell of activity begins. */
  function touch(id: string): boolean {
    const spell = active.get(id)
    if (spell) spell.lastOutputAt = now()
    else active.set(id, { lastOutputAt: now(), timer: wait(id, quietMsOf(id)) })
    return !spell
  }

  return {
    noteOutput(id) {
      if (touch(id)) onActive(id)
    },
    resume(id) {
      ready.add(id)
      touch(id)
    },
    restart(id) {
      ready.delete(id)
      const spell = active.get(id)
      clearTimeout(spell?.timer)
      active.set(id, { lastOutputAt: spell?.lastOutputAt ?? now(), timer: wait(id, readyAfterMs) })
    },
    release(id) {
      clearTimeout(active.get(id)?.timer)
      active.delete(id)
      ready.delete(id)
    },
  }
}
