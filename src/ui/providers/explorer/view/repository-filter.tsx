/*
 * Lets a person choose where one provider is searched: anywhere, in the repositories of this
 * machine, in one organization, or in a custom set of repositories. The menu merges repositories
 * from the current scope, local clones, listed items and the provider's catalogue, which is
 * requested only while the menu is open. Each choice becomes a complete new scope for
 * `setRepoScope`, so the modes replace each other instead of adding up.
 */
import { FolderGit2 } from 'lucide-react'
import { useState } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useProviderOrgs, useProviderRepos } from '#ui/providers/data/lists/catalogues.ts'
import { listError } from '#ui/providers/data/lists/list-error.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import { namedRepository } from '../criteria/issue-criteria.ts'
import { repositoriesOfItems } from '../scope/list-repositories.ts'
import { anyRepository, repoScopeLabel, repositoriesOfScope, repositoryLabel } from '../scope/repo-scope.ts'
import { repositoryKey } from '../scope/repository-key.ts'
import { scopeOfMachine, type RepoScopeState } from '../scope/use-repo-scope.ts'
import styles from './explorer.module.css'
import { FilterChip, SearchableMenu, type SearchableOption } from './filter-menu.tsx'

interface RepositoryFilterProps {
  provider: ProviderSummary
  scope: RepoScopeState
  /** What is listed. Its repositories can be chosen even if the provider doesn't list them. */
  candidates: readonly ExplorerCandidate[]
  /** The provider can be searched in one organization. */
  offersOrganizations?: boolean
}

/** The repositories in which a provider is searched. */
export function RepositoryFilter({
  provider,
  scope: { repoScope, local, needsConfirmation, setRepoScope },
  candidates,
  offersOrganizations = false,
}: RepositoryFilterProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Hosts take long to list all of them, and most people never ask.
  const repos = useProviderRepos(provider.id, { enabled: isOpen })
  const { data, isLoading } = repos
  // A failure doesn't empty the menu: what the scope, the clones and the listed items supply can
  // still be chosen, and the message appears with it.
  const hasFailed = listError(t, provider.id, repos) !== null
  const orgs = useProviderOrgs(provider.id, { enabled: isOpen && offersOrganizations }).data?.orgs ?? []

  const listed = (data?.repos ?? []).map(namedRepository)
  const ofItems = repositoriesOfItems(candidates, listed)
  // A clone's address may write the name in another way than the host does.
  const all = Map.groupBy([...repositoriesOfScope(repoScope), ...local, ...ofItems, ...listed], (each) =>
    repositoryKey(each).toLowerCase(),
  )
  // Empty in the other modes, so no single repository is ticked there, and the first one that is
  // clicked starts a new custom set.
  const chosen = repoScope.mode === 'custom' ? repoScope.repos : new Set<string>()
  const options: SearchableOption[] = [
    {
      key: 'any',
      label: t('taskDetail.addDialog.provider.anyRepo'),
      checked: repoScope.mode === 'any' && !repoScope.org,
      onSelect: () => setRepoScope(anyRepository),
    },
    ...(local.length > 0
      ? [
          {
            key: 'orvane',
            label: t('launcher.explorer.repos.orvane'),
            checked: repoScope.mode === 'orvane',
            onSelect: () => setRepoScope(scopeOfMachine(local)),
          },
        ]
      : []),
    ...(offersOrganizations ? orgs : []).map(({ id, name }) => ({
      key: `org:${id}`,
      label: t('launcher.explorer.repos.ofOrganization', { org: name }),
      checked: repoScope.org === name,
      // Starting from `anyRepository` drops repositories chosen before. The mode is then the same
      // as for "any", which is why that option also checks that no `org` is set.
      onSelect: () => setRepoScope({ ...anyRepository, org: name }),
    })),
    ...[...all.values()].map(([repository]) => {
      // Each group holds the spellings of one repository, and its first entry counts: scope before
      // clones, then items, then the catalogue. If the scope says `Acme/App` and the host
      // `acme/app`, there is one option, with the scope's spelling, so that `chosen` recognises
      // its key.
      const key = repositoryKey(repository!)
      return {
        key,
        label: repositoryLabel(repository!),
        checked: chosen.has(key),
        capped: true,
        onSelect() {
          // Toggles the key in a new set and leaves the current one untouched. From {a, b},
          // clicking b gives {a}; clicking a then gives an empty set, which becomes
          // `anyRepository`, so this menu doesn't produce a custom scope without repositories.
          const repos = chosen.symmetricDifference(new Set([key]))
          setRepoScope(repos.size > 0 ? { mode: 'custom', repos } : anyRepository)
        },
      }
    }),
  ]
  return (
    <FilterChip
      label={t('taskDetail.addDialog.phone.provider.filterRepos')}
      value={repoScopeLabel(t, repoScope, needsConfirmation)}
      icon={<FolderGit2 aria-hidden size={12} />}
      onOpenChange={setOpen}
    >
      <SearchableMenu
        label={t('taskDetail.addDialog.phone.provider.filterRepos')}
        placeholder={t('launcher.explorer.repos.search')}
        options={options}
        isComplete={!isLoading && !hasFailed}
      >
        {isLoading && <LoadingStatus label={t('taskDetail.addDialog.provider.loading')} />}
        {hasFailed && (
          <p role="alert" className={styles.note}>
            {t('launcher.explorer.repos.failed')}
          </p>
        )}
      </SearchableMenu>
    </FilterChip>
  )
}
