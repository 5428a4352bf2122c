import { useId, useState } from 'react'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemoveConnectionWithCleanup } from '#ui/remote/data/actions.ts'
import { useAuthorizedKeysCleanupPreview, useDaemonUsageProbe } from '#ui/remote/data/reads.ts'
import { describeAddress } from '../hosts/describe-host.ts'
import styles from '../remote-settings.module.css'
import { CleanupCheckRow } from './cleanup-check-row.tsx'
import { CleanupGateNotices } from './cleanup-gate-notices.tsx'
import { computeCleanupGating, type CleanupToggles } from './cleanup-gating.ts'
import type { RemovalDialogProps } from './remove-host-dialog.tsx'
import { useCleanupProbeSession } from './use-cleanup-probe-session.ts'

const isGeneratedKey = (path: string | undefined) => /[/\\]id_ed25519_orvane_[\da-f]{8}$/.test(path ?? '')

/** Asks what goes with the host: here, and on the host itself, as far as that can be reached. */
export function RemoveWithCleanupDialog({ config, open, onClose, onRemoved }: RemovalDialogProps) {
  const t = useTranslation()
  const passwordId = useId()
  const isSsh = connectionKinds[config.type].hostAccess === 'ssh'
  const hasOwnKey = isSsh && isGeneratedKey(config.sshIdentityFile)
  const name = config.name || describeAddress(config)
  const [toggles, setToggles] = useState<CleanupToggles>({
    knownHosts: config.knownHostsPath !== undefined,
    localKey: hasOwnKey,
    remoteAuthorizedKeys: hasOwnKey,
    // The tasks and conversations there would go, too.
    remoteUninstall: false,
    forceRemoteUninstall: false,
  })
  const [typedPassword, setTypedPassword] = useState('')
  const { probeSession, checkedPassword, checkConnection, resetCheckedPassword } = useCleanupProbeSession(open)
  const password = checkedPassword ?? undefined
  const keyPreview = useAuthorizedKeysCleanupPreview(config, open && hasOwnKey, password, probeSession)
  const usageProbe = useDaemonUsageProbe(config, open, password, probeSession)
  const gating = computeCleanupGating({ usageProbe, keyPreview, typedPassword, checkedPassword, toggles })
  const { mutateAsync, isPending } = useRemoveConnectionWithCleanup()

  const row = (option: keyof CleanupToggles, texts: { title: string; description: string }, disabled = false) => (
    <CleanupCheckRow
      {...texts}
      checked={toggles[option] && !disabled}
      disabled={disabled || isPending}
      onToggle={(checked) => setToggles({ ...toggles, [option]: checked })}
    />
  )
  const close = () => {
    if (isPending) return
    resetCheckedPassword()
    setTypedPassword('')
    onClose()
  }
  const { agentSessions = [], busyTerminals = [] } = gating.daemonUsage ?? {}
  const inUse = [
    ...(agentSessions.length > 0 ? [t('remote.cleanup.forceHelp.sessions', { count: agentSessions.length })] : []),
    ...(busyTerminals.length > 0
      ? [t('remote.cleanup.forceHelp.programs', { names: nameSome(t, busyTerminals) })]
      : []),
  ]
  const isSuppressed = gating.remoteCleanupSuppressed
  return (
    <Dialog open={open} onOpenChange={(next) => !next && close()}>
      <DialogContent role="alertdialog" showCloseButton={false} className={styles.removal}>
        <DialogHeader>
          <DialogTitle>{t('remote.dialog.removeTitle')}</DialogTitle>
          <DialogDescription>
            {t('remote.dialog.removeSimpleBodyPrefix')} <strong>{name}</strong>{' '}
            {t('remote.dialog.removeSimpleBodySuffix')}
          </DialogDescription>
        </DialogHeader>
        {isSsh && (toggles.knownHosts || toggles.localKey || config.knownHostsPath || hasOwnKey) && (
          <fieldset>
            <legend>{t('remote.cleanup.onThisComputer')}</legend>
            {config.knownHostsPath !== undefined &&
              row('knownHosts', {
                title: t('remote.cleanup.knownHosts'),
                description: t('remote.cleanup.knownHostsHelp'),
              })}
            {hasOwnKey &&
              row('localKey', { title: t('remote.cleanup.localKey'), description: t('remote.cleanup.localKeyHelp') })}
          </fieldset>
        )}
        <fieldset>
          <legend>{t('remote.cleanup.onHost', { name })}</legend>
          <CleanupGateNotices {...gating} />
          {isSsh && gating.sshAuthFailed && (
            <Field label={t('remote.cleanup.password')} htmlFor={passwordId}>
              <form
                className={styles.withButton}
                onSubmit={(event) => {
                  event.preventDefault()
                  checkConnection(typedPassword)
                }}
              >
                <Input
                  id={passwordId}
                  type="password"
                  autoComplete="off"
                  value={typedPassword}
                  onChange={({ target }) => setTypedPassword(target.value)}
                />
                <Button type="submit" disabled={typedPassword === '' || gating.remoteCleanupGated}>
                  {t('remote.cleanup.check')}
                </Button>
              </form>
            </Field>
          )}
          {hasOwnKey &&
            row(
              'remoteAuthorizedKeys',
              { title: t('remote.cleanup.remoteKey'), description: t('remote.cleanup.remoteKeyHelp') },
              isSuppressed,
            )}
          {row(
            'remoteUninstall',
            { title: t('remote.cleanup.uninstall'), description: t('remote.cleanup.uninstallHelp') },
            isSuppressed,
          )}
          {!isSuppressed &&
            gating.daemonInUse &&
            toggles.remoteUninstall &&
            row('forceRemoteUninstall', {
              title: t('remote.cleanup.force'),
              description: inUse.join(' ') || t('remote.cleanup.forceHelp.clients'),
            })}
        </fieldset>
        <DialogFooter>
          <Button disabled={isPending} onClick={close}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="destructive"
            loading={isPending}
            onClick={() =>
              // The dialog goes with the host.
              void mutateAsync({ config, options: gating.options, password: typedPassword || undefined }).then(
                onRemoved,
                (err: unknown) => toast.error({ title: t('remote.cleanup.removeFailed', { name }), cause: err }),
              )
            }
          >
            {t('remote.dialog.remove')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
