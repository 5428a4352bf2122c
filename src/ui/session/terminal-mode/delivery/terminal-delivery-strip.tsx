/*
 * Shows a strip about a prompt meant for the agent's terminal, with a preview of its text and
 * buttons to act on it. The outer component reads the prompting context and decides whether and
 * where the strip stands. The inner one derives a phase, staged or attempt, and picks the matching
 * set of buttons. Staged prompts are handled through back-end calls and the shared prompts object,
 * attempts through the draft, the clipboard or a discard. Both sets of buttons get the same handle
 * for starting another session, which the inner component holds.
 */
import { useMutation } from '@tanstack/react-query'
import { Info, TriangleAlert } from 'lucide-react'
import { use, useState, type ReactNode, type RefObject } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { CopyButton } from '#ui/components/surfaces/copy-button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { translate, useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DiscardPromptDialog } from '#ui/session/composer/discard-prompt-dialog.tsx'
import type { PromptComposerHandle } from '#ui/session/composer/prompt-composer.tsx'
import { isAtRest, takesPrompts } from '#ui/session/view/cards/facts-of-session.ts'
import { useComposerShown } from './composer-visibility.ts'
import { discardAttempt } from './deliver-prompt.ts'
import { terminalDeliveryNotice, terminalDeliveryNoticeText } from './delivery-notice.ts'
import { showsComposerStrip, terminalDeliveryPhase, type TerminalDeliveryPhase } from './delivery-phase.ts'
import { useReplacementSession } from './replacement-session.ts'
import { useSubmissionAttempts } from './submission-attempts.ts'
import styles from './terminal-delivery-strip.module.css'
import { TerminalPromptingContext, type TerminalPrompting } from './use-terminal-prompts.ts'

interface TerminalDeliveryStripProps {
  sessionId: string
  /** Whether the strip stands above the composer, or above the terminal of somebody who writes there. */
  placement: 'terminal' | 'composer'
  /** The composer below, to focus it. A composer that is opened for a prompt takes the focus itself. */
  composer?: RefObject<PromptComposerHandle | null>
  /** Something else stands between the strip and the composer. */
  detached?: boolean
}

/** Says what became of the last prompt for the agent's terminal, and offers what the person can do about it. */
export function TerminalDeliveryStrip(props: TerminalDeliveryStripProps) {
  const { sessionId, placement, composer, detached = false } = props
  const prompting = use(TerminalPromptingContext)
  const isComposerShown = useComposerShown(sessionId)
  // Outside a provider the context is null, and nothing is shown. The hooks stand above both early
  // returns, because React needs the same hooks in the same order on each render.
  if (!prompting) return null
  if (placement === 'composer' && !showsComposerStrip(prompting.session, isComposerShown)) return null
  const place = placement === 'terminal' ? styles.terminal : detached ? styles.detached : styles.attached
  // The ref is read when the function is called, not while rendering. If no composer was passed or
  // the ref is still empty, the call does nothing.
  return <DeliveryStrip prompting={prompting} className={place} writeOn={() => composer?.current?.focus()} />
}

interface DeliveryStripProps {
  prompting: TerminalPrompting
  className: string | undefined
  /** Focuses the composer, because the strip disappears when its prompt is back there. */
  writeOn: () => void
}

