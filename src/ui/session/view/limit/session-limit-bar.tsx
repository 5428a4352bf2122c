/*
 * Turns a session's limit facts into the bar above the composer and carries out what the person
 * picks there. `limitFactsOf` feeds the gate, which hands its card props to `LimitCard`; that
 * component takes context, options and model from `useLimitModel` and gives the finished model to
 * `LimitBar`. Choices come back as `LimitCommand` values through `run`, which sends them on as
 * mutations, pane callbacks, setting changes or calls to the parent. The pending state of the
 * mutations flows back into the bar as `busy`.
 */
import { use, useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { translate, useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRecord } from '#ui/session/transcript/requests/session-record.ts'
import { useContinueAsRequest } from '../accounts/continue-as-request.tsx'
import {
  useCancelContinueAfterReset,
  useContinueAfterReset,
  useRetryTurnNow,
  useSendHeldNow,
} from '../actions/turns.ts'
import { LimitCardGate, type LimitCardProps } from '../cards/limit-card-gate.tsx'
import { SessionPaneContext } from '../session-pane.ts'
import { automaticModes } from './automatic-mode-submenu.tsx'
import type { LimitCommand } from './limit-bar-model.ts'
import { LimitBar } from './limit-bar.tsx'
import { limitAutomaticHint, useLimitHintDismissal } from './limit-hint.ts'
import { LimitSettingsDialog } from './limit-settings-dialog.tsx'
import { limitFactsOf } from './limit-facts.ts'
import type { LimitFacts } from './limit-steps.ts'
import { useLimitMode, useLimitModel } from './use-limit-model.ts'

export interface SessionLimitBarProps {
  session: SessionRecord
  onOpenSession?: ((session: SessionRecord) => void) | undefined
}

/** The bar above a composer that says how a usage limit affects the session, and how it can continue. */
export function SessionLimitBar({ session, onOpenSession }: SessionLimitBarProps) {
  // Kept outside the gate, so an open settings dialog stays when the gate stops drawing the card.
  const [isChoosing, setChoosing] = useState(false)
  return (
    <>
      <LimitCardGate session={session} facts={limitFactsOf(session)}>
        {(card) => <LimitCard {...card} onOpenSession={onOpenSession} onSettings={() => setChoosing(true)} />}
      </LimitCardGate>
      {isChoosing && <LimitSettingsDialog onClose={() => setChoosing(false)} />}
    </>
  )
}

interface CardProps extends LimitCardProps<LimitFacts>, Pick<SessionLimitBarProps, 'onOpenSession'> {
  onSettings: () => void
}

function LimitCard({ session, facts, dismissed, onDismiss, onEngaged, onOpenSession, onSettings }: CardProps) {
  const t = useTranslation()
  const { id: sessionId, limitOutcome } = session
  const { onNewSessionFromSource, openContinuationDraft } = use(SessionPaneContext)
  // A pane may offer neither callback. `startNew` is then undefined, and `useLimitModel` drops the
  // options that need a new session.
  const startNew = onNewSessionFromSource ?? openContinuationDraft
  const { context, model, options } = useLimitModel(session, facts, startNew !== undefined)
  const [mode, setMode] = useLimitMode()
  // Belongs to this card alone: `useLimitModel` puts `false` in its context, and the value here
  // replaces it when the hint is worked out.
  const [hintSaved, setHintSaved] = useState(false)
  const hintDismissal = useLimitHintDismissal()
  const continueAs = useContinueAsRequest()
  const wait = useContinueAfterReset()
  const cancelWait = useCancelContinueAfterReset()
  const retry = useRetryTurnNow()
  const sendNow = useSendHeldNow()
  const starter = useSessionRecord(limitOutcome?.decidedBy ?? '')

  function run(command: LimitCommand): void {
    switch (command.kind) {
      case 'move': {
        const { option, stopLiveWork } = command
        // A falsy `stopLiveWork` adds no key at all, so the request then carries just `resumeWork`
        // and `trigger`.
        const how = { resumeWork: true, trigger: 'limit', ...(stopLiveWork && { stopLiveWork }) }
        // The bar may be gone by the time the person is asked whether the agent's work may be stopped.
        onEngaged()
        if (option.row) continueAs.request(session, option.row, option.name, how)
        return
      }
      case 'start': {
        const { account, accountId, strategy } = command.option
        return startNew?.(session, { adapterId: account.baseAdapterId, accountId, strategy })
      }
      case 'wait':
        return wait.mutate(
          { sessionId },
          {
            // A request can succeed and still queue nothing. Without this message the person would
            // get no answer to the click.
            onSuccess({ queued }) {
              if (!queued) toast.info({ title: translate('session.limitBar.waitNotPossible') })
            },
          },
        )
      case 'retry':
        return retry.mutate({ sessionId })
      case 'cancelWait':
        return cancelWait.mutate({ sessionId })
      case 'sendNow':
        return sendNow.mutate({ sessionId })
      case 'limitSettings':
        return onSettings()
      case 'setMode':
        setMode(command.mode)
        // A mode that was picked outside the hint resets the flag, so the confirmation follows a
        // choice made in the hint itself.
        return setHintSaved(command.fromHint === true)
      case 'dismissHint':
        return hintDismissal.dismiss()
      case 'dismiss':
        return onDismiss(command.keys)
      case 'openSession':
        // `starter` comes from the same lookup that sets `openable` in the model's context, so an
        // unknown session has nothing to open here.
        if (starter) onOpenSession?.(starter)
    }
  }

  // In the other steps the automatic hint stays off, even if the person hasn't dismissed it.
  const isAsked = model !== null && (model.step === 'ask' || model.step === 'waiting' || model.step === 'failed')
  const hint = limitAutomaticHint({ ...context, hintSaved, hintAutomatic: isAsked && hintDismissal.show }, options)
  const busy = continueAs.isPending || wait.isPending || cancelWait.isPending || sendNow.isPending || retry.isPending
  // Dismissal goes by the model's key, so a model with a new key shows the bar again. The dialog
  // sits outside that condition and survives when the bar disappears.
  return (
    <>
      {model && !dismissed.includes(model.key) && (
        <LimitBar model={{ ...model, busy }} hint={hint} automatic={automaticModes(t, mode)} onCommand={run} />
      )}
      {continueAs.dialog}
    </>
  )
}
