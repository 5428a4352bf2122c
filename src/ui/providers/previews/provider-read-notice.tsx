/*
 * Picks one explanation for an item that its host did not deliver, together with the step that may
 * help. The cases are tried in order and the first that fits wins: host not connected, token
 * refused, item missing, and at last a failed read that can be tried again. The first two open the
 * connect dialog, the last calls back to the owner of the read. Only the refused token and the
 * failed read are announced as alerts.
 */
import { TriangleAlert } from 'lucide-react'
import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openConnectDialog } from '../connect/connect-requests.ts'
import { useConnectableByToken } from '../connect/use-connectable.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useTodoReadHealth } from '../data/todo-read-health.ts'
import styles from './preview.module.css'

interface ProviderReadNoticeProps {
  providerId: ProviderId
  /** Where what is shown comes from. */
  known?: 'link' | 'earlier'
  /** The host has answered that it shows no such item. Asking it again would not help, but another account may. */
  isMissing?: boolean
  /**
   * Shows the retry button as loading; the caller owns the read and tells when it runs.
   */
  retrying: boolean
  onRetry: () => void
}

/** Says why an item shows only what is known without its host. */
export function ProviderReadNotice(props: ProviderReadNoticeProps) {
  const { providerId, known = 'link', isMissing = false, retrying, onRetry } = props
  const t = useTranslation()
  const isConnectable = useConnectableByToken()
  const { data: providers } = useProvidersQuery()
  const { data: health } = useTodoReadHealth()
  const provider = providerNames[providerId]
  // Until the providers are listed nothing is shown, since a connected host would otherwise be
  // called unconnected for a moment.
  if (!providers) return null
  if (!providers.some(({ id, connected }) => connected && id === providerId)) {
    return (
      <p className={styles.unconnected}>
        {t('dashboard.preview.reader.notConnected', { provider })}{' '}
        {isConnectable(providerId) && (
          <Button
            variant="quiet"
            size="xs"
            onClick={({ currentTarget }) => openConnectDialog(providerId, currentTarget, null)}
          >
            {t('providers.connect.submit')}
          </Button>
        )}
      </p>
    )
  }
  // Health that has not loaded yet skips this case. So does a refused token for a host that can't
  // be connected by token here, as the button would lead nowhere; the notice then falls through to
  // the cases below.
  if (health?.signIn[providerId] === 'refused' && isConnectable(providerId)) {
    return (
      <p role="alert" className={styles.readFailed}>
        <TriangleAlert aria-hidden className={iconClass('sm')} />
        {t('dashboard.todo.providerFailure.auth', { provider })}
        <Button
          variant="quiet"
          size="xs"
          onClick={({ currentTarget }) => openConnectDialog(providerId, currentTarget, null)}
        >
          {t('dashboard.todo.providerFailure.signIn')}
        </Button>
      </p>
    )
  }
  // Checked after the token, because signing in again may be what makes the item visible. No retry
  // is offered here.
  if (isMissing) return <p className={styles.unconnected}>{t('providers.preview.missing', { provider })}</p>
  // The text depends on what is still on screen: "link" says that the read failed, "earlier" that
  // the shown state may be outdated.
  return (
    <p role="alert" className={styles.readFailed}>
      <TriangleAlert aria-hidden className={iconClass('sm')} />
      {t(known === 'link' ? 'dashboard.preview.reader.readFailed' : 'dashboard.preview.reader.outdated', { provider })}
      <Button variant="quiet" size="xs" loading={retrying} onClick={onRetry}>
        {t('dashboard.preview.comments.retry')}
      </Button>
    </p>
  )
}