function DeliveryStrip({ prompting, className, writeOn }: DeliveryStripProps) {
  const t = useTranslation()
  const { session, prompts } = prompting
  // Both ids come from the prompts object: one is set while a staged prompt is being turned into
  // an attempt, the other names a staged prompt that was found to be gone. They feed the phase
  // below, together with the session record and the stored attempts.
  const { recoveringId, finishedDeliveryId } = usePageValue(prompts.state)
  const attempts = useSubmissionAttempts(session.id)
  const phase = terminalDeliveryPhase(session, attempts, { recoveringId, finishedDeliveryId })
  // Called here and not beside the buttons, because recovering a staged prompt stores it as an
  // attempt, which can swap the staged buttons for the attempt's while the new session is still
  // starting. State kept in those components would go with them, and so would the failure message.
  const replacement = useSendInNewSession(prompting)
  if (!phase) return null
  // A staged phase is passed on as it is, while an attempt is wrapped with a flag for where it
  // came from. An attempt with origin 'staged_prompt' gives fromStaged true; one without an origin
  // gives false.
  const notice = terminalDeliveryNotice(
    phase.kind === 'staged'
      ? phase
      : { submission: phase.attempt, fromStaged: phase.attempt.origin === 'staged_prompt' },
    isAtRest(session),
  )
  const Icon = notice.tone === 'warning' ? TriangleAlert : Info
  // An attempt has its whole text, a staged delivery just a preview. Text made of blanks, such as
  // that of a prompt with files alone, trims to '' and gets no preview line.
  const preview = phase.kind === 'staged' ? phase.delivery.promptPreview : phase.attempt.text
  return (
    <section
      aria-label={t('chat.terminalMode.delivery.label')}
      className={mergeClassNames(styles.strip, className)}
      data-tone={notice.tone}
    >
      <Icon aria-hidden className={iconClass('sm', styles.icon)} />
      <div className={styles.words}>
        <p role="status">{terminalDeliveryNoticeText(notice, session.adapterName, t)}</p>
        {preview.trim() && <p className={styles.preview}>{preview.trim()}</p>}
        {phase.kind === 'attempt' && phase.attempt.id === replacement.failure?.attemptId && (
          <p role="alert" className={styles.failure}>
            {t('chat.terminalMode.delivery.startFailed')}: {replacement.failure.message}
          </p>
        )}
      </div>
      <div className={styles.actions}>
        {phase.kind === 'staged' ? (
          <StagedActions key={phase.delivery.deliveryId} {...{ prompting, phase, replacement, writeOn }} />
        ) : (
          <AttemptActions key={phase.attempt.id} {...{ prompting, phase, replacement, writeOn }} />
        )}
      </div>
    </section>
  )
}

/**
 * Kind narrows the phase to one member of the union, so a set of buttons can read its delivery or
 * attempt without checking the kind again.
 */
interface ActionsProps<Kind extends TerminalDeliveryPhase['kind']> extends Pick<DeliveryStripProps, 'writeOn'> {
  prompting: TerminalPrompting
  phase: Extract<TerminalDeliveryPhase, { kind: Kind }>
  replacement: ReturnType<typeof useSendInNewSession>
}

/**
 * Taking the prompt back and sending it in a new session exclude each other: takesPrompts decides
 * which is offered. Both need canCancel, because both recover the prompt first, which cancels it
 * in the back end.
 */
function StagedActions({ prompting, phase: { delivery }, replacement, writeOn }: ActionsProps<'staged'>) {
  const t = useTranslation()
  const { session, prompts } = prompting
  const { id: sessionId } = session
  const { canCancel, canSubmit, deliveryId, status } = delivery
  const { recoveringId } = usePageValue(prompts.state)
  // Without a delivery id the request names just the session and sends its held messages. With an
  // id it submits that one staged prompt.
  const sendNow = useDeliveryAction('chat.sendFailed.title', ({ agent }) =>
    deliveryId === undefined
      ? agent.sendHeldTerminalMessages(sessionId)
      : agent.submitStagedTerminalPrompt(sessionId, deliveryId),
  )
  const discard = useDeliveryAction('chat.terminalMode.delivery.discardFailed', ({ agent }) =>
    agent.cancelStagedTerminalPrompt(sessionId, deliveryId, status),
  )
  // Keeps the actions from overlapping. During a send recoveringId is null, so the button for
  // taking back is disabled; during a recovery it shows its loading state instead. A second
  // recovery would end at once anyway, since recoverStagedPrompt returns undefined while
  // recoveringId is set.
  const isBusy = recoveringId !== null || sendNow.isPending || discard.isPending
  return (
    <>
      {(canSubmit || deliveryId === undefined) && (
        <Button size="xs" loading={sendNow.isPending} onClick={() => sendNow.mutate()}>
          {t('chat.terminalMode.delivery.sendNow')}
        </Button>
      )}
      {canCancel && takesPrompts(session) && (
        <Button
          size="xs"
          loading={recoveringId !== null}
          disabled={isBusy && recoveringId === null}
          onClick={() => void prompts.takeBackStagedPrompt().then(writeOn)}
        >
          {t('chat.terminalMode.delivery.takeBack')}
        </Button>
      )}
      {canCancel && !takesPrompts(session) && (
        <SendInNewSession
          isPending={replacement.isPending || recoveringId !== null}
          onClick={async () => replacement.send(await prompts.recoverStagedPrompt())}
        />
      )}
      {canCancel && <DiscardButton disabled={isBusy} onDiscard={() => discard.mutate()} />}
    </>
  )
}

