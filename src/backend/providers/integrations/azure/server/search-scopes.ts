/*
 * Matches the repositories and organization of a search with the collection and project records
 * that the directory returns, and throws a ProviderReadUnsupportedError where no record fits. Work
 * items get one collection with its project list, while pull requests get a list of facets that
 * may span collections. In both paths the collections come first, because the projects are
 * requested for the matched records. The results carry collection and project names as the
 * directory spells them, not as the caller wrote them.
 */
import type { ItemProject } from '#common/providers/models/item-parts.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { sameAzureName, uniqueAzureNames } from '#backend/providers/clients/azure/model/addresses.ts'
import type { AzureOrganizationRecord } from '#backend/providers/clients/azure/provider/accounts.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import type { AzureAccess } from '../access.ts'
import type { AzureDirectory, ProjectList } from '../directory.ts'
import type { PullRequestSource } from '../pull-request-lists.ts'

/* Turns the repositories and the `org` of a search into collections and projects that the account can see. */

const searchUnavailable = ({ integration }: AzureAccess, reason: string) =>
  new ProviderReadUnsupportedError(integration.name, reason)

/**
 * The wanted text may be a collection's name or its id, so callers must go on with the returned
 * record's name.
 */
function findCollection(access: AzureAccess, collections: readonly AzureOrganizationRecord[], wanted: string) {
  const collection = collections.find(({ id, name }) => sameAzureName(name, wanted) || sameAzureName(id, wanted))
  if (!collection) throw searchUnavailable(access, `the '${wanted}' collection is not visible`)
  return collection
}

function findProject(access: AzureAccess, projects: readonly ItemProject[], repo: RepositoryInput, collection: string) {
  if (!repo.project) throw searchUnavailable(access, `repository '${repo.namespace}/${repo.name}' names no project`)
  // The collection is compared exactly, so it has to be the name from a directory record, not the
  // caller's text.
  const project = projects.find(
    ({ name, resourceName }) => sameAzureName(name, repo.project) && resourceName === collection,
  )
  if (!project) throw searchUnavailable(access, `project '${repo.project}' is not visible in '${collection}'`)
  return project
}

export interface WorkItemSearchScope {
  collection: string
  /**
   * The whole project list of the collection, even when repositories narrow the search to a few.
   */
  projects: ProjectList
  /** The projects of the repositories, if some were given. */
  projectNames: string[] | undefined
}

/** Finds where to search for work items. WIQL searches one collection at a time. */
export async function resolveWorkItemSearchScope(
  access: AzureAccess,
  directory: AzureDirectory,
  repos: readonly RepositoryInput[],
  org: string | undefined,
  reusesProjects = false,
): Promise<WorkItemSearchScope> {
  // Without repositories, ofRepos is undefined and the checks below don't apply.
  const [ofRepos, ...others] = uniqueAzureNames(repos.map(({ namespace }) => namespace))
  if (others.length > 0)
    throw searchUnavailable(access, 'the repositories span several collections; search each collection separately')
  if (org && ofRepos && !sameAzureName(org, ofRepos))
    throw searchUnavailable(access, `the repositories are not in the '${org}' collection`)

  const named = org || ofRepos
  const collections = (await directory.getOrganizations(access, { preferred: named })) ?? []
  // With neither `org` nor repositories, a single visible collection is taken. With two, the
  // choice is open and the search is refused.
  const wanted = named ?? (collections.length === 1 ? collections[0]?.name : undefined)
  if (!wanted) {
    throw searchUnavailable(
      access,
      `the account can see ${collections.length} collections; pass \`org\` to choose the one to search`,
    )
  }
  const collection = findCollection(access, collections, wanted)
  // The last argument is the opposite of reusesProjects, so by default it is true.
  const projects = await directory.getProjects(access, [collection], !reusesProjects)
  // Also checks that every repository's project is visible. Two repositories of one project leave
  // one name.
  const names = repos.map((repo) => findProject(access, projects.values, repo, collection.name).name)
  return { collection: collection.name, projects, projectNames: repos.length > 0 ? uniqueAzureNames(names) : undefined }
}

export async function resolvePullRequestSearchFacets(
  access: AzureAccess,
  directory: AzureDirectory,
  repos: readonly RepositoryInput[],
  org: string | undefined,
): Promise<{ facets: PullRequestSource[]; projects: ProjectList }> {
  const visible = (await directory.getOrganizations(access, { preferred: org || repos[0]?.namespace })) ?? []
  const named = org ? findCollection(access, visible, org) : undefined
  // Without repositories every listed project becomes a facet that has no repository name.
  if (repos.length === 0) {
    const projects = await directory.getProjects(access, named ? [named] : visible)
    return {
      projects,
      facets: projects.values.map(({ resourceName, name }) => ({ namespace: resourceName, project: name })),
    }
  }

  // Compares with the record's name, because `org` may have been the collection's id.
  if (named && !repos.every(({ namespace }) => sameAzureName(namespace, named.name))) {
    throw searchUnavailable(access, `the repositories are not all in the '${org}' collection`)
  }
  const placed = repos.map((repo) => ({ repo, collection: findCollection(access, visible, repo.namespace) }))
  // The Set compares objects. That works because findCollection returns the records of `visible`
  // themselves, so three repositories in one collection request its projects once.
  const projects = await directory.getProjects(access, [...new Set(placed.map(({ collection }) => collection))])
  const facets = placed.map(({ repo, collection }) => {
    // URL resolution removes dot segments, so such a name in a path would lead to another
    // resource.
    if (['', '.', '..'].includes(repo.name)) {
      throw searchUnavailable(access, `repository '${repo.namespace}/${repo.name}' is not a valid name`)
    }
    return {
      namespace: collection.name,
      project: findProject(access, projects.values, repo, collection.name).name,
      name: repo.name,
    }
  })
  return { facets, projects }
}
