/*
 * Confirms signing an agent's account out and clears its stored sign-in through
 * `useAccountChange`. The same dialog serves added accounts and the program's own login.
 */
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAccountChange } from './use-account-change.ts'

interface SignOutDialogProps {
  adapterId: string
  agentName: string
  /** Null for the program's own login. */
  accountId: string | null
  onClose: () => void
}

export function SignOutDialog({ adapterId, agentName, accountId, onClose }: SignOutDialogProps) {
  const t = useTranslation()
  const { isPending, mutate } = useAccountChange()
  // A null `accountId` adds the warning about the program's own login. Closing hangs on
  // `onSuccess`, so after a refusal the dialog stays open beside the toast and can be confirmed
  // again.
  return (
    <ConfirmDialog
      open
      destructive
      pending={isPending}
      title={t('settings.agents.signOutConfirmTitle')}
      description={
        <>
          {t('settings.agents.authClearConfirmPrefix')} <strong>{agentName}</strong>
          {t('settings.agents.authClearConfirmSuffix')}
        </>
      }
      warning={accountId === null && t('settings.agents.switchAccount.cliWarning')}
      confirmLabel={t('settings.agents.signOut')}
      onConfirm={() => mutate((agent) => agent.clearAdapterAuth(adapterId, accountId), { onSuccess: onClose })}
      onClose={onClose}
    />
  )
}
