import { useQueryClient } from '@tanstack/react-query'
import { useCallback, useImperativeHandle, useLayoutEffect, useMemo, useRef, type KeyboardEvent, type Ref } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useKeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useReadAloudFollow } from '#ui/session/read-aloud/use-read-aloud.ts'
import styles from './conversation.module.css'
import { heightOfBar, useFindMarks } from './find/find-marks.ts'
import { listRowsInSight } from './find/reveal.ts'
import { TranscriptSearch } from './find/transcript-search.tsx'
import { useFind } from './find/use-find.ts'
import { useWaitingRequest } from './jumps/waiting-request.ts'
import { useReadingPlace, useStoredToolCallExpansion } from './jumps/stored-view.ts'
import { AnchoredViewBanner, TranscriptTruncatedBanner } from './pages/banners.tsx'
import { UnavailableTranscript } from './pages/unavailable-transcript.tsx'
import { FileWindowEarlierControl, FileWindowLaterControl } from './pages/page-controls.tsx'
import type { OnQuote } from './quotes/quote-locations.ts'
import { QuoteSelection } from './quotes/quote-selection.tsx'
import { useQuoteMarks } from './quotes/quote-marks.ts'
import { findRowOfUpdate } from './rows/entries/find-row.ts'
import type { TranscriptStart } from './reading/reading-place.ts'
import { LoadingRow } from './rows/messages/loading-row.tsx'
import { useScrollControls } from './rows/scroll-controls.ts'
import { Transcript, type TranscriptProps } from './rows/transcript.tsx'
import type { OpenTranscriptFile } from './stream/file-window.ts'
import { dropAnchoredView, type HistoryTarget } from './stream/history/anchored-view.ts'
import type { TranscriptViewModel } from './stream/stream-state.ts'

export interface ConversationHandle {
  /** Scrolls to the passage that the prompt's quote with this index comes from. */
  showQuote: (index: number) => void
}

interface ConversationProps extends Omit<
  TranscriptProps,
  'sessionId' | 'onQuote' | 'targets' | 'openStates' | 'positionMemory' | 'pageControls' | 'listKey'
> {
  session: SessionRecord
  ref?: Ref<ConversationHandle>
  /** The person works in this view. */
  active: boolean
  start: TranscriptStart | null
  onStartApplied: () => void
  /**
   * The history that the person read last is being loaded. Meanwhile the end isn't shown, because they weren't there.
   */
  isReturning?: boolean
  /** Loads the history around a row; missing where only the loaded rows can be shown. */
  openAt?: (anchor: HistoryTarget, query: string) => Promise<void>
  /** A part of the agent program's own transcript file, shown instead of the conversation. */
  file?: OpenTranscriptFile | null
  /** The draft into which passages are quoted. */
  draft?: PromptDraft
  onQuote?: (quote: string) => void
  /** Focuses the composer. */
  focusComposer?: () => void
}

