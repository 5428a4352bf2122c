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
  /** Of `useChatSending`, which the view calls once. */
  sending: ChatSending
  ref?: Ref<Pick<PromptComposerHandle, 'focus' | 'editor'>>
  /** The view is the one that the person works in: the composer takes the focus when that begins. */
  active?: boolean
  /** The agent is at work: what is sent now waits for it, or joins in. */
  turnActive?: boolean
  /** The agent takes prompts into its running turn. */
  steering?: boolean
  placeholder?: string
  /** The id of a queued prompt that the transcript shows already. */
  shownPromptId?: string | undefined
  onQuoteClick?: (index: number) => void
  /** At the left of the buttons, such as the agent's options. */
  options?: ReactNode
  /**
   * Left of the options, such as the button that stops the agent. When it goes, no other button moves to where somebody may
   * press once more.
   */
  actions?: ReactNode
}

/**
 * Where a person writes to the agent of a chat session, with the prompts that have not reached it yet above. The text stands
 * in `sessionDrafts` as it is typed; drawing the transcript never holds it up.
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
  // The turn may have ended while dictated words were being written.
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

/** What the person has written in this session, each text once in a row. */
function listWrittenPrompts(entries: readonly TranscriptEntry[]): string[] {
  const prompts: string[] = []
  for (const entry of entries) {
    if (entry.type !== 'user' || entry.origin || entry.content.trim() === '') continue
    if (entry.content !== prompts.at(-1)) prompts.push(entry.content)
  }
  return prompts
}
