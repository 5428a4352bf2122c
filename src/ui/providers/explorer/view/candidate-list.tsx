/*
 * Draws candidates in a scrolling box, putting only those near the visible part into the page, and
 * asks for more once the last one is drawn. `CandidateList` gets its rows from the parent and the
 * keys of linked items from the panel context, and hands each drawn row to `CandidateRow`. The
 * virtualizer measures the box through a ref and says which indexes to draw and how far down each
 * one sits.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useEffect, useRef, type ReactNode } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { moveFocusByArrow } from '#ui/components/primitives/layers/focusable.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ExplorerCandidate } from '../candidate.ts'
import { CandidateRow } from './candidate-row.tsx'
import styles from './explorer.module.css'
import { useExplorerPanel } from './panel-context.ts'

/** As `.rowFrame` is high. */
const rowHeightPx = 52

interface CandidateListProps {
  rows: readonly ExplorerCandidate[]
  /** Reads more, where there is more. */
  readMore: (() => void) | undefined
  isReading: boolean
  /** Below the rows. */
  children?: ReactNode
}

/** The rows are drawn as they come into sight, and read as their end does. */
export function CandidateList({ rows, readMore, isReading, children }: CandidateListProps) {
  const t = useTranslation()
  const { heldKeys, kind, text } = useExplorerPanel()
  const box = useRef<HTMLDivElement>(null)
  // A new search text brings other rows, so the list goes back to its top. Without this the old
  // scroll offset would stay.
  useEffect(() => {
    box.current?.scrollTo({ top: 0 })
  }, [text])
  // oxlint-disable-next-line react/incompatible-library -- no React compiler is configured
  const { getTotalSize, getVirtualItems } = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeightPx,
    // A key from the candidate, not from the index, keeps a row's element with its item when rows
    // are put in before it.
    getItemKey: (index) => rows[index]!.key,
    overscan: 8,
  })
  const drawn = getVirtualItems()
  // With 40 rows this holds once index 39 is drawn, which the overscan brings about up to 8 rows
  // before it is in sight. With no rows it is -1 >= -1, so an empty list counts as being at its
  // end too.
  const isAtEnd = (drawn.at(-1)?.index ?? -1) >= rows.length - 1
  // `isReading` is a dependency so that the end of one read starts the next while the last row is
  // still drawn.
  useEffect(() => {
    if (isAtEnd && !isReading) readMore?.()
  }, [isAtEnd, isReading, readMore])
  return (
    <div
      ref={box}
      role="group"
      aria-label={t(
        kind === 'issue'
          ? 'taskDetail.addDialog.provider.listIssues'
          : 'taskDetail.addDialog.provider.listPullRequests',
      )}
      className={styles.list}
      onKeyDown={(event) => moveFocusByArrow(event.currentTarget, event, 'y')}
    >
      <div className={styles.rows} style={{ height: getTotalSize() }}>
        {drawn.map(({ index, key, start }) => {
          const row = rows[index]!
          return (
            <div key={key} className={styles.slot} style={{ transform: `translateY(${start}px)` }}>
              <CandidateRow candidate={row} held={heldKeys.has(linkUrlKey(row.url, row.kind))} />
            </div>
          )
        })}
      </div>
      {isReading && rows.length > 0 && <LoadingStatus label={t('taskDetail.addDialog.provider.loading')} />}
      {children}
    </div>
  )
}
