/*
 * Shows the page of one saved host: opening a window on it, its connection, its look, its sessions
 * and its removal. The connection editor reports its unsaved state upwards, and the subpage uses
 * that to know whether there is something to save and how. Changes of the look skip this and are
 * stored at once. The password typed when the host was added is handed to whatever has to reach
 * the host.
 */
import { ExternalLink, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useSaveConnection } from '#ui/remote/data/actions.ts'
import { useHostLiveStatus } from '#ui/work/machines/reads.ts'
import { describeAddress } from '../hosts/describe-host.ts'
import { RemoveHostDialog } from '../removal/remove-host-dialog.tsx'
import { RemoveWithCleanupDialog } from '../removal/remove-with-cleanup-dialog.tsx'
import styles from '../remote-settings.module.css'
import { useOpenHostWindow } from '../use-open-host-window.ts'
import { ConnectProgress } from './connect-progress.tsx'
import { HostDisplay } from './host-display.tsx'
import { HostKeyRow } from './host-key.tsx'
import { HostSessions } from './host-sessions.tsx'
import { SshFields } from './ssh-fields.tsx'
import { WslFields } from './wsl-fields.tsx'

interface HostDetailProps {
  config: ConnectionConfig
  saved: readonly ConnectionConfig[]
  /** Typed when the host was added. */
  password: string | undefined
  onClose: () => void
}

/** How its editor of the connection stands, for the subpage around it. */
export interface FieldEdits {
  /**
   * While this is true, the check of the host's keys is disabled, since it would ask at the saved
   * address and not at the edited one.
   */
  dirty: boolean
  save: () => Promise<boolean>
}

/**
 * Holds until an editor reports, and for good where the kind of connection has none. Saving then
 * succeeds with nothing done.
 */
const noEdits: FieldEdits = { dirty: false, save: async () => true }

export function HostDetail({ config, saved, password, onClose }: HostDetailProps) {
  const t = useTranslation()
  const [edits, setEdits] = useState(noEdits)
  const [isRemoving, setRemoving] = useState(false)
  const { data: status } = useHostLiveStatus(config.id, true)
  // The button calls open without arguments, so the click event is not taken for a route. The
  // sessions pass one, to land on a certain page.
  const { open, isOpening } = useOpenHostWindow(config, password)
  const { mutate: store } = useSaveConnection()
  // An empty name also falls back to the address.
  const name = config.name || describeAddress(config)
  // Without access to a host there is nothing to edit, to list or to clean up there, so those
  // sections are left out and the plain removal dialog is used.
  const hasHost = connectionKinds[config.type].hostAccess !== 'none'
  const RemovalDialog = hasHost ? RemoveWithCleanupDialog : RemoveHostDialog
  // Common to both editors. A builtin connection can be looked at but not changed, and it has no
  // button for removal.
  const fields = { config, saved, disabled: config.builtin === true, onEdits: setEdits }
  return (
    <Subpage
      title={name}
      ancestors={[{ label: t('settings.page.remote-environments'), onSelect: onClose }]}
      dirty={edits.dirty}
      save={edits.save}
    >
      <div className={styles.actions}>
        <Button variant="primary" loading={isOpening} onClick={() => open()}>
          <ExternalLink aria-hidden />
          {t('remote.detail.openWindow')}
        </Button>
        {status && <Badge variant="success">{t('remote.hosts.connected')}</Badge>}
        {!config.builtin && (
          <IconButton
            variant="destructive-ghost"
            size="md"
            label={t('remote.detail.removeHost', { name })}
            className={styles.atEnd}
            onClick={() => setRemoving(true)}
          >
            <Trash2 aria-hidden />
          </IconButton>
        )}
      </div>
      {isOpening && <ConnectProgress configId={config.id} />}
      {hasHost && (
        <SettingsSection id="host-connection" title={t('remote.detail.connection')}>
          {config.type === 'ssh' ? <SshFields {...fields} /> : <WslFields {...fields} />}
          {config.type === 'ssh' && <HostKeyRow config={config} disabled={edits.dirty} />}
        </SettingsSection>
      )}
      <SettingsSection id="host-appearance" title={t('remote.detail.appearance')}>
        <HostDisplay
          config={config}
          host={name}
          onChange={({ accent, ...patch }) => {
            // The accent is taken out first, so that it can be left out of what is stored.
            const { accent: before, ...rest } = config
            // Undefined means that the patch is not about the colour, null that it is to go.
            // Muting a host with a colour therefore keeps the colour, while choosing none stores a
            // config without the accent field.
            const color = accent === undefined ? before : accent
            store({ ...rest, ...patch, ...(color && { accent: color }) })
          }}
        />
      </SettingsSection>
      {hasHost && <HostSessions config={config} isConnected={!!status} password={password} onOpen={open} />}
      <RemovalDialog config={config} open={isRemoving} onClose={() => setRemoving(false)} onRemoved={onClose} />
    </Subpage>
  )
}
