/*
 * The tiles join the fixed list of provider ids with what the providers query knows about each. A
 * press doesn't connect anything directly: it sets the shared connect request, with the pressed
 * tile as the opener that gets the focus back.
 */
import { providerIds, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { connectionCaption } from '../data/connections/connection-choice.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { openConnectDialog } from './connect-requests.ts'
import styles from './connect.module.css'
import { useConnectableByToken } from './use-connectable.ts'
import { useConnectionFaults } from './use-connection-faults.ts'

/** Each git host and tracker, with how it is connected. A press connects it, or leads to its connections. */
export function ProviderTiles() {
  const t = useTranslation()
  const isConnectable = useConnectableByToken()
  const { data: providers = [] } = useProvidersQuery()
  // Filtering the id list keeps its order, whatever order the query answers in. A connected
  // provider stays even if it can't be connected by token, so that its connections remain within
  // reach.
  const shown = providerIds.filter(
    (id) => isConnectable(id) || providers.some((provider) => provider.id === id && provider.connected),
  )
  return (
    <ul className={styles.tiles} aria-label={t('settings.providers.sectionTitle')}>
      {shown.map((id) => (
        <li key={id}>
          <ProviderTile providerId={id} summary={providers.find((provider) => provider.id === id)} />
        </li>
      ))}
    </ul>
  )
}

function ProviderTile({ providerId, summary }: { providerId: ProviderId; summary: ProviderSummary | undefined }) {
  const t = useTranslation()
  const statusOf = useConnectionFaults()
  // A provider that the query doesn't list counts as not connected.
  const { connected = false, connections = [] } = summary ?? {}
  const statuses = connections.map((connection) => statusOf(providerId, connection))
  // Trouble in one connection speaks for the whole tile. If the second of two accounts has
  // expired, the tile shows that label instead of both captions.
  const trouble = statuses.find(({ needsAttention }) => needsAttention)
  const accounts = connections.map((connection) => connectionCaption(t, connection, providerId)).join(', ')
  // The full text is repeated as the tile's `title`.
  const status = trouble ? t(trouble.label) : connected ? accounts : t('providers.connect.notConnected')
  return (
    <button
      type="button"
      className={styles.tile}
      data-state={trouble ? 'trouble' : connected ? 'connected' : undefined}
      onClick={({ currentTarget }) => openConnectDialog(providerId, currentTarget, null)}
    >
      <ProviderMark providerId={providerId} size={20} />
      <span className={styles.tileText}>
        <span className={styles.tileName}>{providerNames[providerId]}</span>
        <span className={styles.tileStatus} title={status}>
          {status}
        </span>
      </span>
    </button>
  )
}
