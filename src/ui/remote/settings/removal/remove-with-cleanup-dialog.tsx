/*
 * Confirms the removal of a saved host and lets the person tick what else goes: things on this
 * computer and, if it can be reached, things on the host. Two probes, given a session number, ask
 * the host about its key entry and its use; computeCleanupGating turns their answers, the
 * passwords and the ticks into notices, blocked rows and the options to send. Remove sends these.
 * Either the host is gone and onRemoved runs, or the report stays in the dialog and the host is
 * asked again.
 */
import { TriangleAlert } from 'lucide-react'
import { useId, useState } from 'react'
import { listWorkingSessions, type RemovalReport } from '#common/remote/cleanup-report.ts'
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
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRemoveConnectionWithCleanup } from '#ui/remote/data/actions.ts'
import { describeCleanupFailures, describeRemains } from '#ui/remote/data/cleanup-report-toast.ts'
import { canAnswerSsh } from '#ui/remote/data/connect-failures.ts'
import { useAuthorizedKeysCleanupPreview, useDaemonUsageProbe } from '#ui/work/machines/reads.ts'
import { describeAddress } from '../hosts/describe-host.ts'
import styles from '../remote-settings.module.css'
import { CleanupCheckRow } from './cleanup-check-row.tsx'
import { CleanupGateNotices } from './cleanup-gate-notices.tsx'
import { computeCleanupGating, type CleanupToggles } from './cleanup-gating.ts'
import type { RemovalDialogProps } from './remove-host-dialog.tsx'
import { useCleanupProbeSession } from './use-cleanup-probe-session.ts'

/**
 * The match is anchored at the end: a separator, the fixed prefix and exactly eight lowercase hex
 * digits. A name with 1a2b3c4d after the prefix passes, the same name with .pub behind it doesn't.
 * An undefined path is tested as an empty text and fails.
 */
const isGeneratedKey = (path: string | undefined) => /[/\\]id_ed25519_orvane_[\da-f]{8}$/.test(path ?? '')

