/*
 * Fetches the keys of an SSH host, shows their fingerprint for comparison and stores them once the
 * person confirms. The row opens the dialog, the dialog runs the query, and the confirmed keys
 * travel back up to the row, which saves them with the config. The query and the fingerprint are
 * exported too, for use without this dialog. Nothing is confirmed while a request is running.
 */
import { useQuery } from '@tanstack/react-query'
import { useId, useState } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { HostKeys } from '#common/remote/remote-bridge.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { ControlRow } from '#ui/components/settings/setting-field.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSaveConnectionWithHostKey } from '#ui/remote/data/actions.ts'
import { remoteQueryKeys } from '#ui/work/machines/remote-keys.ts'
import { remoteMember } from '#ui/work/machines/remote-member.ts'
import styles from '../remote-settings.module.css'

/**
 * What decides which host answers. These three also make up the query key, so another address
 * never shows the keys of the one before.
 */
type Address = Pick<ConnectionConfig, 'sshHost' | 'sshPort' | 'sshAlias'>

/** Asks the host for its keys anew, whenever somebody is to confirm them. */
export const useHostKeys = ({ sshHost = '', sshPort, sshAlias }: Address, { enabled = true } = {}) =>
  useQuery({
    queryKey: remoteQueryKeys.hostKeys(sshHost, sshPort, sshAlias),
    // A query function may not return undefined, so a missing answer becomes null. Port and alias
    // are left out of the request when they are empty.
    queryFn: async () =>
      (await remoteMember('getHostFingerprint')({
        sshHost,
        ...(sshPort && { sshPort }),
        ...(sshAlias && { sshAlias }),
      })) ?? null,
    enabled,
    staleTime: 0,
    gcTime: 0,
    retry: false,
    refetchOnWindowFocus: false,
  })

interface FingerprintProps {
  /**
   * The caller runs the query and passes it in, so its own buttons can follow the same state.
   */
  query: ReturnType<typeof useHostKeys>
  host: string
}

/** What the host showed, and how to tell whether it is the right one. */
export function Fingerprint({ query: { data, error, isFetching }, host }: FingerprintProps) {
  const t = useTranslation()
  // Comes before the look at the data, so that an earlier fingerprint is not shown while a new one
  // is on its way.
  if (isFetching) return <LoadingStatus label={t('remote.hostKey.loading', { host })} />
  // An error is shown in its own words. An answer without keys has no error and gets a general
  // text.
  if (!data) return <p role="alert">{error ? errorMessage(error) : t('remote.hostKey.missing', { host })}</p>
  return (
    <div className={styles.fingerprint}>
      <code aria-label={t('remote.hostKey.fingerprint')}>{data.fingerprint}</code>
      <p>{t('remote.hostKey.compare')}</p>
      <code>ssh-keygen -lf /etc/ssh/ssh_host_ed25519_key.pub</code>
    </div>
  )
}

interface HostKeyDialogProps {
  config: ConnectionConfig
  isSaving: boolean
  /**
   * Gets the whole answer, of which the row saves the raw keys and not the fingerprint.
   */
  onConfirm: (keys: HostKeys) => void
  onClose: () => void
}

export function HostKeyDialog({ config, isSaving, onConfirm, onClose }: HostKeyDialogProps) {
  const t = useTranslation()
  const query = useHostKeys(config)
  const host = config.sshHost ?? ''
  // Keys left from an earlier request do not count during a new one. The button to confirm is then
  // shown disabled, and gives way to a retry if the request ends without keys.
  const keys = query.isFetching ? undefined : query.data
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>{t('remote.hostKey.title', { host })}</DialogTitle>
        </DialogHeader>
        <Fingerprint query={query} host={host} />
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          {keys || query.isFetching ? (
            <Button variant="primary" disabled={!keys} loading={isSaving} onClick={() => keys && onConfirm(keys)}>
              {t('remote.hostKey.confirm')}
            </Button>
          ) : (
            <Button variant="primary" onClick={() => void query.refetch()}>
              {t('remote.hostKey.retry')}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

interface HostKeyRowProps {
  config: ConnectionConfig
  /** The address is being edited. */
  disabled: boolean
}

/** Whether the host's keys are confirmed. A machine that was set up anew has others, which are confirmed here. */
export function HostKeyRow({ config, disabled }: HostKeyRowProps) {
  const t = useTranslation()
  const id = useId()
  // The dialog is mounted only while this is true, so every opening starts a new query.
  const [isChecking, setChecking] = useState(false)
  // Pending here shows as loading on the dialog's button to confirm.
  const { mutate, isPending } = useSaveConnectionWithHostKey()
  return (
    <ControlRow
      label={t('remote.connectionFields.hostKey')}
      htmlFor={id}
      help={t(config.knownHostsPath ? 'remote.connectionFields.hostKeyPinned' : 'remote.connectionFields.hostKeyOpen')}
    >
      <Button id={id} size="sm" disabled={disabled} onClick={() => setChecking(true)}>
        {t('remote.connectionFields.hostKeyCheck')}
      </Button>
      {isChecking && (
        <HostKeyDialog
          config={config}
          isSaving={isPending}
          onClose={() => setChecking(false)}
          onConfirm={({ raw }) =>
            mutate(
              { config, hostKeys: raw },
              {
                // Only success closes the dialog. After a failure it stays open beneath the toast,
                // with the keys still there to confirm again.
                onSuccess: () => setChecking(false),
                onError: (err) => toast.error({ title: t('remote.host.saveFailed'), cause: err }),
              },
            )
          }
        />
      )}
    </ControlRow>
  )
}
