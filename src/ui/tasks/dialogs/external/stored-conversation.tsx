/*
 * Shows the stored history of a discovered conversation as a transcript nobody can write to, with
 * a button at its foot that goes on with it in a task. The page from the history query is folded
 * into a session state, reshaped into the view model, and turned into rows for drawing. During the
 * first load a spinner takes the transcript's place. Without a page the view model is the empty
 * transcript, and the empty state handed along tells either the error or that there is no preview.
 */
import { useQuery } from '@tanstack/react-query'
import { ArrowRightToLine, MessagesSquare } from 'lucide-react'
import { useMemo } from 'react'
import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { discoveredSessionHistoryQuery } from '#ui/session/data/conversations.ts'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { Transcript, TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import { foldHistoryPage } from '#ui/session/transcript/stream/history/fold-history.ts'
import { shownRows, transcriptToolCalls } from '#ui/session/transcript/stream/shown-rows.ts'
import { emptyTranscript, type TranscriptViewModel } from '#ui/session/transcript/stream/stream-state.ts'
import { ExternalFoot } from '#ui/session/view/external/external-foot.tsx'
import { SessionViewFrame } from '#ui/session/view/session-view-frame.tsx'
import { useContinueExternalInTask, type ContinueInTaskOptions } from './continue-in-task.ts'
import type { ListedExternal } from './external-conversations.ts'

interface StoredConversationProps {
  /**
   * Narrows the target to the discovered kind, so the component reads `target.discovered` without
   * checking the kind first.
   */
  conversation: ListedExternal & { target: { kind: 'discovered'; discovered: DiscoveredConversation } }
  source: ContinueInTaskOptions
}

/** A conversation as its program has stored it, to be read before somebody goes on with it. */
export function StoredConversation({ conversation, source }: StoredConversationProps) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { target, lastActiveAt } = conversation
  const { discovered } = target
  // A conversation without a preview hands `undefined` to the query in place of its record, and
  // the view then works from whatever that query yields.
  const history = useQuery(discoveredSessionHistoryQuery(agent, discovered.previewAvailable ? discovered : undefined))
  const { continueInTask, isPending } = useContinueExternalInTask(source)
  // The prefix keeps this id apart from the plain session id: `abc` becomes `stored:abc`. Folding
  // and drawing have to be given the same one.
  const sessionId = `stored:${discovered.sessionId}`
  // Folds again only for another page or id, so a render caused by the pending button keeps the
  // same view model.
  const transcript = useMemo(() => storedTranscript(history.data, sessionId), [history.data, sessionId])
  const rows = useTranscriptRows(transcript)
  const description = history.error ? errorMessage(history.error) : t('continueExternal.noPreview')
  return (
    <TranscriptView>
      <SessionViewFrame
        foot={
          <ExternalFoot
            lastActiveAt={lastActiveAt}
            actions={
              <Button variant="primary" size="sm" loading={isPending} onClick={() => void continueInTask(target)}>
                <ArrowRightToLine aria-hidden />
                {t('taskDetail.rail.externalContinueInTask')}
              </Button>
            }
          />
        }
      >
        {history.isLoading ? (
          <LoadingStatus label={t('continueExternal.opening')} />
        ) : (
          <Transcript
            sessionId={sessionId}
            transcript={transcript}
            rows={rows}
            turnActive={false}
            pageControls={noOtherPages}
            emptyState={
              <ConversationEmptyState
                icon={<MessagesSquare aria-hidden />}
                title={conversation.title ?? t('continueExternal.untitled')}
                description={description}
              />
            }
          />
        )}
      </SessionViewFrame>
    </TranscriptView>
  )
}

/** All of it is there. */
const noOtherPages = { earlier: false, later: false }

/**
 * Without a page it returns the shared empty transcript. Otherwise it folds the page onto
 * `undefined`, as no earlier page was folded before it.
 */
function storedTranscript(page: SessionHistoryPage | undefined, sessionId: string): TranscriptViewModel {
  if (!page) return emptyTranscript
  const { state } = foldHistoryPage(undefined, page, sessionId)
  const { codexSubagentThreads, deferredToolCalls, epoch, subagentSteps, transcriptTruncated = false } = state
  const messages = shownRows(state)
  // The spread comes first, so that the folded values replace the empty ones and the fields not
  // named here keep their empty defaults.
  return {
    ...emptyTranscript,
    messages,
    deferredToolCalls,
    transcriptToolCalls: transcriptToolCalls(messages, deferredToolCalls),
    codexSubagentThreads,
    epoch,
    subagentSteps,
    transcriptTruncated,
  }
}
