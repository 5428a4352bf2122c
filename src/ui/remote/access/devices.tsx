/*
 * Lists the devices that are signed in to remote access and lets the person remove one after
 * confirming. A row's button only puts its device into `removed`, which opens the one dialog that
 * the rows share; confirming there sends the id to the tunnel. Once that call settles, the dialog
 * closes and the list is read again, so a row goes when the new list lacks it, not at the click.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { Laptop, Smartphone } from 'lucide-react'
import { useState } from 'react'
import type { PairedDevice } from '#common/remote-access/tunnel.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { browserName } from './browser-name.ts'
import { useTunnelDevices } from './tunnel-reads.ts'
import styles from './access.module.css'

/** The browsers that get into this Orvane, each of which can be shut out. */
export function SignedInDevices() {
  const t = useTranslation()
  const { tunnel } = useBackendClient()
  const queryClient = useQueryClient()
  const { data: devices = [], isPlaceholderData, error } = useTunnelDevices()
  // Holds the device itself, not just a flag, because the dialog needs its name, its id and
  // whether it is the current one.
  const [removed, setRemoved] = useState<PairedDevice>()
  const revoke = useMutation({
    mutationFn: (id: string) => tunnel.revokeDevice(id),
    onError: (err) => toast.error({ title: t('remoteAccess.device.removeFailed'), cause: err }),
    // Runs after failure too, so the dialog closes and the list is refreshed either way. Returning
    // the promise keeps the mutation pending until the refetch ends.
    onSettled() {
      setRemoved(undefined)
      return queryClient.invalidateQueries({ queryKey: queryKeys.tunnelDevices() })
    },
  })
  // The order matters: `devices` defaults to an empty list, so a failed or unfinished read would
  // otherwise claim that there are no devices.
  if (error) return <p role="alert">{t('remoteAccess.device.listFailed')}</p>
  if (isPlaceholderData) return null
  if (devices.length === 0) return <p className={styles.muted}>{t('remoteAccess.device.none')}</p>
  return (
    <>
      <ul aria-label={t('remoteAccess.devices')} className={styles.devices}>
        {devices.map((device) => (
          <Device key={device.id} device={device} onRemove={() => setRemoved(device)} />
        ))}
      </ul>
      <ConfirmDialog
        open={removed !== undefined}
        destructive
        pending={revoke.isPending}
        title={t('remoteAccess.device.removeTitle', { name: removed ? browserName(removed, t) : '' })}
        description={t(removed?.current ? 'remoteAccess.device.removeThis' : 'remoteAccess.device.removeOther')}
        confirmLabel={t('remoteAccess.device.remove')}
        onClose={() => setRemoved(undefined)}
        onConfirm={() => removed && revoke.mutate(removed.id)}
      />
    </>
  )
}

function Device({ device, onRemove }: { device: PairedDevice; onRemove: () => void }) {
  const t = useTranslation()
  const now = useNow()
  const { userAgent, connected, current, lastConnectedAt, pairedAt, ipAddress } = device
  const name = browserName(device, t)
  // Without a user agent the test runs on an empty text and the laptop is shown.
  const Icon = /Mobi|Android|iPhone|iPad/.test(userAgent ?? '') ? Smartphone : Laptop
  // A device that has never connected is dated by its pairing.
  const last = Date.parse(lastConnectedAt ?? pairedAt)
  // The row of the current device shows that it is this one instead of this state. A missing
  // address is dropped along with its separator.
  const state = connected
    ? t('remoteAccess.device.connected')
    : t('remoteAccess.device.lastSeen', { time: formatAge(t, last, now) })
  return (
    <li className={styles.device}>
      <Icon aria-hidden className={iconClass()} />
      <span className={styles.words}>
        <span>{name}</span>
        <small>{[current ? t('remoteAccess.device.this') : state, ipAddress].filter(Boolean).join(' · ')}</small>
      </span>
      <Button size="sm" variant="ghost" aria-label={t('remoteAccess.device.removeNamed', { name })} onClick={onRemove}>
        {t('remoteAccess.device.remove')}
      </Button>
    </li>
  )
}
