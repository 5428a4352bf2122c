/*
 * Lists the saved hosts, each with its address, a badge while a live status is known and a button
 * that opens its window. HostList handles the empty case and binds the id of each host to the
 * callback. HostRow reads the status and opens the window for its own host. Opening the row itself
 * and opening the window are separate buttons side by side, so a click on one doesn't trigger the
 * other.
 */
import { ExternalLink, Server, SquareTerminal } from 'lucide-react'
import type { CSSProperties } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useHostLiveStatus } from '#ui/work/machines/reads.ts'
import styles from '../remote-settings.module.css'
import { useOpenHostWindow } from '../use-open-host-window.ts'
import { describeAddress } from './describe-host.ts'

interface HostListProps {
  saved: readonly ConnectionConfig[]
  /**
   * Gets the id of the host whose row was clicked. The window button doesn't go through here.
   */
  onOpen: (id: string) => void
}

export function HostList({ saved, onOpen }: HostListProps) {
  const t = useTranslation()
  if (saved.length === 0) return <p className={styles.empty}>{t('remote.hosts.empty')}</p>
  return (
    <ul aria-label={t('settings.remoteEnvironments.machines')} className={styles.rows}>
      {saved.map((config) => (
        <HostRow key={config.id} config={config} onOpen={() => onOpen(config.id)} />
      ))}
    </ul>
  )
}

/**
 * A component of its own because it calls hooks for each host, which can't be done inside the map
 * over a list that grows and shrinks.
 */
function HostRow({ config, onOpen }: { config: ConnectionConfig; onOpen: () => void }) {
  const t = useTranslation()
  const { id, type, accent } = config
  // A host without a name goes by its address, which then shows twice in the row: ada@box:2222 as
  // the name and again as the address.
  const name = config.name || describeAddress(config)
  // The badge below depends only on whether there is a status, not on what it says. While none is
  // known the row simply has no badge.
  const { data: status } = useHostLiveStatus(id, true)
  // The state of opening belongs to this row, so the spinner shows on the button that was clicked
  // and not on those of other hosts.
  const { open, isOpening } = useOpenHostWindow(config)
  const Icon = type === 'wsl' ? SquareTerminal : Server
  return (
    <li className={styles.row}>
      <button type="button" data-open-row={id} className={styles.opener} onClick={onOpen}>
        <Icon
          aria-hidden
          style={accent && ({ color: `oklch(var(--group-${accent}))` } as CSSProperties)}
          className={styles.hostIcon}
        />
        <span className={styles.name}>{name}</span>
        <span className={styles.address}>
          {type === 'wsl' && `${t('remote.hosts.wsl')} · `}
          {describeAddress(config)}
        </span>
      </button>
      {status && <Badge variant="success">{t('remote.hosts.connected')}</Badge>}
      <IconButton size="sm" label={t('remote.hosts.openWindow', { name })} loading={isOpening} onClick={() => open()}>
        <ExternalLink aria-hidden />
      </IconButton>
    </li>
  )
}
