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

/** Rows beyond the visible ones are drawn this far, so that a turn of the wheel meets no gap. */
const drawDistancePx = 800
/** A row that was looked for shows what came before it, too. */
const startOffsetPx = 96
/** Of a row that nobody has seen yet. */
const estimatedRowPx = 72

export interface TranscriptListProps extends ScrollerEvents {
  entries: readonly ListEntry[]
  /** The list follows its end while more arrives there. Off for a stretch of older history. */
  followsEnd: boolean
  place: ReadingPlace
  /** An update at which the list opens for who has read none of its rows yet. */
  anchorSeq: number | null
  /** Brings a row into sight, once. */
  start?: TranscriptStart | null
  onStartApplied?: () => void
}

/** The rows of a transcript, of which only those around the visible ones are drawn. `ListEdgesContext` adds to them. */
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
  /** Already the first rows that are drawn are the right ones. */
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
    // A banner that has come leaves the first row in sight.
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

  // As long as this function lives, the library keeps the heights of its rows, and with them the whole list.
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

/** In pixels. A new line shows in the room at the end at once, and the view follows after it. */
const roomAround = { paddingTop: 12, paddingBottom: 32 }

const typeOf = ({ type }: ListEntry) => type

/** A page that was out of sight may have missed how far it was scrolled, or how large it is. */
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
    // It begins with the size that the list was drawn for.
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
