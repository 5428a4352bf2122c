/*
 * Turns the promises of saves into one status that listeners can follow. Each tracked save takes a
 * new `generation`, and a save whose number is out of date no longer touches the status. A single
 * timer first delays `saving`, so that quick saves don't flash, and later takes `saved` back to
 * `idle`.
 */
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { readStyleDurationMs } from '../primitives/style-duration.ts'

export type SaveStatus = { state: 'idle' | 'saving' | 'saved' } | { state: 'failed'; error: string | null }

export interface SaveStatusStore {
  /** Answers whether the save succeeded, and never rejects. Only the newest save changes the status. */
  readonly track: (save: Promise<unknown>) => Promise<boolean>
  readonly getSnapshot: () => SaveStatus
  readonly subscribe: (listener: () => void) => () => void
  readonly reset: () => void
}

export interface SaveStatusOptions {
  /** The save failed after its indicator went away. */
  onLateFailure?: (reason: string | null) => void
}

const idle: SaveStatus = { state: 'idle' }
const saving: SaveStatus = { state: 'saving' }
const saved: SaveStatus = { state: 'saved' }

export function createSaveStatusStore({ onLateFailure }: SaveStatusOptions = {}): SaveStatusStore {
  const listeners = new ListenerSet<void>()
  let status = idle
  let generation = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function set(next: SaveStatus) {
    // Clearing comes before the comparison, so a pending change is dropped even if the status
    // stays the same. A new timer must therefore be started after `set`.
    clearTimeout(timer)
    if (next === status) return
    status = next
    listeners.call()
  }

  function reset() {
    generation += 1
    set(idle)
  }

  return {
    async track(save) {
      const own = (generation += 1)
      const wasShown = listeners.size > 0
      // A visible `saving` carries over to the next save; an older result is cleared at once.
      set(status === saving ? saving : idle)
      timer = setTimeout(() => set(saving), readStyleDurationMs('--delay-pending', 400))
      try {
        await save
      } catch (err) {
        if (own !== generation) return false
        const reason = saveFailureReason(err)
        if (listeners.size > 0) set({ state: 'failed', error: reason })
        else {
          reset()
          // A save that nobody was watching when it began is not reported here; its caller still
          // gets false.
          if (wasShown) onLateFailure?.(reason)
        }
        return false
      }
      if (own === generation) {
        set(saved)
        timer = setTimeout(() => set(idle), readStyleDurationMs('--duration-saved', 2000))
      }
      return true
    },
    getSnapshot: () => status,
    subscribe(listener) {
      const remove = listeners.add(listener)
      return () => {
        remove()
        // A failure lasts until the last listener leaves. A running save goes on, so that it can
        // still fail late.
        if (listeners.size === 0 && status.state === 'failed') reset()
      }
    },
    reset,
  }
}

export function saveFailureReason(err: unknown): string | null {
  const text = err instanceof Error ? err.message : err
  return (typeof text === 'string' && text.trim()) || null
}
