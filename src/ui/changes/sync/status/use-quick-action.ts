/*
 * Tracks small actions by id, from loading to an outcome that fades back to idle after a moment.
 * Different ids can run side by side, each with its own state and timer.
 */
import { useCallback, useEffect, useRef, useState } from 'react'

export type QuickActionState = 'idle' | 'loading' | 'success' | 'error'

/** How long an action shows how it went. */
const outcomeShownMs = 1500

export interface QuickActions<Id extends string> {
  stateOf: (id: Id) => QuickActionState
  /** Settles when it is over, whatever came of it. */
  run: (id: Id, action: () => Promise<unknown>) => Promise<void>
  busy: boolean
}

/** The progress of small actions, each by its id. */
export function useQuickActions<Id extends string>(onError: (id: Id, cause: unknown) => void) {
  const [states, setStates] = useState<ReadonlyMap<Id, QuickActionState>>(new Map())
  const timers = useRef(new Map<Id, ReturnType<typeof setTimeout>>())
  const report = useRef(onError)
  // Keeps the newest handler within reach of `run`, whose identity doesn't change. Without `void`
  // the effect would return the handler, and React would call it as a cleanup.
  useEffect(() => void (report.current = onError))
  useEffect(() => {
    const armed = timers.current
    return () => armed.forEach(clearTimeout)
  }, [])

  const run = useCallback(async (id: Id, action: () => Promise<unknown>): Promise<void> => {
    const set = (state: QuickActionState) => setStates((before) => new Map(before).set(id, state))
    // An earlier outcome's timer would otherwise set this new run to idle.
    clearTimeout(timers.current.get(id))
    set('loading')
    try {
      await action()
      set('success')
    } catch (err) {
      set('error')
      report.current(id, err)
    }
    // An overlapping run of the same id may have armed a timer meanwhile.
    clearTimeout(timers.current.get(id))
    timers.current.set(
      id,
      setTimeout(() => set('idle'), outcomeShownMs),
    )
  }, [])
  return {
    run,
    stateOf: (id: Id): QuickActionState => states.get(id) ?? 'idle',
    busy: [...states.values()].includes('loading'),
  } satisfies QuickActions<Id>
}
