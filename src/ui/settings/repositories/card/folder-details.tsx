/*
 * Finds one folder in the shared resource list by its id and lets its name, description and trust
 * be changed. Each change is written on its own through `updateFsResource`, with only the field
 * concerned. While the list is loading a spinner shows, and an id that the loaded list lacks hands
 * over to `Gone`.
 */
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFsResources } from '#ui/work/tasks/places.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { Gone } from './gone.tsx'
import { PathRow } from './path-row.tsx'
import { SaveField } from './save-field.tsx'
import { RepoTrustRow } from './trust-row.tsx'

/** A folder of the catalogue that is no repository. */
export function FolderDetails({ resourceId, onBack }: { resourceId: string; onBack: () => void }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { data: resources, refetch } = useFsResources()
  const folder = resources?.find(({ id }) => id === resourceId)
  // Must come before the loading check: a loaded list without the folder would otherwise show the
  // spinner for good, with nothing to look again or lead back.
  if (resources && !folder) return <Gone look={refetch} onBack={onBack} />
  if (!folder) return <LoadingStatus label={t('common.loading')} />
  // An empty name is refused by its `check`, while an emptied description is stored as null.
  const { id, path, name, description, trusted, trustedVia } = folder
  return (
    <Subpage title={name} ancestors={[{ label: t('settings.page.repositories'), onSelect: onBack }]}>
      <SettingsSection id="folder" title={t('repo.card.about')}>
        <PathRow path={path} kind="folder" />
        <SaveField
          label={t('repo.card.name')}
          value={name}
          check={(text) => (text ? undefined : t('repo.card.nameMissing'))}
          save={(text) => app.updateFsResource(id, { name: text })}
        />
        <SaveField
          label={t('repo.card.description')}
          value={description ?? ''}
          save={(text) => app.updateFsResource(id, { description: text || null })}
        />
        <RepoTrustRow
          trusted={trusted}
          via={trustedVia}
          record={name}
          write={(next) => app.updateFsResource(id, { trusted: next })}
        />
      </SettingsSection>
    </Subpage>
  )
}
