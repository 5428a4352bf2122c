/*
 * Shows what a provider offers as one list of switches, and stores what is turned off.
 * useVisibilityRows joins organizations, repositories and projects with the stored hidden scope
 * into flat rows, each carrying the edit that its switch would make. The dialog narrows the rows
 * by the search text, and a switch passes its row's edit, with hide set from the new position, to
 * the store through editHiddenScope. Switches keep no state of their own: they follow the scope.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { installationKey } from '#common/providers/addresses/base-urls.ts'
import {
  isProjectScopedProvider,
  isSelfHostedProvider,
  providerNames,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { ProviderOrg, ProviderProject } from '#common/providers/read-answers.ts'
import { createVisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import type { HiddenProject, VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import { useProviderOrgs, useProviderRepos } from '#ui/providers/data/lists/catalogues.ts'
import { listError } from '#ui/providers/data/lists/list-error.ts'
import { providerProjectsQuery } from '#ui/providers/data/lists/projects-query.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import {
  nothingHidden,
  providerVisibilityQuery,
  useSetProviderVisibility,
} from '#ui/providers/data/visibility/visibility-query.ts'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { matchesSearch } from '#ui/components/surfaces/command-list.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { editHiddenScope, type HiddenScopeEdit } from './edit-hidden-scope.ts'
import styles from './integrations.module.css'

interface VisibilityDialogProps {
  providerId: ProviderId
  onClose: () => void
}

/** Nobody reads on further: the field above finds the rest. */
const maxRows = 200

interface VisibilityRow {
  /**
   * Starts with the kind of the row, so that an organization and a project of the same name and
   * address don't share a React key.
   */
  key: string
  name: string
  /** The row goes with its organization. */
  isWithin: boolean
  isHidden: boolean
  /** Hidden with its organization. */
  isCovered: boolean
  /**
   * Rows are built with hide set to true merely to complete the edit. The dialog overwrites it
   * with the opposite of the switch's new position.
   */
  edit: HiddenScopeEdit
}

