import { useMutation } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { ChatComposer } from '#ui/session/composer/chat-composer.tsx'
import { ComposerArea } from '#ui/session/composer/composer-area.tsx'
import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { useChatSending } from '#ui/session/composer/sending/use-chat-sending.ts'
import { SessionApprovals } from '#ui/session/transcript/requests/approvals/session-approvals.tsx'
import { TranscriptEmptyState } from '#ui/session/transcript/rows/messages/transcript-empty-state.tsx'
import { useTranscriptRows } from '#ui/session/transcript/rows/transcript-rows.ts'
import { Transcript, TranscriptView } from '#ui/session/transcript/rows/transcript.tsx'
import { useSessionTranscript } from '#ui/session/transcript/stream/use-session-transcript.ts'
import styles from './chat-session-view.module.css'

export function ChatSessionView({ session, active }: { session: SessionRecord; active: boolean }) {
  const transcript = useSessionTranscript(session.id)
  const rows = useTranscriptRows(transcript)
  const turnActive = session.state === 'running' || session.state === 'waiting'
  const { agent } = useBackendClient()
  const { mutateAsync: sendPrompt } = useMutation({
    mutationFn: ({ sessionId, prompt, attachments, promptId, reviewItemIds, delivery }: PromptRequest) =>
      agent.sendPrompt(sessionId, prompt, attachments, promptId, reviewItemIds, delivery),
  })
  const { mutateAsync: interruptAndSend } = useMutation({
    mutationFn: ({ sessionId, prompt, attachments, promptId, reviewItemIds }: PromptRequest) =>
      agent.interruptAndSend(sessionId, prompt, attachments, promptId, reviewItemIds),
  })
  const sending = useChatSending({
    session,
    accepting: true,
    canInterrupt: turnActive,
    sendPrompt,
    interruptAndSend,
    describeFailure: (error) => (error as Error).message,
  })
  return (
    <KeyboardZone name="chat">
      <TranscriptView>
        <div className={styles.view}>
          <Transcript
            sessionId={session.id}
            transcript={transcript}
            rows={rows}
            turnActive={turnActive}
            emptyState={<TranscriptEmptyState />}
          />
          <div className={styles.foot}>
            <ComposerArea>
              <SessionApprovals sessionId={session.id} />
              <ChatComposer session={session} sending={sending} active={active} turnActive={turnActive} />
            </ComposerArea>
          </div>
        </div>
      </TranscriptView>
    </KeyboardZone>
  )
}
