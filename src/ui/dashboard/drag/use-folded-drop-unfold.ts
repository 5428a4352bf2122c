import { useEffect, useEffectEvent, useRef } from 'react'

const restMs = 500

interface FoldedDropOptions {
  /** None while nothing is dragged. */
  draggedIds: readonly string[] | undefined
  /** The folded column under the cards, if it takes them. */
  overColumn: string | null
  /** Whether one of the tasks stands in a column. */
  landedIn: (column: string, taskIds: readonly string[]) => boolean
  unfold: (column: string) => void
}

/** A folded column on which cards rest for a moment, and are dropped, unfolds to show them. */
export function useFoldedDropUnfold({ draggedIds, overColumn, landedIn, unfold }: FoldedDropOptions): void {
  const pending = useRef<{ column: string; taskIds: readonly string[] }>(null)
  useEffect(() => {
    if (!draggedIds) return
    pending.current = null
    if (overColumn === null) return
    const timer = setTimeout(() => (pending.current = { column: overColumn, taskIds: draggedIds }), restMs)
    return () => clearTimeout(timer)
  }, [draggedIds, overColumn])
  const isDragging = draggedIds !== undefined
  const finish = useEffectEvent(() => {
    const waiting = pending.current
    pending.current = null
    if (waiting && landedIn(waiting.column, waiting.taskIds)) unfold(waiting.column)
  })
  useEffect(() => {
    if (!isDragging) finish()
  }, [isDragging])
}