/** What of a provider shows in lists. Whatever is turned off here is hidden everywhere in Orvane. */
export function VisibilityDialog({ providerId, onClose }: VisibilityDialogProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const { data: scope, error: scopeError } = useQuery(providerVisibilityQuery(client))
  const { mutate: store } = useSetProviderVisibility()
  const [search, setSearch] = useState('')
  // Falls back to nothing hidden while the scope is unread or has no entry for this provider.
  // Switches may then look on without being so, which is why changes wait for isReady below.
  const hidden = scope?.hidden[providerId] ?? nothingHidden
  const { rows, isLoading, error: rowsError } = useVisibilityRows(providerId, hidden)
  const found = rows.filter(({ name }) => matchesSearch(name, search))
  const isReady = scope?.status === 'ready'
  // An error of the scope is shown first, but the notice that nothing was found looks at rowsError
  // alone, as the lists can be complete while the scope failed.
  const error = scopeError ?? rowsError
  // Hands over a function, not a finished scope, so the edit is made on the scope that the
  // mutation passes in and not on the one this render saw.
  const apply = (edit: HiddenScopeEdit) => store({ providerId, change: (shown) => editHiddenScope(shown, [edit]) })
  // The search runs over all rows before the cut at maxRows. With 250 matches, 200 are drawn and
  // the last line counts the other 50. A covered row is held because its organization's switch
  // decides for it.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('settings.providers.visibility.title', { provider: providerNames[providerId] })}</DialogTitle>
          <DialogDescription>{t('settings.providers.visibility.help')}</DialogDescription>
        </DialogHeader>
        <Input
          type="search"
          size="md"
          aria-label={t('settings.providers.visibility.search')}
          placeholder={t('settings.providers.visibility.search')}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
        {error && <p role="alert">{error.message}</p>}
        {isLoading && <LoadingStatus label={t('common.loading')} />}
        {!isLoading && !rowsError && found.length === 0 && (
          <p role="status">{t('settings.providers.visibility.nothing')}</p>
        )}
        <ul className={styles.scopes}>
          {found.slice(0, maxRows).map(({ edit, isCovered, isHidden, isWithin, key, name }) => (
            <li key={key} data-within={isWithin || undefined}>
              <span title={name}>{name}</span>
              <Switch
                aria-label={name}
                aria-disabled={!isReady || isCovered || undefined}
                checked={!isHidden}
                onCheckedChange={(isShown) => isReady && !isCovered && apply({ ...edit, hide: !isShown })}
              />
            </li>
          ))}
        </ul>
        {found.length > maxRows && <p>{t('settings.providers.visibility.more', { count: found.length - maxRows })}</p>}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The fields that a repository can supply for its owner as well, so that listed organizations and
 * derived owners fit in one map.
 */
type Owner = Pick<ProviderOrg, 'name' | 'baseUrl' | 'url'>

/** In the form in which issues name their project. */
const toHiddenProject = ({ id, name, org, project, providerId }: ProviderProject): HiddenProject =>
  isProjectScopedProvider(providerId)
    ? { id: `${org}/${project}`.toLowerCase(), name: `${org}/${project}`, identity: 'name' }
    : { id: (providerId === 'trello' ? id : project).toLowerCase(), name }

/** Organizations, each followed by its repositories, and then projects. */
function useVisibilityRows(providerId: ProviderId, hidden: VisibilityScope) {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { data: providers = [] } = useProvidersQuery()
  const summary = providers.find(({ id }) => id === providerId)
  // Hidden entries are asked for too: a row that was left out could not be turned on again.
  const orgs = useProviderOrgs(providerId, { includeHidden: true })
  const repos = useProviderRepos(providerId, { includeHidden: true })
  const projects = useQuery(providerProjectsQuery(client, queryClient, { providerId }, summary))
  const matcher = createVisibilityMatcher({ [providerId]: hidden }, [], providers)

  // Ties an edit to one installation if the provider is self-hosted and the item has a base URL.
  // Otherwise the edit carries no installation.
  const installationFor = ({ baseUrl }: { baseUrl?: string }) =>
    isSelfHostedProvider(providerId) && baseUrl ? installationKey(providerId, baseUrl) : undefined
  // For a project-scoped provider, owner "acme" with project "web" becomes "acme/web". An owner
  // that already has a slash stays as it is, so the project isn't added twice. Other providers
  // keep the plain owner.
  const ownerOf = ({ owner, project }: { owner: string; project?: string }) =>
    isProjectScopedProvider(providerId) && project && !owner.includes('/') ? `${owner}/${project}` : owner

  const repoRows = (repos.data?.repos ?? []).map((repo): VisibilityRow & { ownerKey: string } => {
    const owner = ownerOf(repo)
    const name = `${owner}/${repo.repo}`
    // The name keeps the full path, while ownerKey takes its first part in lower case:
    // "Acme/web/api" is filed under "acme". That key must be built exactly like the keys of the
    // owners map below, or the repository would find no owner row and drop out of the list.
    return {
      key: `repo ${repo.baseUrl} ${name}`,
      name,
      ownerKey: `${repo.baseUrl} ${owner.split('/')[0]!.toLowerCase()}`,
      isWithin: true,
      isHidden: matcher.hidesProviderRepo(repo),
      isCovered: matcher.hidesOrg(providerId, owner, repo),
      edit: { kind: 'repos', name, hide: true, installation: installationFor(repo) },
    }
  })
  // A host may not list the owner of each repository that it lists.
  const owners = new Map<string, Owner>()
  // Listed organizations go in before owners derived from repositories, so where both exist the
  // listed one wins. The map keeps insertion order, which becomes the order of the rows.
  for (const org of [
    ...(orgs.data?.orgs ?? []),
    ...(repos.data?.repos ?? []).map(({ baseUrl, owner, url }) => ({ baseUrl, url, name: owner.split('/')[0]! })),
  ]) {
    // Lower case joins "Acme" and "acme" at the same base URL into one row, named in the spelling
    // that came first. The base URL keeps owners of the same name on two installations apart.
    const key = `${org.baseUrl} ${org.name.toLowerCase()}`
    if (!owners.has(key)) owners.set(key, org)
  }
  // Puts the repositories directly after their owner. None is lost, since the loop above entered
  // an owner for each of them.
  const ownerRows = [...owners].flatMap(([key, org]): VisibilityRow[] => [
    {
      key: `org ${key}`,
      name: org.name,
      isWithin: false,
      isHidden: matcher.hidesOrg(providerId, org.name, org),
      isCovered: false,
      edit: { kind: 'orgs', name: org.name, hide: true, installation: installationFor(org) },
    },
    ...repoRows.filter(({ ownerKey }) => ownerKey === key),
  ])
  // Projects follow after all owners and are not indented, yet hiding their organization covers
  // them as well.
  const projectRows = (projects.data?.projects ?? []).map((project): VisibilityRow => {
    const hiddenProject = toHiddenProject(project)
    return {
      key: `project ${project.baseUrl} ${hiddenProject.id}`,
      name: hiddenProject.name,
      isWithin: false,
      isHidden: matcher.hidesProject(project),
      isCovered: matcher.hidesOrg(providerId, project.org, project),
      edit: { kind: 'projects', project: hiddenProject, hide: true, installation: installationFor(project) },
    }
  })
  // Loading lasts until none of the three lists is loading. Rows of a list that answered are
  // returned even if another failed, beside the error.
  return {
    rows: [...ownerRows, ...projectRows],
    isLoading: orgs.isLoading || repos.isLoading || projects.isLoading,
    error: listError(t, providerId, orgs, repos, projects),
  }
}
