import { LegendList, type LegendListRef, type LegendListRenderItemProps } from '@legendapp/list/react'
import { memo, useCallback, useContext, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { QuotableMessage } from '#ui/session/transcript/quotes/quotable-message.tsx'
import { EntryRow } from '../entry-row.tsx'
import type { ListEntry } from '../entries/list-entries.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import { ListFooter, ListHeader } from './list-edges.tsx'
import { readerAnchors } from './reader-anchors.ts'
import { ScrollTargetContext } from './scroll-target.ts'
import type { ScrollPosition } from './scroll-view.ts'
import { TranscriptListGate } from './transcript-list-gate.tsx'
import styles from './transcript-list.module.css'
import { TranscriptRow } from './transcript-row.tsx'
import {
  createTranscriptScroller,
  type PositionMemory,
  type ScrollerEvents,
  type TranscriptScroller,
} from './transcript-scroller.ts'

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
  /** The session whose reader comes back to where they were, when there is no `positionMemory`. */
  anchorKey?: string
  positionMemory?: PositionMemory | undefined
  /** Brings a row into sight, once. */
  start?: TranscriptStart | null
  onStartApplied?: () => void
}

/** A row that somebody opened from a search or a link. */
export interface TranscriptStart {
  /** What they searched for. */
  query: string
  /** An update that the row holds; null when nobody knows which. */
  anchorSeq: number | null
}

/** The rows of a transcript, of which only those around the visible ones are drawn. `ListEdgesContext` adds to them. */
export const TranscriptList = memo(function TranscriptList(props: TranscriptListProps) {
  return <TranscriptListGate>{(onLoaded) => <MountedList {...props} onLoaded={onLoaded} />}</TranscriptListGate>
})

function MountedList({
  entries,
  followsEnd,
  anchorKey,
  positionMemory,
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
  const latest = useRef({ positionMemory, onVisibleRangeChange, onNearEndChange })
  useLayoutEffect(() => {
    latest.current = { positionMemory, onVisibleRangeChange, onNearEndChange }
  })

  const startRowId = start ? findRowOfUpdate(entries, start.anchorSeq) : undefined
  const findPosition = (): ScrollPosition => {
    if (startRowId !== undefined) return { rowId: startRowId, viewOffset: startOffsetPx }
    const position = positionMemory ? positionMemory.read() : anchorKey && readerAnchors.get(anchorKey)
    if (!position || position === 'end') return 'end'
    return entries.some(({ id }) => id === position.rowId) ? position : 'end'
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
      { anchorKey, memory: () => latest.current.positionMemory, events: () => latest.current },
    )
    setScroller(created)
    const unbind = target?.bind(created)
    return () => {
      unbind?.()
      created.dispose()
    }
  }, [anchorKey, target])

  const memoryKey = positionMemory?.key ?? anchorKey
  useLayoutEffect(() => scroller?.setFollowMode(followsEnd), [scroller, followsEnd])
  useLayoutEffect(() => {
    scroller?.restore(findPosition())
    // oxlint-disable-next-line react/exhaustive-deps -- it is read once, when there is another place to come back to
  }, [scroller, memoryKey])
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

/** The row that an update went into: the last one that had begun by then. */
export function findRowOfUpdate(entries: readonly ListEntry[], seq: number | null): string | undefined {
  if (seq === null) return undefined
  return entries.findLast((entry, index) => {
    // A reply knows only the update that it ends with. It begins after the row before.
    const before = entry.type === 'assistant' ? seqOf(entries[index - 1]) : undefined
    return (before === undefined ? (seqOf(entry) ?? Infinity) : before + 1) <= seq
  })?.id
}

function seqOf(entry: ListEntry | undefined): number | undefined {
  if (!entry || entry.type === 'loading') return undefined
  return entry.type === 'tool_cluster' ? entry.calls[0]?.sourceSeq : entry.sourceSeq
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
  const observer = new ResizeObserver(() => {
    flushSync(() => {})
    recheck()
  })
  observer.observe(element)
  return () => {
    controller.abort()
    observer.disconnect()
  }
}
