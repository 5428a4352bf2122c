/*
 * Renders the prompt composer below an agent's terminal and ties it to the shared prompting
 * object, which supplies the draft, the uploader and the send function. The composer ref belongs
 * to the parent, so the parent can also move the focus here. Text and attachments are read from
 * the draft at the moment of sending, whether that starts in the composer itself or in the send
 * control. The session's state decides whether sending is refused and whether the button that
 * stops a turn is shown.
 */
import { SquareTerminal } from 'lucide-react'
import { useEffect, useMemo, type ReactNode, type RefObject } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isBlankDraft } from '#ui/session/composer/attachments/composer-attachment.ts'
import { usePastedTaskLinks } from '#ui/session/composer/attachments/pasted-task-links.ts'
import { ComposerToolButton } from '#ui/session/composer/composer-tool-button.tsx'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import type { PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { useSessionComposerActions } from '#ui/session/composer/send-menu/composer-actions.ts'
import { SendControl } from '#ui/session/composer/send-menu/send-control.tsx'
import { SessionComposerWithUsage } from '#ui/session/composer/session-draft-composer.tsx'
import { createAgentSuggestions, suggestionPlaceOf } from '#ui/session/composer/suggestions/agent-suggestions.ts'
import { UsageIndicator } from '#ui/session/composer/usage-indicator.tsx'
import { useComposerFocus } from '#ui/session/composer/use-composer-focus.ts'
import { StopTurnButton } from '#ui/session/view/chat/stop-turn-button.tsx'
import { isTurnActive } from '#ui/session/view/status/session-facts.ts'
import { useSlashCommands } from '../composer/suggestions/use-slash-commands.ts'
import { refusesTerminalSend } from './delivery/delivery-phase.ts'
import type { TerminalPrompting } from './delivery/use-terminal-prompts.ts'
import { TerminalPermission } from './terminal-permission.tsx'

interface TerminalComposerProps {
  composer: RefObject<PromptComposerHandle | null>
  prompting: TerminalPrompting
  hasComments: boolean
  /** The person works in this view. The composer takes the focus when this turns true. */
  active: boolean
  options: ReactNode
  /** Hides the composer, for people who prefer to write in the terminal. */
  onHide: () => void
  /** Gets a function that tells whether files are still being added to the draft. */
  bindAttaching: (isAttaching: () => boolean) => void
}

/** The composer for an agent in a terminal. Its prompts are typed into the agent's program. */
export function TerminalComposer({
  composer,
  prompting,
  hasComments,
  active,
  options,
  onHide,
  bindAttaching,
}: TerminalComposerProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const { draft, prompts, session, uploader } = prompting
  const { isPreparing } = usePageValue(prompts.state)
  const isEmpty = useDraft(draft, isBlankDraft)
  const commands = useSlashCommands(session)
  // The place is split into its three values, so a new session object with the same values does
  // not lead to new suggestions. They are rebuilt only when one of these, the client or the
  // commands change.
  const { id, repoId, worktreePath } = suggestionPlaceOf(session)
  const suggestions = useMemo(
    () => createAgentSuggestions(client, { id, repoId, worktreePath }, commands),
    [client, id, repoId, worktreePath, commands],
  )
  // Registers a question, not an answer: the ref is read each time someone asks, and the reply is
  // false while no composer is mounted. React takes whatever `bindAttaching` returns as the
  // effect's cleanup, so it must not return an unrelated function.
  useEffect(() => bindAttaching(() => composer.current?.isPreparing() ?? false), [bindAttaching, composer])
  useComposerFocus(composer, active)

  const { actions, onSend, sendShortcut } = useSessionComposerActions({
    taskId: session.taskId,
    readText: () => draft.read().text,
    // The attachments are read here and not during rendering, so the prompt takes those that the
    // draft holds at this moment. Nothing here waits for the promise.
    send: (text) => void prompts.sendTerminalPrompt(text, draft.read().attachments),
  })
  // A refusal disables the send button and the actions in its menu. A blank draft disables only
  // the button, and only without comments: a blank draft with two held comments can be sent, one
  // with none cannot.
  const isRefused = isPreparing || refusesTerminalSend(session)
  const turnActive = isTurnActive(session)
  const focusNext = () => composer.current?.focus()
  return (
    <SessionComposerWithUsage
      ref={composer}
      sessionId={session.id}
      renderUsage={(usage) => <UsageIndicator {...usage} resting={!turnActive} />}
      access={uploader.access}
      placeholder={t('composer.placeholder')}
      suggestions={suggestions}
      addPastedText={usePastedTaskLinks(session.taskId, draft)}
      onSend={() => onSend({ kind: 'send' })}
      options={
        <>
          {turnActive && <StopTurnButton sessionId={session.id} focusNext={focusNext} />}
          {options}
          <TerminalPermission session={session} focusNext={focusNext} />
        </>
      }
    >
      <ComposerToolButton
        iconOnly
        tooltip={t('chat.terminalMode.composer.hide')}
        aria-label={t('chat.terminalMode.composer.hide')}
        onClick={onHide}
      >
        <SquareTerminal aria-hidden />
      </ComposerToolButton>
      <SendControl
        disabled={isRefused || (isEmpty && !hasComments)}
        actionsDisabled={isRefused}
        label={t('composer.send.now')}
        shortcut={sendShortcut}
        onSend={(action) => composer.current?.send(() => onSend(action))}
        actions={actions}
      />
    </SessionComposerWithUsage>
  )
}
