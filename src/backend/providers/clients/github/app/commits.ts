/** Commits, comparisons and blame of a repository that is not cloned here. */
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { limitOf, type ValuesPage } from './refs.ts'
import { queryRepository, type RepositoryName } from './repositories.ts'
import type { GitHubRequests } from './requesters.ts'

interface Signature {
  date: string
  email: string | undefined
  name: string
}

export interface HostCommit {
  oid: string
  parents: { nodes: { oid: string }[] }
  message: string
  additions?: number
  changedFiles?: number
  deletions?: number
  author: Signature & { avatarUrl: string | undefined }
  committer: Signature
  files?: unknown[]
}

const commitFields = `oid parents(first: 8) { nodes { oid } } message additions changedFiles deletions
  author { avatarUrl date email name } committer { date email name }`

type RestPerson = { name?: string | null; email?: string | null; date?: string; avatar_url?: string } | null

interface RestCommit {
  sha: string
  parents: { sha: string }[]
  commit: { message: string; author: RestPerson; committer: RestPerson }
  /** The two accounts. */
  author: RestPerson
  committer: RestPerson
  stats?: { additions?: number; deletions?: number }
  files?: unknown[]
}

const signatureOf = (date: string | undefined, ...people: RestPerson[]): Signature => ({
  date: date ?? new Date().toString(),
  email: people.find((person) => person?.email)?.email ?? undefined,
  name: people.find((person) => person?.name)?.name ?? '',
})

/** A commit of a comparison or a search, where the account's name goes before the commit's. */
function toListedCommit({ sha, parents, commit, author, committer }: RestCommit): HostCommit {
  return {
    oid: sha,
    parents: { nodes: parents.map((parent) => ({ oid: parent.sha })) },
    message: commit.message,
    author: {
      avatarUrl: author?.avatar_url,
      ...signatureOf(commit.author?.date ?? commit.committer?.date, author, commit.author),
    },
    committer: signatureOf(commit.committer?.date ?? committer?.date, committer, commit.committer),
  }
}

async function getComparison(github: GitHubRequests, { owner, repo }: RepositoryName, range: string) {
  const [, left = range, right] = /^(.*?)\.{2,3}(.*)$/.exec(range) ?? []
  const parameters = { owner, repo, basehead: `${left || 'HEAD'}...${right || 'HEAD'}` }
  type Comparison = { status: string; ahead_by: number; behind_by: number; commits: RestCommit[]; files?: unknown[] }
  const read = github.request<Comparison>('GET /repos/{owner}/{repo}/compare/{basehead}', parameters)
  return (await orWhenNotFound(read, undefined))?.data
}

interface CommitSearchOptions {
  limit?: number
  /** The page, its size and the count of results before it, with blanks between. */
  cursor?: string
  sort?: 'author-date' | 'committer-date'
  order?: 'asc' | 'desc'
}

async function searchCommitsAs<Value>(
  github: GitHubRequests,
  q: string,
  { limit, cursor, sort, order }: CommitSearchOptions,
  map: (commit: RestCommit) => Value,
) {
  const [page = 1, size = limitOf(limit), offset = 0] =
    cursor?.split(' ', 3).map((part) => Number.parseInt(part, 10)) ?? []
  type Found = { total_count: number; incomplete_results: boolean; items: RestCommit[] }
  const read = github.request<Found>('GET /search/commits', { q, sort, order, per_page: size, page })
  const found = (await orWhenNotFound(read, undefined))?.data
  if (!found?.items.length) return undefined
  const nextOffset = offset + found.items.length
  const hasNextPage = found.incomplete_results || found.total_count > nextOffset
  return {
    pageInfo: {
      startCursor: `${page} ${size} ${offset}`,
      endCursor: hasNextPage ? `${page + 1} ${size} ${nextOffset}` : undefined,
      hasPreviousPage: found.total_count > 0 && page > 1,
      hasNextPage,
    },
    totalCount: found.total_count,
    values: found.items.map(map),
  }
}

type Viewer = { name: string | null }

export const commitOperations = {
  getComparison,

  async getBlame(github: GitHubRequests, name: RepositoryName, ref: string, path: string) {
    type Range = { startingLine: number; endingLine: number; commit: HostCommit }
    const { repository, viewer } = await queryRepository<{ object: { blame?: { ranges: Range[] } } | null }, Viewer>(
      github,
      name,
      {
        operation: 'getBlameRanges',
        declarations: '$ref: String!, $path: String!',
        variables: { ref, path },
        viewerFields: 'name',
        fields: `object(expression: $ref) {
        ... on Commit { blame(path: $path) { ranges { startingLine endingLine commit { ${commitFields} } } } }
      }`,
      },
    )
    return { ranges: repository?.object?.blame?.ranges ?? [], viewer: viewer?.name ?? undefined }
  },

  async getCommit(
    github: GitHubRequests,
    { owner, repo }: RepositoryName,
    ref: string,
  ): Promise<HostCommit | undefined> {
    const read = github.request<RestCommit>('GET /repos/{owner}/{repo}/commits/{ref}', { owner, repo, ref })
    const found = (await orWhenNotFound(read, undefined))?.data
    if (!found) return undefined
    const { commit, stats, files } = found
    return {
      ...toListedCommit(found),
      additions: stats?.additions,
      changedFiles: files?.length,
      deletions: stats?.deletions,
      author: { avatarUrl: found.author?.avatar_url, ...signatureOf(commit.author?.date, commit.author) },
      committer: signatureOf(commit.committer?.date, commit.committer),
      files,
    }
  },

  async getCommitsCoreSingle(
    github: GitHubRequests,
    name: RepositoryName,
    ref: string,
  ): Promise<ValuesPage<HostCommit> & { viewer?: string }> {
    const { repository, viewer } = await queryRepository<{ object: HostCommit | null }, Viewer>(github, name, {
      operation: 'getCommit',
      declarations: '$ref: String!',
      variables: { ref },
      viewerFields: 'name',
      fields: `object(expression: $ref) { ... on Commit { ${commitFields} } }`,
    })
    return repository?.object?.oid ? { values: [repository.object], viewer: viewer?.name ?? undefined } : { values: [] }
  },

  /** Newest first. */
  async getCommitsCoreRange(
    github: GitHubRequests,
    name: RepositoryName,
    range: string,
  ): Promise<ValuesPage<HostCommit>> {
    return { values: (await getComparison(github, name, range))?.commits.map(toListedCommit).reverse() ?? [] }
  },

  searchCommits: (github: GitHubRequests, query: string, options: CommitSearchOptions = {}) =>
    searchCommitsAs(github, query, options, toListedCommit),

  searchCommitShas: (github: GitHubRequests, query: string, options: CommitSearchOptions = {}) =>
    searchCommitsAs(github, query, options, (found) => {
      const { oid, author, committer } = toListedCommit(found)
      return { sha: oid, authorDate: Date.parse(author.date), committerDate: Date.parse(committer.date) }
    }),
}
