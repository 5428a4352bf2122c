import { useCallback, useState } from 'react'
import { readStoredLayout, storeLayout } from './stored-layout.ts'

export interface PersistedWidth {
  /** Null for the view's default width. */
  px: number | null
  /** Shows a width without storing it, during a drag. */
  preview: (px: number) => void
  commit: (px: number) => void
  reset: () => void
}

/** `bound` is the least width: a stored one below it is raised to it. */
export function usePersistedWidth(key: string, bound: number): PersistedWidth {
  const [shown, setShown] = useState(() => ({ key, px: readWidth(key, bound) }))
  if (shown.key !== key) setShown({ key, px: readWidth(key, bound) })

  const store = useCallback(
    (px: number | null) => {
      storeLayout(key, px)
      setShown({ key, px })
    },
    [key],
  )
  return {
    px: shown.px,
    preview: useCallback((px) => setShown({ key, px }), [key]),
    commit: store,
    reset: useCallback(() => store(null), [store]),
  }
}

function readWidth(key: string, bound: number): number | null {
  const px = Number(readStoredLayout(key))
  return Number.isFinite(px) && px > 0 ? Math.max(px, bound) : null
}
