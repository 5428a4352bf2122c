/*
 * Decides which organizations, repositories, projects, pull requests and issues the visibility
 * lists hide. The lists are lower-cased once per provider, and the returned functions share them;
 * a provider without lists hides nothing. Pull requests are judged by owner and repository, read
 * from their link where the item doesn't name them fully. Issues are judged by their project
 * first, which can also end undecided, and then by address in the same way.
 */
import { startsWithPath, trimTrailingSlashes } from '../addresses/base-urls.ts'
import { looksLikeProjectId, parseProviderItemUrl } from '../addresses/item-urls.ts'
import { isHostBearingProvider, isProjectScopedProvider, type ProviderId } from '../provider-ids.ts'
import { joinOwnerAndProject } from '../remotes/link-repos.ts'
import {
  issueProjectIdentity,
  issueProjectProviderKey,
  placeOf,
  type KnownProject,
  type VisibleIssueEntry,
} from './issue-projects.ts'
import type { HiddenProject, VisibilityLists } from './visibility-scope.ts'

interface AddressedItem {
  url: string
  repoOwner?: string
  repoName?: string
}

export interface VisiblePullRequestEntry {
  providerId: ProviderId
  pullRequest: AddressedItem
}

export interface VisibleRepository {
  providerId: ProviderId
  owner: string
  project?: string
  repo: string
}

export interface VisibleProject {
  providerId: ProviderId
  org: string
  /** The key on a tracker that has keys, else the name. */
  project: string
  id: string
}

/**
 * Whatever `holdsIssue` accepts, `hidesIssue` accepts too, so a caller asks the former to tell
 * provisional hiding from certain.
 */
export interface HiddenScopeMatcher {
  hidesOrg(providerId: ProviderId, org: string): boolean
  hidesRepo(providerId: ProviderId, owner: string | undefined, repo: string | undefined): boolean
  hidesProviderRepo(repository: VisibleRepository): boolean
  hidesProject(project: VisibleProject): boolean
  hidesPullRequest(entry: VisiblePullRequestEntry): boolean
  hidesIssue(entry: VisibleIssueEntry): boolean
  /** The issue's project can't be told yet, and may be a hidden one. Such an issue is hidden for the time being. */
  holdsIssue(entry: VisibleIssueEntry): boolean
}

