/*
 * Puts together the pane for one subagent: a header with its state and controls, its conversation,
 * and the composer for messages to it. Entries come from the subagent's own stream if that is
 * served, and otherwise from the session's transcript. They are narrowed to the thread of the tool
 * call, joined with the open requests, and rebuilt as a transcript that the usual row components
 * can draw. The status found on the way decides whether the spinner, the stop button and the form
 * appear.
 */
import { useEffect, useMemo, useRef } from 'react'
import { X } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { LoadingStatus, Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { subagentThreadItems } from '#ui/session/transcript/rows/entries/subagent-threads.ts'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { Transcript, TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { QueuedPrompt, TranscriptViewModel } from '#ui/session/transcript/stream/stream-state.ts'
import { useSubagentPanel, type EarlierPagesSource } from '#ui/session/transcript/stream/use-history-pages.ts'
import { StopSubagentButton } from './stop-subagent-button.tsx'
import { SubagentMessages } from './subagent-messages.tsx'
import styles from './subagent-pane.module.css'
import type { SubagentPaneController } from './open-pane.ts'
import { openRequestsOf, threadTranscript } from './thread-transcript.ts'

interface SubagentPaneProps extends Pick<SubagentPaneController, 'closePane' | 'openSignal' | 'claimOpenSignal'> {
  session: SessionRecord
  call: ToolCallEntry
  transcript: TranscriptViewModel
  queuedPrompts: readonly QueuedPrompt[]
}

/** Shows the conversation of one subagent beside that of its session. */
export function SubagentPane({
  session,
  call,
  transcript,
  queuedPrompts,
  closePane,
  openSignal,
  claimOpenSignal,
}: SubagentPaneProps) {
  const t = useTranslation()
  const { sessionId, toolCallId } = call
  const name = call.title || t('chat.subagent')
  const pane = useRef<HTMLElement>(null)
  // Focus moves only once for each opening. The first claim of signal 1 succeeds, and a later
  // mount with the same 1 is refused. Signal 0, before any opening, is refused too, so a pane that
  // is merely restored does not take the focus.
  useEffect(() => {
    if (claimOpenSignal(openSignal)) pane.current?.focus()
  }, [openSignal, claimOpenSignal])

  const { panel, pages } = useSubagentPanel(sessionId, toolCallId)
  // Falls back to the session's entries while there is no panel or it is not served.
  const known = panel?.served ? panel.stream.messages : transcript.messages
  const { items, status } = useMemo(() => subagentThreadItems(known, [], call), [known, call])
  // Requests are taken from the session's transcript even when the steps come from the subagent's
  // own stream.
  const requests = useMemo(() => openRequestsOf(transcript, toolCallId), [transcript, toolCallId])
  // Needs `known` besides `items` to find the steps of nested subagents, which are not among the
  // thread's own items.
  const thread = useMemo(() => threadTranscript(items, known, requests), [items, known, requests])
  const isRunning = status === 'running'
  // `subagentCancellable` has three cases: true stops the subagent directly, undefined goes
  // through the parent agent, and false hides the button. Both children are keyed by the tool
  // call, so that the result of a stop or a send for one subagent is not carried over to the next.
  return (
    <aside ref={pane} tabIndex={-1} aria-label={name} className={styles.pane}>
      <header className={styles.header}>
        {isRunning && <Spinner />}
        <h2 className={styles.title}>{name}</h2>
        {isRunning && call.subagentCancellable !== false && (
          <StopSubagentButton
            key={toolCallId}
            sessionId={sessionId}
            toolCallId={toolCallId}
            name={name}
            stopVia={call.subagentCancellable ? undefined : 'parent'}
            messages={transcript.messages}
            queuedPrompts={queuedPrompts}
          />
        )}
        <IconButton size="xs" label={t('common.close')} onClick={closePane}>
          <X aria-hidden />
        </IconButton>
      </header>
      <SubagentThreadView call={call} transcript={thread} pages={pages} isRunning={isRunning} />
      <SubagentMessages
        key={toolCallId}
        session={session}
        toolCallId={toolCallId}
        name={name}
        isRunning={isRunning}
        queuedPrompts={queuedPrompts}
        droppedPromptReasons={transcript.droppedPromptReasons}
      />
    </aside>
  )
}

interface SubagentThreadViewProps {
  call: ToolCallEntry
  pages: EarlierPagesSource
  transcript: TranscriptViewModel
  isRunning: boolean
}

/**
 * Rows are built from the thread alone. `turnActive` follows the subagent and not the session's
 * turn, and the tool call serves as the anchor key, which tells this list apart from others of the
 * same session.
 */
function SubagentThreadView({
  call: { sessionId, toolCallId },
  transcript,
  pages,
  isRunning,
}: SubagentThreadViewProps) {
  const t = useTranslation()
  const rows = useTranscriptRows(transcript)
  return (
    <TranscriptView>
      <div className={styles.thread}>
        <Transcript
          sessionId={sessionId}
          anchorKey={toolCallId}
          pages={pages}
          transcript={transcript}
          rows={rows}
          turnActive={isRunning}
          emptyState={<LoadingStatus label={t('chat.subagent.initializing')} />}
        />
      </div>
    </TranscriptView>
  )
}
