import { useEffect, useLayoutEffect, useMemo, useState, type ReactNode } from 'react'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import type { TranscriptViewModel } from '../stream/stream-state.ts'
import { useSessionPages, type EarlierPagesSource } from '../stream/use-history-pages.ts'
import { AnchoredLaterControl, LiveEarlierPagesControl } from '../pages/page-controls.tsx'
import { readingPlaceOf, type ReadingPlace } from '../reading/reading-place.ts'
import { ScrollToBottomButton } from './elements/message.tsx'
import { RowComponentsContext } from './entry-row.tsx'
import { ListEdgesContext } from './list/list-edges.tsx'
import { createScrollControls, ScrollTargetContext } from './list/scroll-target.ts'
import { TranscriptList, type TranscriptListProps } from './list/transcript-list.tsx'
import type { OpenStates } from './open-states.ts'
import { rowComponents } from './row-components.ts'
import { useReadingPreferences } from './list/reading-preferences.ts'
import { ScrollControlsContext } from './scroll-controls.ts'
import { OpenStateScope, type OpenStateScopeProps } from './section-open-state.tsx'
import { createPreviewStore, PreviewStoreContext } from './streaming-preview.ts'
import type { TranscriptRows } from './transcript-rows.ts'
import styles from './transcript.module.css'
import { ChatCodeProvider } from './content/chat-code.tsx'
import { TranscriptFilesProvider } from './content/files/transcript-files.tsx'
import { TranscriptScopeContext, type TranscriptScope } from './transcript-scope.ts'
import { useTurnMarkers, useTurnReplies } from './use-turn-markers.ts'

/**
 * Provides the scroll controls for a transcript and everything around it that scrolls it or reads its position:
 * `useScrollControls()`.
 */
export function TranscriptView({ children }: { children: ReactNode }) {
  const [scrollControls] = useState(createScrollControls)
  return (
    <ScrollControlsContext value={scrollControls}>
      <ScrollTargetContext value={scrollControls}>{children}</ScrollTargetContext>
    </ScrollControlsContext>
  )
}

export interface TranscriptProps
  extends
    Pick<TranscriptListProps, 'start' | 'onStartApplied' | 'onVisibleRangeChange' | 'onNearEndChange'>,
    Pick<TranscriptScope, 'onReply' | 'onGoOnFrom' | 'onQuote' | 'onDiscuss' | 'editOfferOf' | 'copyTextOf'> {
  sessionId: string
  transcript: TranscriptViewModel
  rows: TranscriptRows
  /** The agent is at work on its turn. */
  turnActive: boolean
  /**
   * The key under which the reading position is stored when there is no `positionMemory`; by default the session's id.
   */
  anchorKey?: string
  positionMemory?: ReadingPlace | undefined
  /** Shown while the conversation has no rows, such as `TranscriptEmptyState`. */
  emptyState?: ReactNode
  /** The source of earlier rows, when it isn't the session's own history. */
  pages?: EarlierPagesSource
  /** The controls that load earlier and later rows, for a transcript that isn't part of the session's log. */
  pageControls?: { earlier: ReactNode; later: ReactNode } | undefined
  /** Remembers which sections are open, when that outlives the view. */
  openStates?: OpenStates | undefined
  /** The targets of the search and of quotes. */
  targets?: Pick<OpenStateScopeProps, 'matchOpenId' | 'query' | 'quoteOpenId'>
  /** Identifies the shown part of the history. When it changes, another list is made. */
  listKey?: string | number | undefined
  /** Scroll with the rows, above the first and below the last one. */
  header?: ReactNode
  footer?: ReactNode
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
 *
 * The functions that it is given stay the same between renders: all rows depend on them.
 */
export function Transcript({
  sessionId,
  rows: { entries, subagentChildren, permissions },
  transcript: { messages, streamingPreview, anchored, anchorSeq, baseSeq, subagentSteps },
  pages,
  pageControls,
  openStates,
  targets,
  listKey = anchored?.anchorRowId ?? 'live',
  turnActive,
  emptyState,
  anchorKey = sessionId,
  positionMemory,
  onReply,
  onGoOnFrom,
  onQuote,
  onDiscuss,
  editOfferOf,
  copyTextOf,
  header,
  footer,
  ...list
}: TranscriptProps) {
  const [previews] = useState(createPreviewStore)
  useLayoutEffect(() => previews.set(streamingPreview), [previews, streamingPreview])
  const markers = useTurnMarkers(messages, turnActive, turnActive)
  const turnReplyIds = useTurnReplies(messages, turnActive)
  const scope = useMemo<TranscriptScope>(
    () => ({
      sessionId,
      turnActive,
      markers,
      turnReplyIds,
      subagentChildren,
      subagentSteps,
      permissions,
      onReply,
      onGoOnFrom,
      onQuote,
      onDiscuss,
      editOfferOf,
      copyTextOf,
    }),
    [
      sessionId,
      turnActive,
      markers,
      turnReplyIds,
      subagentChildren,
      subagentSteps,
      permissions,
      onReply,
      onGoOnFrom,
      onQuote,
      onDiscuss,
      editOfferOf,
      copyTextOf,
    ],
  )
  const sessionPages = useSessionPages(sessionId, baseSeq)
  const isLive = anchored === null && !pageControls
  const { followsAnswer, remembersPosition } = useReadingPreferences()
  const sessionPlace = useMemo(() => readingPlaceOf(anchorKey, null), [anchorKey])
  const place = positionMemory ?? sessionPlace
  useEndsWithView(!remembersPosition)
  useEffect(() => (remembersPosition ? undefined : () => place.write('end')), [remembersPosition, place])
  const edges = useMemo(() => {
    const above = (
      <>
        {pageControls ? pageControls.earlier : <LiveEarlierPagesControl pages={pages ?? sessionPages} />}
        {header}
      </>
    )
    const below = isLive ? footer : (pageControls?.later ?? <AnchoredLaterControl sessionId={sessionId} />)
    return { header: above, footer: below }
  }, [pages, sessionPages, pageControls, header, footer, isLive, sessionId])
  if (entries.length === 0 && emptyState) {
    return (
      <div className={styles.empty}>
        {header}
        {emptyState}
        {footer}
      </div>
    )
  }
  return (
    <RowComponentsContext value={rowComponents}>
      <TranscriptScopeContext value={scope}>
        <ChatCodeProvider sessionId={sessionId}>
          <TranscriptFilesProvider>
            <PreviewStoreContext value={previews}>
              <ListEdgesContext value={edges}>
                <div className={styles.transcript}>
                  <OpenStateScope {...targets} store={openStates}>
                    <TranscriptList
                      // The list gets a new key with its first rows, because an empty one can't open at a place.
                      key={entries.length === 0 ? 'empty' : listKey}
                      {...list}
                      entries={entries}
                      followsEnd={isLive && followsAnswer}
                      place={place}
                      anchorSeq={anchored && anchorSeq}
                    />
                  </OpenStateScope>
                  <ScrollToBottomButton />
                </div>
              </ListEdgesContext>
            </PreviewStoreContext>
          </TranscriptFilesProvider>
        </ChatCodeProvider>
      </TranscriptScopeContext>
    </RowComponentsContext>
  )
}
