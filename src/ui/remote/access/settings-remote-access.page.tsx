/*
 * Shows the switch for remote access with its errors, a retry button and the pairing code, and
 * below them the signed-in devices. The page reads the tunnel state from one query and hands it to
 * the controls. Each step they take writes the state that comes back into the cache of that same
 * query, which redraws the page without another read. Turning off has to be confirmed in a dialog
 * first; turning on starts at once.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { TunnelState } from '#common/remote-access/tunnel.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { SignedInDevices } from './devices.tsx'
import { RemoteAccessFeatureList } from './feature-list.tsx'
import { RemoteAccessQrCode } from './remote-access-qr-code.tsx'
import { TunnelErrorCallout } from './tunnel-error-callout.tsx'
import { useTunnelState } from './tunnel-reads.ts'
import { TurnOffRemoteAccessDialog } from './turn-off-dialog.tsx'
import styles from './access.module.css'

/** Who else gets into this Orvane, and how phones do. */
export default function RemoteAccessSettingsPage() {
  const section = useSettingsSections()
  // The placeholder has the status 'off'. Without the check of `isPlaceholderData` the switch
  // would show off, and could be clicked, before the real state is known.
  const { data: tunnel, isPlaceholderData } = useTunnelState()
  return (
    <SettingsSection {...section('remote-access')}>
      <SettingAnchor settingId="remote.access">
        {tunnel && !tunnel.unavailable && !isPlaceholderData && <TunnelControls tunnel={tunnel} />}
        <SignedInDevices />
      </SettingAnchor>
    </SettingsSection>
  )
}

/** Only where a relay is set up. */
function TunnelControls({ tunnel }: { tunnel: TunnelState }) {
  const t = useTranslation()
  const client = useBackendClient().tunnel
  const queryClient = useQueryClient()
  // Unchecking the switch only opens the dialog. The switch is drawn from `status`, so it stays
  // checked meanwhile, and a cancelled dialog leaves nothing to undo.
  const [isAsking, setAsking] = useState(false)
  // One mutation serves the three steps, so `isPending` holds back the switch and the retry button
  // whichever of them is running. The step is also the name of the client's method.
  const change = useMutation({
    mutationFn: (step: 'enable' | 'disable' | 'retry') => client[step](),
    // Has to be the key that `useTunnelState` reads, or the page would go on showing the old
    // state.
    onSuccess: (state) => queryClient.setQueryData(queryKeys.tunnelState(), state),
    onError: (err) => toast.error({ title: t('remoteAccess.changeFailed'), cause: err }),
  })
  const { status, shareUrl, error, errorKind, manageSessionsUrl = '' } = tunnel
  // Any status but 'off' counts as on. With 'reconnecting' and an error, the switch is checked,
  // the callout is a warning and the retry button shows; the pairing code is absent, as it needs
  // 'active' and a `shareUrl`.
  const isOn = status !== 'off'
  return (
    <div className={styles.tunnel}>
      <SwitchRow
        label={t('remoteAccess.switch')}
        description={isOn ? t(`remoteAccess.status.${status}`) : t('remoteAccess.switchHelp')}
        checked={isOn}
        disabled={change.isPending}
        onCheckedChange={(checked) => (checked ? change.mutate('enable') : setAsking(true))}
      />
      {!isOn && <RemoteAccessFeatureList />}
      {error && (
        <TunnelErrorCallout
          variant={status === 'off' ? 'danger' : 'warning'}
          error={error}
          errorKind={errorKind}
          manageSessionsUrl={manageSessionsUrl}
        />
      )}
      {(status === 'waiting' || status === 'reconnecting') && (
        <Button size="sm" loading={change.isPending} onClick={() => change.mutate('retry')}>
          {t('remoteAccess.retry')}
        </Button>
      )}
      {status === 'active' && shareUrl && (
        <div className={styles.pairing}>
          <RemoteAccessQrCode value={shareUrl} size={176} label={t('remoteAccess.pair.code')} />
          <div className={styles.words}>
            <span>{t('remoteAccess.pair.title')}</span>
            <small>{t('remoteAccess.pair.help')}</small>
            <a href={shareUrl} target="_blank" rel="noreferrer">
              {shareUrl}
            </a>
          </div>
        </div>
      )}
      <TurnOffRemoteAccessDialog
        open={isAsking}
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // The dialog closes before the request is sent. A failure is told by the mutation's
          // toast.
          setAsking(false)
          change.mutate('disable')
        }}
      />
    </div>
  )
}
