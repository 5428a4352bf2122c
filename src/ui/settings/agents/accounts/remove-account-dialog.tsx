/*
 * Confirms the removal of an account after showing what goes with it. The impact is loaded first
 * and provides the running sessions, the affected tasks and the ids of the conversations to be
 * deleted. If there are such conversations, a checkbox ties the agreement to exactly that list,
 * and the same list is sent with the removal. A failed removal loads the impact again, which can
 * call for a new agreement.
 */
import { useState } from 'react'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useClaudeAccountRemovalImpact } from '#ui/work/agents/adapter-queries.ts'
import styles from '../agents.module.css'
import { useAccountChange } from './use-account-change.ts'

interface RemoveAccountDialogProps {
  accountId: string
  name: string
  onClose: () => void
}

/** Removes an account once the person has agreed to the conversations that go with it. */
export function RemoveAccountDialog({ accountId, name, onClose }: RemoveAccountDialogProps) {
  const t = useTranslation()
  // `impact` is undefined until loaded. After a failed reload there may be both an error and an
  // earlier impact, and both are shown then.
  const { data: impact, error, refetch } = useClaudeAccountRemovalImpact(accountId)
  const { isPending, mutate } = useAccountChange()
  // Holds the very array that was agreed to instead of a flag. `isAgreed` compares by identity, so
  // when a reload brings a different array, the box is unticked by itself. With no conversations
  // to delete, no agreement is needed and no box appears.
  const [agreedTo, setAgreedTo] = useState<readonly string[] | null>(null)
  // What comes in addition is agreed to anew.
  const isAgreed = impact && (impact.deletedSessions === 0 || agreedTo === impact.deletedSessionIds)
  // Sends the ids that were on display, so the back end learns which deletions the person saw and
  // not just that they confirmed.
  const remove = () =>
    mutate((agent) => agent.deleteClaudeAccount(accountId, impact?.deletedSessionIds ?? []), {
      onSuccess: onClose,
      // The impact may have changed in the meantime, for instance through a new conversation, so
      // it is loaded again. `void` drops the promise, whose outcome appears through `error` and
      // `impact`.
      onError: () => void refetch(),
    })
  // `open` is constant, since the parent shows the dialog by mounting it. A request to close, such
  // as Escape, is passed on to `onClose`.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent role="alertdialog" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('settings.agents.removeAccountTitle', { name })}</DialogTitle>
          <DialogDescription>{t('settings.agents.removeAccountBody')}</DialogDescription>
        </DialogHeader>
        {error ? (
          <p role="alert" className={styles.error}>
            {error.message}
          </p>
        ) : (
          !impact && <LoadingStatus label={t('common.loading')} />
        )}
        {impact && impact.runningSessions > 0 && (
          <p>{t('settings.agents.removeAccountRunning', { count: impact.runningSessions })}</p>
        )}
        {impact && impact.tasks.length > 0 && (
          <ul className={styles.bullets}>
            {impact.tasks.map((task) => (
              <li key={task.id}>{task.name}</li>
            ))}
          </ul>
        )}
        {impact && impact.deletedSessions > 0 && (
          <label className={styles.agree}>
            <Checkbox
              checked={isAgreed === true}
              onCheckedChange={(checked) => setAgreedTo(checked === true ? impact.deletedSessionIds : null)}
            />
            {impact.tasks.length > 0
              ? t('settings.agents.removeAccountAcknowledge', {
                  count: impact.deletedSessions,
                  tasks: impact.tasks.length,
                })
              : t('settings.agents.removeAccountAcknowledgeNoTasks', { count: impact.deletedSessions })}
          </label>
        )}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button variant="destructive" loading={isPending} aria-disabled={!isAgreed} onClick={remove}>
            {t('settings.agents.removeAccount')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
