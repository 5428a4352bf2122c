/*
 * Draws the settings page that lists the providers and lets the person refresh them. The provider
 * list comes from two sources: the fixed ids and the query's summaries, joined by id. An id earns
 * a row when its summary says connected or when it can be connected by token. Below the section, a
 * pointer leads to the settings section for MCP servers.
 */
import { RefreshCw } from 'lucide-react'
import { providerIds } from '#common/providers/provider-ids.ts'
import { useConnectableByToken } from '#ui/providers/connect/use-connectable.ts'
import { useProviderRefresh } from '#ui/providers/data/connections/refresh.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus, spinning } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import { SettingsPointer, useSectionLink } from '../frame/settings-links.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { DenialNotices } from './denial-notices.tsx'
import { ProviderRow } from './provider-row.tsx'

/** The git hosts and trackers with which Orvane reads and writes. */
export default function IntegrationsSettingsPage() {
  const t = useTranslation()
  const section = useSettingsSections()
  const sectionLink = useSectionLink()
  const isConnectable = useConnectableByToken()
  const { data: providers, error } = useProvidersQuery()
  // The filter drops an id that is neither connected nor connectable by token. The sort turns
  // connected into 1 and the rest into 0 and puts the higher first. As toSorted is stable, the
  // order of providerIds holds within both groups: of A, B and C with only B connected, the result
  // is B, A, C.
  const shown = providerIds
    .map((id) => ({ id, summary: providers?.find((provider) => provider.id === id) }))
    .filter(({ id, summary }) => summary?.connected || isConnectable(id))
    .toSorted((a, b) => Number(b.summary?.connected ?? false) - Number(a.summary?.connected ?? false))
  // Rows wait for the query's data, since without it a connected provider would have no summary
  // and look unconnected. An error doesn't take away rows whose data is still held.
  return (
    <>
      <SettingAnchor settingId="integrations.providers">
        <SettingsSection {...section('provider-integrations')} aside={<RefreshProvidersButton />}>
          {error && <p role="alert">{error.message}</p>}
          {!providers && !error && <LoadingStatus label={t('common.loading')} />}
          <DenialNotices />
          {providers && shown.map(({ id, summary }) => <ProviderRow key={id} providerId={id} summary={summary} />)}
        </SettingsSection>
      </SettingAnchor>
      <SettingsPointer
        help={t('settings.providers.agentsPointer')}
        linkLabel={t('settings.providers.agentsPointerLink')}
        link={sectionLink('mcp-servers')}
      />
    </>
  )
}

function RefreshProvidersButton() {
  const t = useTranslation()
  const { isRefreshing, refresh } = useProviderRefresh()
  return (
    <Button size="sm" variant="ghost" aria-disabled={isRefreshing} onClick={refresh}>
      <RefreshCw aria-hidden className={isRefreshing ? spinning : undefined} />
      {t('settings.providers.refresh')}
    </Button>
  )
}
