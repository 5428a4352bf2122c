/*
 * Shows a tunnel error as a notice card. The kind 'session-limit' gets a translated explanation
 * and a button that opens the address for managing sessions; any other kind shows the error's own
 * text and no button. The button is exported too, so it can stand elsewhere with another look.
 */
import { ExternalLink, TriangleAlert } from 'lucide-react'
import type { TunnelState } from '#common/remote-access/tunnel.ts'
import { Button, type ButtonVariant } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface TunnelErrorCalloutProps {
  /**
   * Sets the tone of the card. 'warning' also gives the callout the role of a status, which screen
   * readers announce when it changes; 'danger' has no role.
   */
  variant: 'warning' | 'danger'
  /**
   * Shown untranslated, except for 'session-limit'.
   */
  error: string
  errorKind: TunnelState['errorKind']
  manageSessionsUrl: string
  className?: string
}

/** Why paired devices can't reach this Orvane. */
export function TunnelErrorCallout({
  variant,
  error,
  errorKind,
  manageSessionsUrl,
  className,
}: TunnelErrorCalloutProps) {
  const t = useTranslation()
  const isFull = errorKind === 'session-limit'
  return (
    <div role={variant === 'warning' ? 'status' : undefined} className={className}>
      <NoticeCard
        tone={variant}
        icon={TriangleAlert}
        title={t('settings.remote.tunnel.unableToConnect')}
        actions={isFull && <ManageSessionsButton url={manageSessionsUrl} variant="outline" />}
      >
        <p>{isFull ? t('settings.remote.tunnel.sessionLimit') : error}</p>
      </NoticeCard>
    </div>
  )
}

interface ManageSessionsButtonProps {
  url: string
  variant: ButtonVariant
  className?: string
}

export function ManageSessionsButton({ url, variant, className }: ManageSessionsButtonProps) {
  const t = useTranslation()
  return (
    <Button size="sm" variant={variant} className={className} onClick={() => openExternalAddress(url)}>
      {t('settings.remote.tunnel.manageSessions')}
      <ExternalLink aria-hidden />
    </Button>
  )
}