/** Tests items against one set of lists for each provider. `baseUrl` is that of the installation that they are for. */
export function createHiddenScopeMatcher(
  hidden: Partial<Record<ProviderId, VisibilityLists>>,
  knownProjects: readonly KnownProject[] = [],
  baseUrl?: string,
): HiddenScopeMatcher {
  const lower = (text: string) => text.toLowerCase()
  // Listed names are lower-cased here, so each name compared with them must be lower-cased as
  // well.
  const scopes = new Map(
    Object.entries(hidden).map(([providerId, { orgs, repos, projects }]) => [
      providerId,
      {
        orgs: orgs.map(lower),
        repos: new Set(repos.map(lower)),
        projects: projects.map((project) => ({ ...project, id: lower(project.id) })),
      },
    ]),
  )

  const hidesOrg = (providerId: ProviderId, org: string) =>
    org !== '' && (scopes.get(providerId)?.orgs.some((name) => startsWithPath(lower(org), name)) ?? false)

  // A hidden organization covers its repositories, whether or not `repo` is known. Otherwise owner
  // and name must match together: `Acme/Web` with `Api` is looked up as `acme/web/api`.
  function hidesRepo(providerId: ProviderId, owner: string | undefined, repo: string | undefined): boolean {
    if (!owner) return false
    return hidesOrg(providerId, owner) || Boolean(repo && scopes.get(providerId)?.repos.has(lower(`${owner}/${repo}`)))
  }

  function hidesByAddress(providerId: ProviderId, { url: link, repoOwner, repoName }: AddressedItem): boolean {
    const scope = scopes.get(providerId)
    if (!scope) return false
    const hasProjects = isProjectScopedProvider(providerId)
    // Null when the item's own names suffice, and also when the link is malformed, as `URL.parse`
    // doesn't throw. Either way the names are tested as they stand. An owner without a slash lacks
    // its project on a project-scoped provider, so the link is read.
    const url = repoOwner && repoName && (!hasProjects || repoOwner.includes('/')) ? null : URL.parse(link)
    if (!url) return hidesRepo(providerId, repoOwner, repoName)

    const base = isHostBearingProvider(providerId) ? URL.parse(baseUrl ?? '') : null
    // The installation's own path is cut off before parsing: with a base path of `/tfs`,
    // `/tfs/Team/Web` becomes `/Team/Web`. On another origin nothing is cut.
    const context = base?.origin === url.origin ? trimTrailingSlashes(base.pathname) : ''
    if (startsWithPath(url.pathname, context)) url.pathname = url.pathname.slice(context.length)
    const parsed = parseProviderItemUrl(url, providerId)
    const org = repoOwner || parsed.owner || ''
    // The link's project is added only where the owner lacks one: `acme` becomes `acme/Web`, while
    // a given `acme/Web` stays.
    const owner =
      org && (!repoOwner || (hasProjects && !org.includes('/'))) ? joinOwnerAndProject(org, parsed.project) : org
    const repo = repoName || (hasProjects && parsed.kind === 'issue' ? undefined : parsed.repo)
    if (hidesRepo(providerId, owner, repo)) return true
    // Without its project, a repository of that name in any project of the organization may be the one.
    const inAnyProject = (name: string) =>
      name.split('/').length === 3 && name.startsWith(lower(`${owner}/`)) && name.endsWith(lower(`/${repo}`))
    // With owner `acme` and repository `api`, a hidden `acme/web/api` matches.
    return providerId === 'azure' && repo !== undefined && !owner.includes('/') && [...scope.repos].some(inAnyProject)
  }

  /** What the hidden projects say of an issue. */
  function judgeProject(entry: VisibleIssueEntry): 'hidden' | 'undecided' | 'shown' {
    const projects = scopes.get(entry.providerId)?.projects ?? []
    if (projects.length === 0) return 'shown'
    const byName = issueProjectIdentity(entry, knownProjects)?.id
    if (!isProjectScopedProvider(entry.providerId)) {
      const keys = [byName, entry.issue.project?.id.trim().toLowerCase()]
      return projects.some(({ id }) => keys.includes(id)) ? 'hidden' : 'shown'
    }

    const { owner, project } = placeOf(entry)
    const byId = issueProjectProviderKey(entry, knownProjects)
    const candidates = [byName, byId, owner && project ? lower(`${owner}/${project}`) : undefined].filter(
      (key) => key !== undefined,
    )
    if (projects.some(({ id }) => candidates.includes(id))) return 'hidden'
    // A hidden project can be ruled out only by a key of its own kind. One listed by name needs
    // the issue's name key, one listed by id needs its id key; without a recorded `identity`, the
    // look of the id decides which.
    function isUndecidable({ id, identity }: HiddenProject): boolean {
      if (identity) return (identity === 'name' ? byName : byId) === undefined
      return looksLikeProjectId(id) ? !candidates.some(looksLikeProjectId) : byName === undefined
    }
    // Hidden projects of another owner can't be the issue's, so they leave nothing open. If the
    // owner is unknown, all of them count.
    return projects.some((each) => (!owner || each.id.startsWith(lower(`${owner}/`))) && isUndecidable(each))
      ? 'undecided'
      : 'shown'
  }

  return {
    hidesOrg,
    hidesRepo,
    hidesProviderRepo: ({ providerId, owner, project, repo }) =>
      hidesRepo(
        providerId,
        isProjectScopedProvider(providerId) && !owner.includes('/') ? joinOwnerAndProject(owner, project) : owner,
        repo,
      ),
    // A list may hold a project by name or by id, so both forms are tried.
    hidesProject({ providerId, org, project, id }) {
      const keys = (isProjectScopedProvider(providerId) ? [`${org}/${project}`, `${org}/${id}`] : [project, id]).map(
        lower,
      )
      return (
        hidesOrg(providerId, org) || (scopes.get(providerId)?.projects ?? []).some((each) => keys.includes(each.id))
      )
    },
    hidesPullRequest: ({ providerId, pullRequest }) => hidesByAddress(providerId, pullRequest),
    hidesIssue: (entry) => judgeProject(entry) !== 'shown' || hidesByAddress(entry.providerId, entry.issue),
    // An issue whose address is hidden anyway is not held, since learning its project would change
    // nothing.
    holdsIssue: (entry) => judgeProject(entry) === 'undecided' && !hidesByAddress(entry.providerId, entry.issue),
  }
}
