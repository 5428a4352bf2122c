import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import { itemRepositories } from '../criteria/issue-criteria.ts'
import { repositoryKey, type NamedRepository } from './repository-key.ts'

/** A repository among those of several providers. */
export interface HostedRepository extends NamedRepository {
  providerId: ProviderId
}

export const hostedRepositoryKey = (repository: HostedRepository): string =>
  `${repository.providerId} ${repositoryKey(repository)}`.toLowerCase()

/** The repositories in which the items lie. */
export const repositoriesOfItems = (items: readonly ExplorerCandidate[], listed: readonly NamedRepository[] = []) =>
  itemRepositories(
    items.map(({ preview, repoName: repo, repoOwner: owner, url }) => ({
      providerId: preview.item.providerId,
      owner,
      repo,
      url,
    })),
    listed,
  )

/** The items that lie in one of the repositories; all items while no repository is chosen. */
export function itemsInRepositories(
  items: readonly ExplorerCandidate[],
  repositories: readonly HostedRepository[],
): readonly ExplorerCandidate[] {
  if (repositories.length === 0) return items
  const keys = new Set(repositories.map(hostedRepositoryKey))
  return items.filter((item) => repositoriesOfItems([item]).some((each) => keys.has(hostedRepositoryKey(each))))
}
