import { LegendList, type LegendListRef, type LegendListRenderItemProps } from '@legendapp/list/react'
import { memo, useCallback, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { QuotableMessage } from '#ui/session/transcript/quotes/quotable-message.tsx'
import { EntryRow } from '../entry-row.tsx'
import type { ReadingPlace, TranscriptStart } from '#ui/session/transcript/reading/reading-place.ts'
import { findRowAgain, findRowOfUpdate } from '../entries/find-row.ts'
import type { ListEntry } from '../entries/list-entries.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import { ListFooter, ListHeader } from './list-edges.tsx'
import { ScrollTargetContext } from './scroll-target.ts'
import type { ScrollPosition } from './scroll-view.ts'
import { TranscriptListGate } from './transcript-list-gate.tsx'
import styles from './transcript-list.module.css'
import { TranscriptRow } from './transcript-row.tsx'
import { createTranscriptScroller, type ScrollerEvents, type TranscriptScroller } from './transcript-scroller.ts'

/** How far beyond the visible rows others are drawn, so that a turn of the wheel shows no gap. */
const drawDistancePx = 800
/** The distance from the view's top at which a searched row is placed, so that what comes before it is visible too. */
const startOffsetPx = 96
/** The assumed height of a row that wasn't drawn yet. */
const estimatedRowPx = 72

export interface TranscriptListProps extends ScrollerEvents {
  entries: readonly ListEntry[]
  /** The list follows its end while rows are added there. False for a part of the older history. */
  followsEnd: boolean
  place: ReadingPlace
  /** The number of the update at which the list opens, when the person has read none of its rows yet. */
  anchorSeq: number | null
  /** A row to which the list scrolls once. */
  start?: TranscriptStart | null
  onStartApplied?: () => void
}

/**
 * The virtual list of a transcript's rows: only those around the visible ones are drawn. `ListEdgesContext` adds what
 * stands above and below them.
 */
export const TranscriptList = memo(function TranscriptList(props: TranscriptListProps) {
  return <TranscriptListGate>{(onLoaded) => <MountedList {...props} onLoaded={onLoaded} />}</TranscriptListGate>
})

function MountedList({
  entries,
  followsEnd,
  place,
  anchorSeq,
  start,
  onStartApplied,
  onLoaded,
  onVisibleRangeChange,
  onNearEndChange,
}: TranscriptListProps & { onLoaded: () => void }) {
  const t = useTranslation()
  const list = useRef<LegendListRef>(null)
  const [scroller, setScroller] = useState<TranscriptScroller | null>(null)
  const target = useContext(ScrollTargetContext)
  const latest = useRef({ place, onVisibleRangeChange, onNearEndChange })
  useLayoutEffect(() => {
    latest.current = { place, onVisibleRangeChange, onNearEndChange }
  })

  const startRowId = start ? findRowOfUpdate(entries, start.anchorSeq) : undefined
  const findPosition = (): ScrollPosition => {
    const left = startRowId === undefined ? place.read() : null
    if (left && left !== 'end') {
      const row = findRowAgain(entries, left.rowId)
      if (row) return { rowId: row.id, viewOffset: left.viewOffset }
    }
    const rowId = startRowId ?? findRowOfUpdate(entries, anchorSeq)
    return rowId === undefined ? 'end' : { rowId, viewOffset: startOffsetPx }
  }
  /** Where the list opens, so that the first drawn rows are the right ones. */
  const [opening] = useState(() => {
    const position = findPosition()
    if (position === 'end') return { initialScrollAtEnd: true }
    const index = entries.findIndex(({ id }) => id === position.rowId)
    return { initialScrollIndex: { index, viewOffset: position.viewOffset } }
  })

  useLayoutEffect(() => {
    const element = list.current?.getScrollableNode()
    if (!list.current || !element) return
    const created = createTranscriptScroller(
      { element, list: list.current },
      { place: () => latest.current.place, events: () => latest.current },
    )
    setScroller(created)
    const unbind = target?.bind(created)
    return () => {
      unbind?.()
      created.dispose()
    }
  }, [target])

  useLayoutEffect(() => scroller?.setFollowMode(followsEnd), [scroller, followsEnd])
  useLayoutEffect(() => {
    if (!scroller) return
    const position = findPosition()
    const rise = target?.takeRise() ?? 0
    if (position === 'end') return scroller.restore(position)
    const { rowId, viewOffset } = position
    // A banner that has appeared above must not push the first row out of sight.
    scroller.restore({ rowId, viewOffset: Math.max(viewOffset + rise, Math.min(viewOffset, 0)) })
    // oxlint-disable-next-line react/exhaustive-deps -- it is read once, when there is another place to come back to
  }, [scroller, place.key])
  useLayoutEffect(() => {
    if (!scroller || !start) return
    if (startRowId !== undefined) scroller.restore({ rowId: startRowId, viewOffset: startOffsetPx })
    onStartApplied?.()
  }, [scroller, start, startRowId, onStartApplied])
  useLayoutEffect(() => scroller?.itemsChanged(), [scroller, entries])
  useEffect(() => (scroller ? watchForStaleRows(scroller.getScrollNode()) : undefined), [scroller])

  // Made anew for each list: as long as this function lives, the library keeps the heights of the rows, and with them
  // the whole list.
  const idOf = useCallback(({ id }: ListEntry) => id, [])
  const knownHeight = useCallback((rowId: string) => list.current?.getState().sizes.get(rowId), [])
  const renderRow = useCallback(
    ({ item }: LegendListRenderItemProps<ListEntry>) => (
      <TranscriptRow entry={item} knownHeight={knownHeight}>
        <QuotableRow entry={item} />
      </TranscriptRow>
    ),
    [knownHeight],
  )
  return (
    <LegendList
      ref={list}
      data={entries}
      renderItem={renderRow}
      keyExtractor={idOf}
      getItemType={typeOf}
      estimatedItemSize={estimatedRowPx}
      drawDistance={drawDistancePx}
      maintainVisibleContentPosition
      {...opening}
      ListHeaderComponent={ListHeader}
      ListFooterComponent={ListFooter}
      onLoad={onLoaded}
      className={styles.list}
      contentContainerStyle={roomAround}
      tabIndex={0}
      role="region"
      aria-label={t('chat.transcript.label')}
    />
  )
}

function QuotableRow({ entry }: { entry: ListEntry }) {
  const { onQuote } = useTranscriptScope()
  return (
    <QuotableMessage messageId={entry.id} onQuote={onQuote}>
      <EntryRow entry={entry} />
    </QuotableMessage>
  )
}

/**
 * The padding around the rows, in pixels. At the end it leaves room for a new line, which is visible before the view
 * has followed.
 */
const roomAround = { paddingTop: 12, paddingBottom: 32 }

const typeOf = ({ type }: ListEntry) => type

/**
 * Makes the list check its rows when the page comes back into sight, where it may have missed changes of its scroll
 * position or size.
 */
function watchForStaleRows(element: HTMLElement | null): (() => void) | undefined {
  if (!element) return undefined
  const recheck = () => void element.dispatchEvent(new Event('scroll'))
  const controller = new AbortController()
  const { signal } = controller
  element.addEventListener('pointerenter', recheck, { signal })
  window.addEventListener('focus', recheck, { signal })
  document.addEventListener('visibilitychange', recheck, { signal })
  let isFirst = true
  const observer = new ResizeObserver(() => {
    // The observer's first call reports the size for which the list was drawn.
    if (isFirst) return void (isFirst = false)
    flushSync(() => {})
    recheck()
  })
  observer.observe(element)
  return () => {
    controller.abort()
    observer.disconnect()
  }
}
