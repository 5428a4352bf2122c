import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useImperativeHandle, useMemo, useRef, type ReactNode, type Ref } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { cachedStream } from '#ui/session/transcript/stream/history/live-stream.ts'
import { ContinuousReadAloudToggle } from '#ui/session/status/continuous-read-aloud-toggle.tsx'
import { useSlashCommands } from './suggestions/use-slash-commands.ts'
import { continuousReadAloud } from '../read-aloud/continuous-read-aloud.ts'
import { canSpeak } from '../read-aloud/use-read-aloud-engine.ts'
import { isBlankDraft } from './attachments/composer-attachment.ts'
import { usePastedTaskLinks } from './attachments/pasted-task-links.ts'
import { useComposerShortcut } from './composer-shortcut.ts'
import styles from './composer.module.css'
import { useDictationLedger } from './dictation/use-dictation-ledger.ts'
import { useDraft } from './drafts/use-draft.ts'
import { useEarlyWords } from './early-words.ts'
import type { PromptComposerHandle } from './prompt-composer.tsx'
import { PromptEditor } from './prompt-editor.tsx'
import { SessionComposerWithUsage } from './session-draft-composer.tsx'
import { useSessionComposerActions, type SendAction } from './send-menu/composer-actions.ts'
import { SendControl } from './send-menu/send-control.tsx'
import type { SendOptions } from './sending/chat-sender.ts'
import type { ChatSending } from './sending/use-chat-sending.ts'
import { createAgentSuggestions, suggestionPlaceOf } from './suggestions/agent-suggestions.ts'
import { UsageIndicator } from './usage-indicator.tsx'
import { useComposerFocus } from './use-composer-focus.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { WaitingPrompts } from './waiting-prompts.tsx'

export interface ChatComposerProps {
  session: SessionRecord
  /** The result of `useChatSending`, which the view calls once. */
  sending: ChatSending
  ref?: Ref<Pick<PromptComposerHandle, 'focus' | 'editor'>>
  /** The person works in this view. The composer takes the focus when this turns true. */
  active?: boolean
  /** The agent is at work, so that a prompt waits for the end of the turn or joins it. */
  turnActive?: boolean
  /** The agent takes prompts while its turn runs. */
  steering?: boolean
  placeholder?: string
  /** The id of a queued prompt that the transcript shows already. */
  shownPromptId?: string | undefined
  onQuoteClick?: (index: number) => void
  /** Stands at the left of the buttons, such as the agent's options. */
  options?: ReactNode
  /**
   * Stands left of the options, such as the button that stops the agent. When that disappears, no other button may move
   * to its place, where somebody may press again.
   */
  actions?: ReactNode
}

/**
 * The composer of a chat, with the prompts above it that the agent doesn't have yet. Each key goes into
 * `sessionDrafts`, and never waits for the transcript to be drawn.
 */
