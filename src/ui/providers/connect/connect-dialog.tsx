/*
 * The dialog reads the provider's connections from the providers query and shows them above a form
 * that registers a token. Picking a connection in the list hands it up to the dialog, which passes
 * it down to the form as the one to replace. Disconnecting stays within the list, where it first
 * goes through a confirmation. The dialog holds no open state of its own: it is open while
 * mounted, and `onClose` has to unmount it.
 */
import { useState } from 'react'
import { isTrackerProvider, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { distinctProviderAccountLabels } from '../data/connections/connection-choice.ts'
import { useDisconnectProvider } from '../data/connections/connection-changes.ts'
import { useIsProviderChanging } from '../data/connections/mutation-key.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import type { ConnectRequest } from './connect-requests.ts'
import styles from './connect.module.css'
import { TokenFormFields } from './token-form-fields.tsx'
import { useConnectableByToken } from './use-connectable.ts'
import { useConnectionFaults } from './use-connection-faults.ts'

interface ConnectDialogProps {
  request: ConnectRequest
  onClose: () => void
}

/** The connections of one provider, and the form that adds another. */
export function ConnectDialog({ request: { providerId, opener, onConnected }, onClose }: ConnectDialogProps) {
  const t = useTranslation()
  const { data: providers = [] } = useProvidersQuery()
  // Empty while the query has no data and when the provider is missing from it. The dialog then
  // takes the title for a first connection, leaves out the list and tells the form that it
  // `isFirst`.
  const connections = providers.find(({ id }) => id === providerId)?.connections ?? []
  // Null means that the form adds a connection. The form's key follows this value, so choosing
  // another connection mounts a fresh form; without that, the address, prefix and token typed for
  // the previous choice would stay, since initial state is read only on mount.
  const [replaced, replace] = useState<ProviderConnection | null>(null)
  const isConnectable = useConnectableByToken()
  const provider = providerNames[providerId]
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        onCloseAutoFocus={(event) => {
          // An opener that is null or has left the page can't take the focus, so the dialog's own
          // handling goes ahead. Otherwise that handling is prevented, or it would compete with
          // the focus set here.
          if (!opener?.isConnected) return
          event.preventDefault()
          opener.focus()
        }}
      >
        <DialogHeader>
          <DialogTitle>
            {t(connections.length > 0 ? 'providers.connect.manageTitle' : 'providers.connect.title', { provider })}
          </DialogTitle>
          <DialogDescription>
            {t(
              isTrackerProvider(providerId) ? 'providers.connect.trackerDescription' : 'providers.connect.description',
              {
                provider,
              },
            )}
          </DialogDescription>
        </DialogHeader>
        {connections.length > 0 && (
          <ConnectionList providerId={providerId} connections={connections} onReplace={replace} />
        )}
        {isConnectable(providerId) && (
          <TokenFormFields
            key={replaced?.tokenId ?? 'add'}
            providerId={providerId}
            replaced={replaced}
            isFirst={connections.length === 0}
            onConnected={() => {
              // Closing comes first because the host closes by setting the shared request to null.
              // If `onConnected` opened another connect dialog, closing after it would wipe out
              // that new request.
              onClose()
              // The toast is only for requests that have nothing to go on with; a follow-up step
              // takes its place.
              if (onConnected) onConnected()
              else toast.success({ title: t('providers.connect.done', { provider }) })
            }}
            onClose={onClose}
          />
        )}
      </DialogContent>
    </Dialog>
  )
}

interface ConnectionListProps {
  providerId: ProviderId
  connections: readonly ProviderConnection[]
  /**
   * Only selects the connection for the form; nothing is sent until the form is submitted.
   */
  onReplace: (connection: ProviderConnection) => void
}

function ConnectionList({ providerId, connections, onReplace }: ConnectionListProps) {
  const t = useTranslation()
  const statusOf = useConnectionFaults()
  const isChanging = useIsProviderChanging()
  // The connection whose removal awaits confirmation. Null keeps the confirmation closed, and
  // closing it by any way sets null again.
  const [leaving, leave] = useState<ProviderConnection | null>(null)
  const { mutate: disconnect, isPending, variables } = useDisconnectProvider()
  // Labels are worked out from the whole list at once and looked up by token id, so a row can't
  // compute its label alone.
  const labels = distinctProviderAccountLabels(connections, providerId)
  const labelOf = ({ tokenId }: ProviderConnection) => labels.get(tokenId) ?? ''
  // `variables` is what the latest disconnect was called with. Comparing its token id puts the
  // loading mark on that row alone, while `isChanging` holds back the disconnect buttons of all
  // rows. Those carry `aria-disabled`, which by itself doesn't stop a click, hence the second
  // check in `onClick`.
  const isLeaving = ({ tokenId }: ProviderConnection) =>
    isPending && typeof variables === 'object' && variables.tokenId === tokenId
  return (
    <>
      <ul className={styles.connections} aria-label={t('providers.connect.connections')}>
        {connections.map((connection) => {
          // A connection in trouble can get a new token whatever its type; one that works offers
          // this only if its type is 'pat'.
          const { label, needsAttention } = statusOf(providerId, connection)
          return (
            <li key={connection.tokenId}>
              <span className={styles.account}>{labelOf(connection)}</span>
              <span className={styles.state} data-state={needsAttention ? 'trouble' : 'connected'}>
                {t(label)}
              </span>
              {(needsAttention || connection.type === 'pat') && (
                <Button size="xs" variant="quiet" onClick={() => onReplace(connection)}>
                  {t('providers.connect.replaceToken')}
                </Button>
              )}
              <Button
                size="xs"
                variant="ghost"
                aria-label={`${t('settings.providers.disconnect')} ${labelOf(connection)}`}
                aria-disabled={isChanging}
                loading={isLeaving(connection)}
                onClick={() => !isChanging && leave(connection)}
              >
                {t('settings.providers.disconnect')}
              </Button>
            </li>
          )
        })}
      </ul>
      <ConfirmDialog
        open={leaving !== null}
        destructive
        title={t('providers.connect.disconnectTitle', { account: leaving ? labelOf(leaving) : '' })}
        description={[
          t('providers.connect.disconnectBody', { provider: providerNames[providerId] }),
          ...(isTrackerProvider(providerId) ? [] : [t('providers.connect.disconnectHolds')]),
        ].join(' ')}
        confirmLabel={t('settings.providers.disconnect')}
        onConfirm={() => {
          // The dialog's texts and this handler are also built while nothing is chosen, so null
          // has to be ruled out before the token id is read.
          if (!leaving) return
          disconnect(
            { providerId, tokenId: leaving.tokenId },
            {
              onError: (err) => toast.error({ title: t('providers.connect.disconnectFailed'), cause: err }),
            },
          )
        }}
        onClose={() => leave(null)}
      />
    </>
  )
}
