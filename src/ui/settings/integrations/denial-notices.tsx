/*
 * Shows a warning card for each denial among the provider warnings. The warnings come from a
 * query, listDenialNotices turns them into notices, and Denial draws each one. The list is built
 * twice: first to learn whether there is anything to show, then with the names of the
 * organizations at hand.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { ExternalLink, ShieldAlert } from 'lucide-react'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { useOrgs } from '#ui/providers/data/lists/catalogues.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isWebAddress, openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { providerWarningsQuery } from '#ui/foundation/providers/warnings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { tokenForms } from '#ui/providers/connect/token-forms.ts'
import { denialMessage, listDenialNotices, type DenialNotice } from './denials.ts'

/** Which organizations keep their repositories from Orvane, and where that is changed. */
export function DenialNotices() {
  const { provider } = useBackendClient()
  const { data } = useQuery({ ...providerWarningsQuery(provider, useQueryClient()), enabled: useEnabledWithAccess() })
  const warnings = (data?.warnings ?? []) as readonly ProviderWarning[]
  const isAny = listDenialNotices(warnings).length > 0
  // Hooks have to run on each render, so this one stands before the early return and is held back
  // by enabled instead. Hidden organizations are included so that a denial by one of them can be
  // named too.
  const { data: orgs } = useOrgs({ enabled: isAny, includeHidden: true })
  if (!isAny) return null
  // Until the organizations have loaded, the lookup gives undefined and a notice shows the id. Its
  // key doesn't contain the name, so the card stays mounted when the name arrives.
  const notices = listDenialNotices(
    warnings,
    (providerId, id) => orgs?.orgs.find((org) => org.providerId === providerId && org.id === id)?.name,
  )
  return (
    <div>
      {notices.map((notice) => (
        <Denial key={notice.key} notice={notice} />
      ))}
    </div>
  )
}

function Denial({ notice }: { notice: DenialNotice }) {
  const t = useTranslation()
  const { isGitHub, reason, remedyUrl } = notice
  // Tells the user what the token needs where there is no remedyUrl to follow.
  const accessHint = tokenForms[notice.providerId]?.accessHint
  // Decides the label of the button: it offers to request access for this one reason, and to open
  // the policy for the others.
  const isRequest = isGitHub && reason === 'oauth-app-not-allowed'
  return (
    <div role="alert">
      <NoticeCard
        tone="warning"
        icon={ShieldAlert}
        title={denialMessage(t, notice)}
        actions={
          remedyUrl &&
          isWebAddress(remedyUrl) && (
            <Button size="sm" variant="ghost" onClick={() => openExternalAddress(remedyUrl)}>
              <ExternalLink aria-hidden />
              {t(
                isRequest
                  ? 'settings.providers.scopeDenied.requestAccess'
                  : 'settings.providers.scopeDenied.openPolicy',
              )}
            </Button>
          )
        }
      >
        {accessHint && !remedyUrl && <p>{t(accessHint)}</p>}
      </NoticeCard>
    </div>
  )
}
