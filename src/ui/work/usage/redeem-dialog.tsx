/*
 * Lets a person spend a usage reset credit in two steps, and lists the windows that the credit
 * would reset. The dialog starts from the snapshot and credit it is given, but follows the cached
 * usage and compares the credit with that newer reading right before it sends the request. An
 * answer, or a credit that has changed, ends the flow, and the main button then only closes the
 * dialog. A failed request leaves the dialog at its second step, where the same button tries again
 * with the same request id.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { ResetCredit, UsageResetOutcome, UsageSnapshot } from '#common/agents/usage.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { durationText } from './prompt-cache.ts'
import { offeredCredit, requestIdOf, useRedeemUsageReset, windowsOfCredit } from './redeem-reset.ts'
import { formatPercent, windowLabel } from './usage-text.ts'
import { useAgentUsage } from './use-agent-usage.ts'
import styles from './usage.module.css'

interface UsageResetWindowsProps {
  snapshot: UsageSnapshot
  credit: ResetCredit
  /**
   * Decides both which windows have already ended and how much time the others have left.
   */
  now: number
}

/** The used-up windows that a credit would reset. */
export function UsageResetWindows({ snapshot, credit, now }: UsageResetWindowsProps) {
  const t = useTranslation()
  const windows = windowsOfCredit(snapshot, credit, now)
  // Nothing is left when each window that the credit names has ended, and an empty list would only
  // take up space.
  if (windows.length === 0) return null
  return (
    <ul className={styles.resets}>
      {windows.map((window) => (
        <li key={window.kind}>
          <span className={mergeClassNames(window.usedPct >= 100 && styles.danger)}>
            {t('chat.usage.resetWindowUsed', {
              window: windowLabel(t, window),
              percent: formatPercent(t, window.usedPct),
            })}
          </span>
          {window.resetAt !== null && (
            <small>{t('chat.usage.resetsAt', { time: durationText(t, window.resetAt - now) })}</small>
          )}
        </li>
      ))}
    </ul>
  )
}

interface RedeemUsageResetDialogProps {
  snapshot: UsageSnapshot
  accountId: string | null
  accountName: string
  /** The credit that the person wants to spend. */
  credit: ResetCredit
  onClose: () => void
}

/**
 * The `satisfies` clause makes the type check fail when an outcome code has no text here.
 */
const outcomeTexts = {
  reset: 'chat.usage.redeem.done',
  nothing_to_reset: 'chat.usage.redeem.nothing',
  already_redeemed: 'chat.usage.redeem.already',
  no_credit: 'chat.usage.redeem.noCredit',
} as const satisfies Record<UsageResetOutcome['code'], string>

/** Spends a credit. That can't be undone, so it asks twice, and stops when the offered credit has changed meanwhile. */
export function RedeemUsageResetDialog({
  snapshot,
  accountId,
  accountName,
  credit,
  onClose,
}: RedeemUsageResetDialogProps) {
  const t = useTranslation()
  // `Date.now` is passed as the initializer, so it runs once, when the dialog opens. The listed
  // windows and times therefore stay put while the person decides.
  const [shownAt] = useState(Date.now)
  const [step, setStep] = useState<'warning' | 'confirm'>('warning')
  // Goes from false to true and never back, so a new dialog has to be opened for the changed
  // credit.
  const [hasChanged, setChanged] = useState(false)
  const { adapterId } = snapshot
  const pair = { adapterId, accountId }
  // After an attempt whose follow-up read fails, the redemption stores a null snapshot. The code
  // below therefore tells a missing snapshot from one that no longer offers the credit.
  const { data: latest, isFetching, refetch } = useAgentUsage(adapterId, accountId, true, 'cached')
  const redeem = useRedeemUsageReset(useBackendClient(), useQueryClient())
  const { data: outcome, error, isPending } = redeem

  function confirm(): void {
    if (outcome) return onClose()
    // The main button is only marked with `aria-disabled` during a read, so its clicks still get
    // here. Going on then would compare the credit with a reading that is about to be replaced.
    if (isPending || isFetching || hasChanged) return
    if (step === 'warning') return setStep('confirm')
    // Without a snapshot the credit can't be checked, so this click only reads the usage again. It
    // takes another click to spend anything.
    if (!latest?.snapshot) return void refetch()
    // Takes the time anew instead of `shownAt`: with a window that resets at 12:00, a dialog
    // opened at 11:59 and confirmed at 12:01 finds no window left and spends nothing.
    const isGone = windowsOfCredit(latest.snapshot, credit, Date.now()).length === 0
    // The credit must still be the one offered first. If another has taken its place, the person
    // agreed to something else, so the dialog stops rather than spend that one.
    if (isGone || offeredCredit(latest.snapshot)?.id !== credit.id) return setChanged(true)
    // The request id is stored before the request leaves and is dropped only on an answer, so a
    // retry after an error sends the same one.
    redeem.mutate({ ...pair, creditId: credit.id, requestId: requestIdOf(pair, credit.id) })
  }
  const isOver = outcome !== undefined || hasChanged
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('chat.usage.redeem.title', { account: accountName })}</DialogTitle>
          <DialogDescription>
            {t(step === 'warning' ? 'chat.usage.redeem.warning' : 'chat.usage.redeem.confirm')}
          </DialogDescription>
        </DialogHeader>
        {!isOver && <UsageResetWindows snapshot={latest?.snapshot ?? snapshot} credit={credit} now={shownAt} />}
        {!isOver && !latest?.snapshot && <p role="status">{t('chat.usage.redeem.unknown')}</p>}
        {outcome && <p role="status">{t(outcomeTexts[outcome.code])}</p>}
        {hasChanged && <p role="alert">{t('chat.usage.redeem.changed')}</p>}
        {error && (
          <p role="alert" className={styles.danger}>
            {t('chat.usage.redeem.failed', { reason: error.message })}
          </p>
        )}
        <DialogFooter>
          {!isOver && <Button onClick={onClose}>{t('common.cancel')}</Button>}
          {/* Another button for each step: neither a double click nor a key that is held down answers both questions. */}
          <Button
            key={step}
            variant="primary"
            loading={isPending}
            aria-disabled={(isFetching && !isOver) || undefined}
            onClick={({ detail: clicks }) => {
              // The browser counts quick clicks in `detail`: 1 for the first, 2 for the second,
              // and 0 for a click made with the keyboard. The new button of the next step appears
              // under the same pointer, so its key alone wouldn't stop the second half of a double
              // click.
              if (clicks > 1) return
              if (hasChanged) onClose()
              else confirm()
            }}
          >
            {t(
              isOver
                ? 'common.close'
                : step === 'warning'
                  ? 'chat.usage.redeem.next'
                  : error
                    ? 'agent.retry'
                    : 'chat.usage.redeem.action',
            )}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
