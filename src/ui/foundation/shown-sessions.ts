/*
 * Counts for each session how many of its views are on screen, so a session open in two places
 * stays listed until the last one goes. The hook adds and takes away in one shared page value,
 * which the two exports below read.
 */
import { use, useEffect } from 'react'
import { KeptViewContext, whileShown } from './kept-view.ts'
import { createPageValue, usePageValue } from './page-value.ts'

/** How many views of each session are on screen, also while the person looks at another window. */
const views = createPageValue<ReadonlyMap<string, number>>(new Map())

/**
 * A count of 2 drops to 1 and keeps its key; at 0 the key goes, which both reads rely on.
 */
function countView(sessionId: string, change: 1 | -1): void {
  const next = new Map(views.read())
  const count = (next.get(sessionId) ?? 0) + change
  if (count > 0) next.set(sessionId, count)
  else next.delete(sessionId)
  views.set(next)
}

export function useNoteShownSession(sessionId: string, isShown: boolean): void {
  const view = use(KeptViewContext)
  useEffect(() => {
    if (!isShown) return
    return whileShown(view, () => {
      countView(sessionId, 1)
      return () => countView(sessionId, -1)
    })
  }, [sessionId, isShown, view])
}

export const isSessionShown = (sessionId: string): boolean => views.read().has(sessionId)

export const useShownSessionIds = (): string[] => [...usePageValue(views).keys()]