function AttemptActions({ prompting, phase: { attempt }, replacement, writeOn }: ActionsProps<'attempt'>) {
  const t = useTranslation()
  const client = useBackendClient()
  const { session, prompts } = prompting
  // Attachments with nothing but a summary are only in the back end, so the composer can't have them back.
  const isOutOfReach = Boolean(attempt.attachmentSummaries?.length)
  // An attempt with attachment summaries can only be copied or discarded. Any other goes back to
  // the composer if the session takes prompts, and to a new session if it doesn't.
  return (
    <>
      {isOutOfReach && (
        <CopyButton
          size="xs"
          text={attempt.text}
          label={t('chat.terminalMode.delivery.copy')}
          copiedLabel={t('toast.copied')}
          announcement={t('chat.terminalMode.delivery.copied')}
        />
      )}
      {!isOutOfReach && takesPrompts(session) && (
        <Button
          size="xs"
          onClick={() => {
            prompts.restoreAttemptToComposer(attempt.id)
            // Comes after the restore, which writes the draft and marks the composer as opened. A
            // composer that isn't rendered yet has no handle here, and this call is then a no-op.
            writeOn()
          }}
        >
          {t('chat.terminalMode.delivery.putBack')}
        </Button>
      )}
      {!isOutOfReach && !takesPrompts(session) && (
        <SendInNewSession isPending={replacement.isPending} onClick={() => replacement.send(attempt)} />
      )}
      <DiscardButton disabled={replacement.isPending} onDiscard={() => discardAttempt(client, session.id, attempt)} />
    </>
  )
}

/** Runs an action on the staged prompt. The back end answers false when that is gone, or can't be sent now. */
function useDeliveryAction(
  title: 'chat.sendFailed.title' | 'chat.terminalMode.delivery.discardFailed',
  request: (client: BackendClient) => Promise<boolean>,
) {
  const client = useBackendClient()
  // Translated when the message is shown and not at render, so it has the language of that moment.
  const tell = (message: string) => toast.error({ id: 'terminal-delivery', title: translate(title), message })
  return useMutation({
    mutationFn: () => request(client),
    // An answer of false still resolves the promise, so it arrives here and not in onError. True
    // ends the expression without a message; false shows the text for a prompt that couldn't be
    // handled now.
    onSuccess: (isDone) => isDone || tell(translate('chat.terminalMode.delivery.notSentNow')),
    onError: ({ message }) => tell(message),
  })
}

/**
 * Must fit both discardAttempt and the attempt phase, as the same object is used for either.
 */
type Attempt = Parameters<typeof discardAttempt>[2] & Extract<TerminalDeliveryPhase, { kind: 'attempt' }>['attempt']

/** Sends the prompt in another session. The strip shows a failure itself, because a toast would cover its buttons. */
function useSendInNewSession({ session, onOpenSession }: TerminalPrompting) {
  // Kept with the attempt's id, so that the strip shows the message under the attempt that failed
  // and not under a later one.
  const [failure, setFailure] = useState<{ attemptId: string; message: string }>()
  // The callback gets a copy of the current session's record with just the id replaced, so the
  // other fields are still those of the old session.
  const { isPending, startReplacementSession } = useReplacementSession(session, (id) =>
    onOpenSession?.({ ...session, id }),
  )
  return {
    failure,
    isPending,
    send(attempt: Attempt | undefined): void {
      // A recovery that found no prompt, or failed, answers undefined. No session is started then.
      if (!attempt) return
      // Removes the message of an earlier try before the next one starts.
      setFailure(undefined)
      startReplacementSession(null, attempt).catch(({ message }: Error) =>
        setFailure({ attemptId: attempt.id, message }),
      )
    },
  }
}

/**
 * The result of onClick is dropped, even when it is a promise, so the callback has to deal with
 * its own failures.
 */
function SendInNewSession({ isPending, onClick }: { isPending: boolean; onClick: () => unknown }) {
  const t = useTranslation()
  return (
    <Button size="xs" loading={isPending} onClick={() => void onClick()}>
      {t('chat.terminalMode.delivery.startNew')}
    </Button>
  )
}

function DiscardButton({ disabled, onDiscard }: { disabled: boolean; onDiscard: () => void }): ReactNode {
  const t = useTranslation()
  // Belongs to one prompt: the keys on the button sets remount them when the delivery or attempt
  // id changes, which also closes an open question about the previous prompt.
  const [isAsked, setAsked] = useState(false)
  return (
    <>
      <Button size="xs" variant="ghost" disabled={disabled} onClick={() => setAsked(true)}>
        {t('chat.terminalMode.delivery.discard')}
      </Button>
      {isAsked && <DiscardPromptDialog onConfirm={onDiscard} onClose={() => setAsked(false)} />}
    </>
  )
}
