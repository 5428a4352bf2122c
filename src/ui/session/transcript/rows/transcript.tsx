import { useMemo, useState, type ReactNode } from 'react'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import { latestTurnMarkers } from '../stream/turn-markers.ts'
import { EntryRow, RowComponentsContext } from './entry-row.tsx'
import { createOpenStates } from './open-states.ts'
import { rowComponents } from './row-components.ts'
import { ScrollControlsContext, type ScrollControls } from './scroll-controls.ts'
import type { TranscriptRows } from './transcript-rows.ts'
import { TranscriptScopeContext, type TranscriptScope } from './transcript-scope.ts'

/** A place in a transcript: its end, or a row and how far its top lies below the top of what is visible. */
export type ScrollPosition = 'end' | { rowId: string; viewOffset: number }

/** Where a view was scrolled to, for when it comes back. */
export interface PositionMemory {
  /** Another key is another place to remember. */
  key: string
  read(): ScrollPosition | null
  write(position: ScrollPosition): void
}

/**
 * Around everything of one session's view that moves its transcript or asks where it is: `useScrollControls()`.
 */
export function TranscriptView({ children }: { children: ReactNode }) {
  const [controls] = useState<ScrollControls>(() => ({
    holdFirstVisibleRow: () => () => {},
    getScrollNode: () => null,
    scrollToIndex: () => {},
    scrollToBottom: () => {},
    isAtEnd: () => true,
    onAtEndChanged: () => () => {},
  }))
  return <ScrollControlsContext value={controls}>{children}</ScrollControlsContext>
}

export interface TranscriptProps extends Pick<TranscriptScope, 'editOfferOf' | 'copyTextOf'> {
  sessionId: string
  transcript: TranscriptViewModel
  rows: TranscriptRows
  /** The agent is at work on its turn. */
  turnActive: boolean
  /** The session's history is being read for the first time. */
  loading?: boolean
  /** Stands there while the conversation has no row, such as `TranscriptEmptyState`. */
  emptyState?: ReactNode
  /** They scroll with the rows, above the first and below the last one. */
  header?: ReactNode
  footer?: ReactNode
  positionMemory?: PositionMemory
  /** The rows on screen, by their indexes in `rows.entries`. Nothing is visible while `end` is below `start`. */
  onVisibleRangeChange?: (start: number, end: number) => void
}

/**
 * The conversation of one session, filling its container:
 *
 *   const transcript = useSessionTranscript(sessionId)
 *   const rows = useTranscriptRows(transcript)
 *   <TranscriptView>
 *     <Transcript sessionId={sessionId} transcript={transcript} rows={rows} turnActive={…} emptyState={…} />
 *     <Composer />
 *   </TranscriptView>
 */
export function Transcript({
  sessionId,
  rows: { entries, subagentChildren },
  transcript: { messages },
  turnActive,
  header,
  footer,
  emptyState,
  editOfferOf,
  copyTextOf,
}: TranscriptProps) {
  const [openStates] = useState(createOpenStates)
  const markers = useMemo(
    () => latestTurnMarkers(messages, { turnActive, continuing: turnActive }),
    [messages, turnActive],
  )
  const scope = useMemo<TranscriptScope>(
    () => ({ sessionId, turnActive, markers, subagentChildren, openStates, editOfferOf, copyTextOf }),
    [sessionId, turnActive, markers, subagentChildren, openStates, editOfferOf, copyTextOf],
  )
  return (
    <RowComponentsContext value={rowComponents}>
      <TranscriptScopeContext value={scope}>
        <div style={{ height: '100%', overflowY: 'auto' }}>
          {header}
          {entries.length === 0 ? emptyState : entries.map((entry) => <EntryRow key={entry.id} entry={entry} />)}
          {footer}
        </div>
      </TranscriptScopeContext>
    </RowComponentsContext>
  )
}
