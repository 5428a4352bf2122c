/*
 * Draws one provider in the integrations settings, with its accounts, its state and the buttons to
 * connect it or choose what is visible. ProviderRow copes with a missing summary, and the parts
 * that need one are drawn only if it is there. ProviderStatus condenses faults and pending
 * registrations into one badge. ReadConnections finds the hosts that several accounts can read,
 * and ReadConnectionChoice sends the account picked for such a host off as a mutation.
 */
import { useId, useState } from 'react'
import { isSelfHostedProvider, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import { openConnectDialog } from '#ui/providers/connect/connect-requests.ts'
import { useConnectionFaults } from '#ui/providers/connect/use-connection-faults.ts'
import { useSetReadConnection } from '#ui/providers/data/connections/connection-changes.ts'
import {
  connectionCaption,
  distinctProviderAccountLabels,
  listUsableConnections,
} from '#ui/providers/data/connections/connection-choice.ts'
import { useIsProviderChanging } from '#ui/providers/data/connections/mutation-key.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { countAttention } from './count-attention.ts'
import styles from './integrations.module.css'
import { VisibilityDialog } from './visibility-dialog.tsx'

interface ProviderRowProps {
  providerId: ProviderId
  /** Undefined for one that was never connected. */
  summary: ProviderSummary | undefined
}

export function ProviderRow({ providerId, summary }: ProviderRowProps) {
  const t = useTranslation()
  // The dialog is mounted only while this is true, so it starts afresh each time it opens.
  const [isChoosing, setChoosing] = useState(false)
  const name = providerNames[providerId]
  // A missing summary reads as not connected and without accounts, which leaves the name and the
  // button to connect.
  const { connected = false, connections = [] } = summary ?? {}
  const accounts = connections.map((connection) => connectionCaption(t, connection, providerId))
  return (
    <div role="group" aria-label={name} className={styles.provider}>
      <ProviderMark providerId={providerId} size={20} />
      <span className={styles.names}>
        <span>{name}</span>
        <small>{connected ? accounts.join(', ') : t('providers.connect.notConnected')}</small>
      </span>
      {summary && connected && <ProviderStatus summary={summary} />}
      {connected && (
        <Button size="sm" variant="quiet" onClick={() => setChoosing(true)}>
          {t('settings.providers.visibility.choose')}
        </Button>
      )}
      <Button size="sm" onClick={({ currentTarget }) => openConnectDialog(providerId, currentTarget, null)}>
        {t(connected ? 'settings.providers.manage' : 'providers.connect.submit')}
      </Button>
      {summary && <ReadConnections summary={summary} />}
      {isChoosing && <VisibilityDialog providerId={providerId} onClose={() => setChoosing(false)} />}
    </div>
  )
}

function ProviderStatus({ summary }: { summary: ProviderSummary }) {
  const t = useTranslation()
  const statusOf = useConnectionFaults()
  const { connections, id, pendingRegistrations = [] } = summary
  // Stays in the order of connections, because the callback below finds a status by the index of
  // its connection. Sorting or filtering one of the two lists alone would pair them wrongly.
  const statuses = connections.map((connection) => statusOf(id, connection))
  const troubles = statuses.filter(({ needsAttention }) => needsAttention)
  // Adding up the lengths would count a cleanup twice where a connection and a pending entry both
  // wait for it.
  const count = countAttention(
    connections,
    pendingRegistrations,
    (_connection, index) => statuses[index]!.needsAttention,
  )
  // Each pending entry adds a key, so zero also means that no registration is pending.
  if (count === 0) return <Badge variant="brand">{t('settings.providers.connected')}</Badge>
  // Entries kept only for a cleanup don't stand for an account. Two connections and one such entry
  // make a total of 2.
  const total = connections.length + pendingRegistrations.filter(({ cleanupOnly }) => !cleanupOnly).length
  // The exact label of a fault is used where the total is at most one and a connection is at
  // fault. With one fault among three, or with nothing but a pending entry to look at, the badge
  // gives the numbers instead.
  const label =
    total > 1 || !troubles[0] ? t('settings.providers.native.attention', { count, total }) : t(troubles[0].label)
  return <Badge variant="warning">{label}</Badge>
}

/** Where several accounts could read the same host, one of them does. */
function ReadConnections({ summary }: { summary: ProviderSummary }) {
  // Accounts of a self-hosted provider are grouped by installation, as each host has its own
  // reader. For other providers the key is undefined, so all usable connections fall into one
  // group.
  const hosts = Map.groupBy(listUsableConnections(summary), ({ installation }) =>
    isSelfHostedProvider(summary.id) ? installation : undefined,
  )
  // A group of one leaves nothing to choose and is dropped. With three accounts on one host and
  // one on another, a single select appears.
  return [...hosts.values()]
    .filter((connections) => connections.length > 1)
    .map((connections) => (
      <ReadConnectionChoice key={connections[0]!.installation ?? ''} summary={summary} connections={connections} />
    ))
}

interface ReadConnectionChoiceProps {
  summary: ProviderSummary
  /**
   * At least two, since ReadConnections drops smaller groups.
   */
  connections: readonly ProviderConnection[]
}

function ReadConnectionChoice({ summary, connections }: ReadConnectionChoiceProps) {
  const t = useTranslation()
  const id = useId()
  const { id: providerId, readTokenId, readTokenIds = [] } = summary
  const isChanging = useIsProviderChanging()
  const { mutate: choose } = useSetReadConnection()
  const labels = distinctProviderAccountLabels(connections, providerId)
  // The account that the summary names as the reader comes first, then the primary one, then the
  // first in the list. Only this group is searched, so an id in readTokenIds that belongs to
  // another host has no effect here. With accounts a and b, b being primary and neither named, b
  // is shown.
  const reading =
    connections.find(({ tokenId }) => readTokenIds.includes(tokenId) || tokenId === readTokenId) ??
    connections.find(({ primary }) => primary) ??
    connections[0]
  return (
    <div className={styles.reader}>
      <label htmlFor={id}>{t('settings.providers.readsAs')}</label>
      <Select
        value={reading?.tokenId ?? ''}
        disabled={isChanging}
        onValueChange={(tokenId) =>
          choose(
            { providerId, tokenId },
            { onError: (cause) => toast.error({ title: t('settings.providers.changeFailed'), cause }) },
          )
        }
      >
        <SelectTrigger id={id} size="sm">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {connections.map(({ tokenId }) => (
            <SelectItem key={tokenId} value={tokenId}>
              {labels.get(tokenId)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </div>
  )
}
