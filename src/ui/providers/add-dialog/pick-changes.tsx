import { createContext, use, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'

/** How much a section of the dialog has picked and not yet saved. */
export interface PickCounts {
  adds: number
  removes: number
}

interface PickHandle {
  apply: () => void
  discard: () => void
}

export interface PickChangeRegistry {
  /** Answers how to take the section out again. */
  register: (key: string, handle: PickHandle) => () => void
  report: (key: string, counts: PickCounts) => void
}

/** Where the sections of a dialog report to. */
export const PickChangesContext = createContext<PickChangeRegistry | null>(null)

/** Everything that the sections of a dialog have picked, to be saved or discarded together. */
export function usePickChangeRegistry() {
  const [changes, setChanges] = useState<ReadonlyMap<string, PickCounts>>(new Map())
  const [handles] = useState(() => new Set<PickHandle>())
  const registry = useMemo<PickChangeRegistry>(
    () => ({
      register(key, handle) {
        handles.add(handle)
        return () => {
          handles.delete(handle)
          setChanges((before) => {
            if (!before.has(key)) return before
            const others = new Map(before)
            others.delete(key)
            return others
          })
        }
      },
      report: (key, counts) =>
        setChanges((before) => {
          const { adds, removes } = before.get(key) ?? { adds: 0, removes: 0 }
          return adds === counts.adds && removes === counts.removes ? before : new Map(before).set(key, counts)
        }),
    }),
    [handles],
  )
  return {
    ...registry,
    /** For `PickChangesContext`. */
    registry,
    /** The changes, by the keys of the sections. */
    changes,
    applyAll: () => handles.forEach(({ apply }) => apply()),
    discardAll: () => handles.forEach(({ discard }) => discard()),
  }
}

/** Lets the dialog around this section save or discard what is picked here. */
export function useRegisterPickChanges(
  key: string,
  { adds, removes }: PickCounts,
  apply: () => void,
  discard: () => void,
): void {
  const registry = use(PickChangesContext)
  const latest = useRef({ apply, discard })
  useLayoutEffect(() => {
    latest.current = { apply, discard }
  })
  useEffect(
    () =>
      registry?.register(key, {
        apply: () => latest.current.apply(),
        discard: () => latest.current.discard(),
      }),
    [registry, key],
  )
  useEffect(() => registry?.report(key, { adds, removes }), [registry, key, adds, removes])
}
