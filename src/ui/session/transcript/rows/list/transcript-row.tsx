import { useLayoutEffect, useRef, type ReactNode } from 'react'
import type { ListEntry } from '../entries/list-entries.ts'
import { lockUntilLoaded, observeRowSizes, releaseRow } from './row-sizes.ts'
import { rowAttribute } from './scroll-view.ts'
import styles from './transcript-list.module.css'

interface TranscriptRowProps {
  entry: ListEntry
  /** The height that a row had when it was last drawn. */
  knownHeight: (rowId: string) => number | undefined
  children: ReactNode
}

/** A row, centred and limited to the width of conversations. */
export function TranscriptRow({ entry, knownHeight, children }: TranscriptRowProps) {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const row = ref.current
    if (!row) return
    const stopObserving = observeRowSizes(row)
    const unlock = lockUntilLoaded(row, () => knownHeight(entry.id))
    return () => {
      stopObserving()
      unlock()
    }
  }, [entry.id, knownHeight])
  useLayoutEffect(() => {
    const row = ref.current
    // A changed entry may need less room than the height that was kept for it.
    return () => {
      if (row) releaseRow(row)
    }
  }, [entry])
  return (
    <div ref={ref} {...{ [rowAttribute]: entry.id }} data-kind={entry.type} className={styles.row}>
      <div className={styles.column}>{children}</div>
    </div>
  )
}
