/**
 * Completes searches of several repositories. GitHub serves a search only up to a limit of results, and its newer
 * search finds nothing in several repositories at once. What is missing is fetched from one repository after the other.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { ProviderReadOmission } from '#common/providers/reads/read-metadata.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { scopeQualifiers } from '../search/qualifiers.ts'

/** How many requests may be spent on that. Each costs GitHub 1 of its limit. */
const recoveryBudget = 30

export interface RepositoriesSearch<Item> {
  repos: readonly RepositoryInput[]
  cursor: string | undefined
  costPerRequest?: number
  /** Searches with these qualifiers in front of the search's own. */
  search: (scope: string[], cursor: string | undefined) => Promise<ProviderPage<Item[]>>
  compare: (a: Item, b: Item) => number
}

const qualifiersOf = (repos: readonly RepositoryInput[]) =>
  scopeQualifiers({ repos: repos.map(({ namespace, name }) => `${namespace}/${name}`) })

const limitOmissionOf = ({ metadata }: ProviderPage<unknown>) =>
  metadata?.omissions?.find(({ kind }) => kind === 'provider-limit')

export async function searchRepositories<Item extends { id: string }>(
  read: RepositoriesSearch<Item>,
): Promise<ProviderPage<Item[]>> {
  const first = await read.search(qualifiersOf(read.repos), read.cursor)
  const isLacking = first.data.length === 0 || limitOmissionOf(first)
  const needsRecovery = read.cursor === undefined && read.repos.length > 1 && isLacking
  return needsRecovery ? searchReposOneByOne(read, first.data) : first
}

async function searchReposOneByOne<Item extends { id: string }>(
  { repos, costPerRequest = 1, search, compare }: RepositoriesSearch<Item>,
  firstItems: readonly Item[],
): Promise<ProviderPage<Item[]>> {
  const cost = Number.isFinite(costPerRequest) ? Math.max(1, Math.trunc(costPerRequest)) : 1
  let spent = cost
  const spend = () => spent + cost <= recoveryBudget && Boolean((spent += cost))
  const items = new Map(firstItems.map((item) => [item.id, item]))

  /** Reads the repository's further pages. Answers what had to be left out, if anything. */
  async function continueSearchPages(repo: RepositoryInput): Promise<ProviderReadOmission | undefined> {
    for (let cursor: string | undefined; spend();) {
      const page = await search(qualifiersOf([repo]), cursor)
      for (const item of page.data) items.set(item.id, item)
      const { hasNextPage, endCursor } = page.pageInfo ?? {}
      const omission = page.metadata?.omissions?.[0]
      if (omission || !hasNextPage) return omission
      if (!endCursor) throw new Error('GitHub search returned no cursor while more results were available')
      if (endCursor === cursor)
        throw new Error('GitHub search returned an unchanged cursor while more results were available')
      cursor = endCursor
    }
    return { kind: 'recovery-budget', limit: Math.trunc(recoveryBudget / cost) }
  }

  const omissions: ProviderReadOmission[] = []
  for (const repo of repos) {
    const omission = await continueSearchPages(repo)
    const scope = { providerId: 'github', repositoryId: repo.id ?? `${repo.namespace}/${repo.name}` }
    if (omission) omissions.push({ ...omission, scope })
  }
  return {
    data: [...items.values()].sort(compare),
    pageInfo: { hasNextPage: false, endCursor: null },
    metadata: omissions.length > 0 ? { completeness: 'partial', omissions } : { completeness: 'complete' },
  }
}
