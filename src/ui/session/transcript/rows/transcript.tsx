import { useMemo, useState, type ReactNode } from 'react'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import { ScrollToBottomButton } from './elements/message.tsx'
import { RowComponentsContext } from './entry-row.tsx'
import { createScrollControls, ScrollTargetContext } from './list/scroll-target.ts'
import { TranscriptList, type TranscriptListProps } from './list/transcript-list.tsx'
import { createOpenStates } from './open-states.ts'
import { rowComponents } from './row-components.ts'
import { ScrollControlsContext } from './scroll-controls.ts'
import { StreamingPreviewContext } from './streaming-preview.ts'
import type { TranscriptRows } from './transcript-rows.ts'
import styles from './transcript.module.css'
import { TranscriptScopeContext, type TranscriptScope } from './transcript-scope.ts'
import { useTurnMarkers, useTurnReplies } from './use-turn-markers.ts'

/** Around everything of one session's view that moves its transcript or asks where it is: `useScrollControls()`. */
export function TranscriptView({ children }: { children: ReactNode }) {
  const [controls] = useState(createScrollControls)
  return (
    <ScrollControlsContext value={controls}>
      <ScrollTargetContext value={controls}>{children}</ScrollTargetContext>
    </ScrollControlsContext>
  )
}

export interface TranscriptProps
  extends
    Pick<TranscriptListProps, 'header' | 'footer' | 'positionMemory' | 'onVisibleRangeChange' | 'onNearEndChange'>,
    Pick<TranscriptScope, 'onReply' | 'editOfferOf' | 'copyTextOf'> {
  sessionId: string
  transcript: TranscriptViewModel
  rows: TranscriptRows
  /** The agent is at work on its turn. */
  turnActive: boolean
  /** Stands there while the conversation has no row, such as `TranscriptEmptyState`. */
  emptyState?: ReactNode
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
  rows: { entries, subagentChildren, permissions },
  transcript: { messages, streamingPreview, anchored },
  turnActive,
  emptyState,
  onReply,
  editOfferOf,
  copyTextOf,
  header,
  footer,
  ...list
}: TranscriptProps) {
  const [openStates] = useState(createOpenStates)
  const markers = useTurnMarkers(messages, turnActive, turnActive)
  const turnReplyIds = useTurnReplies(messages, turnActive)
  const scope = useMemo<TranscriptScope>(
    () => ({
      sessionId,
      turnActive,
      markers,
      turnReplyIds,
      subagentChildren,
      permissions,
      openStates,
      onReply,
      editOfferOf,
      copyTextOf,
    }),
    [
      sessionId,
      turnActive,
      markers,
      turnReplyIds,
      subagentChildren,
      permissions,
      openStates,
      onReply,
      editOfferOf,
      copyTextOf,
    ],
  )
  const isEmpty = entries.length === 0 && emptyState
  return (
    <RowComponentsContext value={rowComponents}>
      <TranscriptScopeContext value={scope}>
        <StreamingPreviewContext value={streamingPreview}>
          {isEmpty ? (
            <div className={styles.empty}>
              {header}
              {emptyState}
              {footer}
            </div>
          ) : (
            <div className={styles.transcript}>
              <TranscriptList
                {...list}
                header={header}
                footer={footer}
                entries={entries}
                followsEnd={anchored === null}
                anchorKey={sessionId}
              />
              <ScrollToBottomButton />
            </div>
          )}
        </StreamingPreviewContext>
      </TranscriptScopeContext>
    </RowComponentsContext>
  )
}