/** A session's transcript with its search, quotes and older history. It opens where the person last read. */
export function Conversation({
  session,
  ref,
  active,
  isReturning = false,
  openAt,
  file = null,
  draft,
  onQuote,
  focusComposer,
  ...transcriptProps
}: ConversationProps) {
  const { id: sessionId, worktreePath: folder } = session
  const { transcript, rows, start, onStartApplied } = transcriptProps
  const { entries } = rows
  const queryClient = useQueryClient()
  const controls = useScrollControls()
  const root = useRef<HTMLDivElement>(null)

  const readSight = useCallback(() => listRowsInSight(controls.getScrollNode(), heightOfBar(root.current)), [controls])
  const find = useFind({ entries, folder, readSight })
  const opener = useRef<Element | null>(null)
  const openFind = () => {
    if (!find.isOpen) opener.current = document.activeElement
    find.open()
  }
  const zone = useKeyboardZone('chat')
  useZoneCommand(useCommandBus(), 'chat-search', openFind, {
    zone,
    fallbackWhenNoZone: true,
    innermostOnly: true,
    enabled: active,
  })
  useFindMarks(root, find)

  useReadAloudFollow(sessionId, root, entries)

  const { startFrom } = find
  useLayoutEffect(() => {
    if (start?.query) startFrom(findRowOfUpdate(entries, start.anchorSeq), start.query)
    // oxlint-disable-next-line react/exhaustive-deps -- a start counts once, with the rows that came with it
  }, [start, startFrom])

  const quotes = useQuoteMarks(root, { entries, draft, folder })
  const { remember, showQuote } = quotes
  useImperativeHandle(ref, () => ({ showQuote }), [showQuote])
  const takeQuote = useMemo<OnQuote | undefined>(
    () =>
      onQuote &&
      ((quote, location) => {
        remember(quote, location)
        onQuote(quote)
      }),
    [onQuote, remember],
  )

  const place = useReadingPlace(sessionId)
  // While the earlier place is being opened, what the list shows instead is not stored as the place of reading.
  const positionMemory = useMemo(() => (isReturning ? { ...place, write() {} } : place), [place, isReturning])
  const targets = { matchOpenId: find.current?.openId, query: find.query, quoteOpenId: quotes.openId }
  const pageControls = useMemo(
    () =>
      file
        ? { earlier: <FileWindowEarlierControl {...file} />, later: <FileWindowLaterControl {...file} /> }
        : undefined,
    [file],
  )
  const leave = () => {
    controls.leaveFor('end')
    if (file) file.leave()
    else dropAnchoredView({ queryClient, sessionId })
  }
  /**
   * Focuses the composer when somebody begins to type in the transcript, where the focus is after they have answered a
   * request.
   */
  function writeOn(event: KeyboardEvent): void {
    if (event.target !== controls.getScrollNode() || event.defaultPrevented || !isWriting(event)) return
    focusComposer?.()
    // A dashboard around would search its list for the rest of `/compact`.
    if (document.activeElement !== event.target) event.stopPropagation()
  }
  useWaitingRequest(sessionId, { root, rows, leaveHistory: file || transcript.anchored ? leave : null })
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of the transcript in it
    <div ref={root} className={styles.conversation} onKeyDown={writeOn}>
      {transcript.transcriptTruncated && <TranscriptTruncatedBanner />}
      {(file || transcript.anchored) && <AnchoredViewBanner onLeave={leave} />}
      <div className={styles.transcript} data-returning={isReturning || undefined}>
        <Transcript
          {...transcriptProps}
          {...(isUnavailable(transcript, session) && { emptyState: <UnavailableTranscript /> })}
          sessionId={sessionId}
          onStartApplied={onStartApplied}
          onQuote={takeQuote}
          targets={targets}
          openStates={useStoredToolCallExpansion(sessionId)}
          positionMemory={positionMemory}
          pageControls={pageControls}
          listKey={file?.openedAs}
        />
        {isReturning && (
          <div className={styles.returning}>
            <LoadingRow />
          </div>
        )}
        {find.isOpen && (
          <TranscriptSearch
            sessionId={sessionId}
            transcript={transcript}
            openAt={openAt}
            query={find.query}
            onQueryChange={find.setQuery}
            index={find.index}
            count={find.count}
            truncated={find.truncated}
            onStep={find.step}
            openings={find.openings}
            onClose={() => {
              find.close()
              const { current: before } = opener
              const target = before instanceof HTMLElement && before.isConnected ? before : controls.getScrollNode()
              target?.focus({ preventScroll: true })
            }}
          />
        )}
      </div>
      {takeQuote && <QuoteSelection root={root} />}
    </div>
  )
}

/** Whether a key begins a text. Space scrolls, and numbers pick the options of a question. */
const isWriting = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  /^[^\s\d]$/u.test(key) && !ctrlKey && !metaKey && !altKey

/**
 * Whether the agent's own record of the conversation is missing. Before the agent's first answer, it may not exist yet.
 */
const isUnavailable = ({ transcriptStatus }: TranscriptViewModel, { lastReceivedAt }: SessionRecord) =>
  transcriptStatus === 'unreadable' || (transcriptStatus === 'not-found' && lastReceivedAt !== undefined)