/** Asks what goes with the host: here, and on the host itself, as far as that can be reached. */
export function RemoveWithCleanupDialog({ config, open, onClose, onRemoved }: RemovalDialogProps) {
  const t = useTranslation()
  const passwordId = useId()
  const isSsh = connectionKinds[config.type].hostAccess === 'ssh'
  // Both key rows, the key preview and the first ticks of these rows depend on this, so a key
  // under another name isn't offered for deletion.
  const hasOwnKey = isSsh && isGeneratedKey(config.sshIdentityFile)
  const name = config.name || describeAddress(config)
  // Read once, on the first render; a later change of config leaves the ticks alone. localKey
  // stays false in here, since its row keeps the choice in keyChoice.
  const [toggles, setToggles] = useState<CleanupToggles>({
    knownHosts: config.knownHostsPath !== undefined,
    localKey: false,
    remoteAuthorizedKeys: hasOwnKey,
    // The tasks and conversations there would go, too.
    remoteUninstall: false,
    forceRemoteUninstall: false,
  })
  // Kept apart from the password that was last submitted, so the probes don't start anew with each
  // letter typed.
  const [typedPassword, setTypedPassword] = useState('')
  const { probeSession, checkedPassword, checkConnection, resetCheckedPassword } = useCleanupProbeSession(open)
  const password = checkedPassword ?? undefined
  // Asked while the dialog is open and the host has a generated key; for other hosts there is no
  // row that needs the answer.
  const keyPreview = useAuthorizedKeysCleanupPreview(config, open && hasOwnKey, password, probeSession)
  const usageProbe = useDaemonUsageProbe(config, open, password, probeSession)
  const gating = computeCleanupGating({ usageProbe, keyPreview, typedPassword, checkedPassword, toggles })
  // Undefined until the person clicks the row. Up to then the tick follows the gating: with a
  // generated key it is off while cleanup on the host is gated or blocked, and comes on once
  // neither holds. After a click the choice stands, false included, because ?? doesn't pass over
  // false.
  const [keyChoice, setKeyChoice] = useState<boolean>()
  // With the key goes the way to what stays on a host that can't be cleaned up now.
  const takesLocalKey = keyChoice ?? (hasOwnKey && !gating.remoteCleanupBlocked && !gating.remoteCleanupGated)
  // localKey comes last so that it replaces any value for it in gating.options, which was computed
  // from toggles that don't know the choice.
  const options = { ...gating.options, localKey: takesLocalKey }
  const { mutateAsync, isPending } = useRemoveConnectionWithCleanup()
  /** The report of an attempt that left something on the host which was to go. */
  const [unfinished, setUnfinished] = useState<RemovalReport>()

  // A row disabled by its caller shows no tick, yet its toggle keeps the value, so the tick is
  // back once the row is enabled. While the removal runs, rows can't be changed but still show
  // their ticks.
  const row = (option: keyof CleanupToggles, texts: { title: string; description: string }, disabled = false) => (
    <CleanupCheckRow
      {...texts}
      checked={(option === 'localKey' ? takesLocalKey : toggles[option]) && !disabled}
      disabled={disabled || isPending}
      onToggle={(checked) =>
        option === 'localKey' ? setKeyChoice(checked) : setToggles({ ...toggles, [option]: checked })
      }
    />
  )
  // Serves the Cancel button and the dialog's own request to close. While the removal runs it does
  // nothing, so the report still finds the dialog open. Both passwords and the report are dropped
  // for the next opening; the ticks stay.
  const close = () => {
    if (isPending) return
    resetCheckedPassword()
    setTypedPassword('')
    setUnfinished(undefined)
    onClose()
  }
  // Has three ends: the host is removed and the caller takes over, a report says that it wasn't,
  // or the call throws and a toast tells why. After the last two the dialog stays open for another
  // try.
  const remove = async () => {
    setUnfinished(undefined)
    try {
      // Sends the password as it stands in the field, checked or not; an empty one is left out.
      const report = await mutateAsync({ config, options, password: typedPassword || undefined })
      // The dialog goes with the host.
      if (report.isRemoved) return onRemoved()
      setUnfinished(report)
      // The attempt may have changed the host, so the probes get a new session, and the typed
      // password now counts as the checked one.
      checkConnection(typedPassword)
    } catch (err) {
      toast.error({ title: t('remote.cleanup.removeFailed', { name }), cause: err })
    }
  }
  const { daemonUsage } = gating
  const working = daemonUsage ? listWorkingSessions(daemonUsage).length : 0
  const busyTerminals = daemonUsage?.busyTerminals ?? []
  // Holds no, one or two sentences. With 2 working sessions and 1 busy terminal, both are joined
  // by a space under the force row. With neither, the joined text is empty and the || there falls
  // through to the sentence about clients.
  const inUse = [
    ...(working > 0 ? [t('remote.cleanup.forceHelp.sessions', { count: working })] : []),
    ...(busyTerminals.length > 0
      ? [t('remote.cleanup.forceHelp.programs', { names: nameSome(t, busyTerminals) })]
      : []),
  ]
  // Disables both rows for the host and takes the force row away. That one needs a daemon in use
  // and a ticked uninstall as well, since it has nothing to force without them.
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
        {isSsh && (config.knownHostsPath !== undefined || hasOwnKey) && (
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
          {isSsh && gating.sshAuthFailed && canAnswerSsh() && (
            <Field label={t('remote.cleanup.password')} htmlFor={passwordId}>
              <form
                className={styles.withButton}
                onSubmit={(event) => {
                  // A native submit would load the page anew, and the dialog would be lost with
                  // it.
                  event.preventDefault()
                  // The one way a typed password reaches the probes before a removal has been
                  // tried.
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
        {unfinished && (
          <NoticeCard tone="warning" icon={TriangleAlert} title={t('remote.cleanup.notRemoved', { name })}>
            {[...describeRemains(unfinished.remains, t), ...describeCleanupFailures(unfinished)].map((text) => (
              <p key={text}>{text}</p>
            ))}
            <p>{t('remote.cleanup.notRemovedHint')}</p>
          </NoticeCard>
        )}
        <DialogFooter>
          <Button disabled={isPending} onClick={close}>
            {t('common.cancel')}
          </Button>
          <Button
            variant="destructive"
            loading={isPending}
            // What can be taken back there is not known before.
            disabled={gating.remoteCleanupProbing}
            onClick={() => void remove()}
          >
            {t('remote.dialog.remove')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
