/*
 * Confirms that an account is to be signed in with another login, and warns of running sessions
 * and of the program's own login where they apply. It changes nothing itself: confirming closes it
 * and hands over to the caller's `onConfirm`.
 */
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { accountIdOf } from '#ui/work/agents/use-account-data.ts'

interface SwitchAccountDialogProps {
  account: ListedAgentAccount
  name: string
  /** Opens the sign-in, whose new login takes the place of the old one. */
  onConfirm: () => void
  onClose: () => void
}

/**
 * Any state but these two counts as running, including states added later.
 */
const isRunning = ({ state }: SessionRecord) => state !== 'terminated' && state !== 'disconnected'

export function SwitchAccountDialog({ account, name, onConfirm, onClose }: SwitchAccountDialogProps) {
  const t = useTranslation()
  // A session without an account has undefined or null as its `accountId`; both become null so
  // that they match the program's own login. The count is 0 until the sessions are loaded, so the
  // warning can appear a moment late.
  const { data: count = 0 } = useAgentSessions(
    (sessions) =>
      sessions.filter(
        (session) =>
          session.adapterId === account.baseAdapterId &&
          (session.accountId ?? null) === accountIdOf(account) &&
          isRunning(session),
      ).length,
  )
  // Conditions that don't hold leave `false`, which is filtered out so that `warnings.length`
  // counts real texts and an empty warning box is avoided.
  const warnings = [
    count > 0 && t('settings.agents.switchAccount.runningKeep', { count }),
    account.isCli && t('settings.agents.switchAccount.cliWarning'),
  ].filter((text) => text !== false)
  return (
    <ConfirmDialog
      open
      title={t('settings.agents.switchAccount.confirmTitle', { name })}
      description={
        <>
          {t('settings.agents.switchAccount.bodyPrefix')} <strong>{name}</strong>
          {t('settings.agents.switchAccount.bodySuffix')} {t('settings.agents.switchAccount.browserHint')}
        </>
      }
      warning={
        warnings.length > 0 && (
          <>
            {warnings.map((text) => (
              <p key={text}>{text}</p>
            ))}
          </>
        )
      }
      confirmLabel={t('settings.agents.switchAccount.confirm')}
      onConfirm={() => {
        // Closes first, so that this dialog is already on its way out when the sign-in opens.
        onClose()
        onConfirm()
      }}
      onClose={onClose}
    />
  )
}