export function ChatComposer({
  session,
  sending,
  ref,
  active = false,
  turnActive = false,
  steering = false,
  placeholder,
  shownPromptId,
  onQuoteClick,
  options,
  actions: ownActions,
}: ChatComposerProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { draft, edit, accepting, isRestoring } = sending
  const root = useRef<HTMLDivElement>(null)
  const composer = useRef<PromptComposerHandle>(null)
  useImperativeHandle(
    ref,
    () => ({ focus: () => composer.current?.focus(), editor: () => composer.current?.editor() ?? null }),
    [],
  )

  const { prepareSend, resetLedger, onDictated } = useDictationLedger(() => draft.read().text)
  const { bindComposer } = sending
  useEffect(
    () =>
      bindComposer({
        isPreparing: () => composer.current?.isPreparing() ?? false,
        prepareLearning: prepareSend,
      }),
    [bindComposer, prepareSend],
  )
  useComposerFocus(composer, active && edit === null)
  useEarlyWords(session.taskId, draft, active)

  const send = (text: string, sendOptions?: SendOptions) =>
    void sending.sendChatPrompt(text, draft.read().attachments, { ...sendOptions, written: draft.read().text.trim() })
  const sendAfterTurn = (text: string) => send(text, { delivery: 'after-turn' })
  const canInterrupt = turnActive && sending.canInterrupt
  const menu = useSessionComposerActions({
    taskId: session.taskId,
    readText: () => draft.read().text,
    send,
    sendAfterTurn: turnActive ? sendAfterTurn : undefined,
    steering,
  })
  const sendAs = (action: SendAction) => composer.current?.send(() => menu.onSend(action))
  // Decided when the words are sent: the turn may have ended while dictated ones were being written.
  const interruptOrSend = useLatest(() =>
    canInterrupt ? void sending.interruptAndSendPrompt() : menu.onSend({ kind: 'send' }),
  )
  const interrupt = canInterrupt ? () => composer.current?.send(() => interruptOrSend.current()) : undefined
  useComposerShortcut('chat-interrupt-and-send', root, canInterrupt, () => interrupt?.())

  const isRefused = !accepting || isRestoring
  const isEmpty = useDraft(draft, isBlankDraft)
  const addPastedText = usePastedTaskLinks(session.taskId, draft)
  const commands = useSlashCommands(session)
  const { id, repoId, worktreePath } = suggestionPlaceOf(session)
  const suggestions = useMemo(
    () => createAgentSuggestions(client, { id, repoId, worktreePath }, commands),
    [client, id, repoId, worktreePath, commands],
  )
  const getHistory = () => listWrittenPrompts(cachedStream({ queryClient, sessionId: session.id })?.messages ?? [])

  return (
    <div ref={root} className={styles.chat}>
      <WaitingPrompts sessionId={session.id} sending={sending} shownPromptId={shownPromptId} composer={composer} />
      {edit && <PromptEditor key={edit.rowId} edit={edit} sending={sending} />}
      <div hidden={edit !== null}>
        <SessionComposerWithUsage
          ref={composer}
          sessionId={session.id}
          renderUsage={(usage) => <UsageIndicator {...usage} resting={!turnActive} />}
          access={sending.uploader.access}
          placeholder={placeholder ?? t(turnActive ? 'composer.placeholderQueue' : 'composer.placeholder')}
          disabled={isRestoring}
          getHistory={getHistory}
          suggestions={suggestions}
          addPastedText={addPastedText}
          onSend={() => menu.onSend({ kind: 'send' })}
          onInterruptAndSend={interrupt}
          onSendAfterTurn={turnActive ? () => sendAs({ kind: 'sendAfterTurn' }) : undefined}
          onTextReplaced={resetLedger}
          onDictated={onDictated}
          // Nobody sees where the words go while an earlier prompt stands in the composer's place.
          dictationHotkeyScope={edit ? null : 'chat'}
          {...(onQuoteClick && { onQuoteClick })}
          options={
            <>
              {ownActions}
              {options}
            </>
          }
        >
          {isRestoring && <span role="status">{t('composer.restoring')}</span>}
          {canSpeak() && (
            <ContinuousReadAloudToggle sessionId={session.id} readAloud={continuousReadAloud} variant="composer" />
          )}
          <SendControl
            disabled={isRefused || (isEmpty && !sending.hasComments)}
            actionsDisabled={isRefused}
            label={t(menu.verbs[0]!.label)}
            shortcut={menu.sendShortcut}
            onSend={sendAs}
            verbs={menu.verbs}
            actions={menu.actions}
            onInterruptAndSend={interrupt}
          />
        </SessionComposerWithUsage>
      </div>
    </div>
  )
}

/** The person's prompts in this session, without repetitions that follow each other. */
function listWrittenPrompts(entries: readonly TranscriptEntry[]): string[] {
  const prompts: string[] = []
  for (const entry of entries) {
    if (entry.type !== 'user' || entry.origin || entry.content.trim() === '') continue
    if (entry.content !== prompts.at(-1)) prompts.push(entry.content)
  }
  return prompts
}
