import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import { scopeOf, type ConnectionTarget } from '../backend/read-targets.ts'

const projectKey = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i

/**
 * Finds the names of projects. Addresses of Azure DevOps may name a project by its id, while searches take only its
 * name.
 */
export async function resolveProjectKeys(
  manager: IntegrationService,
  target: ConnectionTarget,
  scopes: readonly RepositoryInput[],
) {
  const isKeyed = ({ project = '' }: RepositoryInput) => projectKey.test(project)
  const repos = scopes.filter((scope) => !isKeyed(scope))
  const warnings: IntegrationWarning[] = []
  let fetchFailed = false
  for (const [org, own] of Map.groupBy(scopes.filter(isKeyed), ({ namespace }) => namespace)) {
    const listing = await manager.listProjects({ ...scopeOf(target), org })
    const targetKeys: string[] = []
    for (const scope of own) {
      const key = scope.project?.toLowerCase()
      const project = listing.items.find(({ id, name }) => id.toLowerCase() === key || name.toLowerCase() === key)
      if (project) repos.push({ ...scope, project: project.name })
      else targetKeys.push(`${org}/${scope.project}/${scope.name}`)
    }
    warnings.push(...listing.warnings.map((warning) => ({ ...warning, targetKeys })))
    fetchFailed ||= listing.fetchFailed === true || targetKeys.length > 0
  }
  return { repos, warnings, fetchFailed }
}

/** Reads a page of some repositories, and adds a warning when one was left out because its project is unknown. */
export async function withProjectNames<Page extends { warnings: IntegrationWarning[] }>(
  manager: IntegrationService,
  target: ConnectionTarget,
  scopes: readonly RepositoryInput[],
  read: (repos: RepositoryInput[]) => Promise<Page>,
) {
  const { repos, warnings, fetchFailed } = await resolveProjectKeys(manager, target, scopes)
  if (!fetchFailed) return read(repos)
  // Without any repository the read would be one of the whole account.
  const page =
    repos.length > 0
      ? await read(repos)
      : { items: [], warnings: [], page: { currentPage: 1, itemsPerPage: 0 }, hasMore: false }
  return { ...page, warnings: [...warnings, ...page.warnings], fetchFailed, requestFailed: true }
}
