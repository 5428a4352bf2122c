/** Reads commits, comparisons and blame of a repository that isn't cloned here. */
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { inRepository, lookUpAll, repositoryVariables, type RepositoryName, type TypedVariables } from '../host/read.ts'
import { select, type Selection } from '../model/selections.ts'
import { limitOf, type ValuesPage } from './refs.ts'
import type { GitHubRequests } from './requesters.ts'

/**
 * Both fields besides the date have their own way to be missing: an unknown e-mail is undefined,
 * while an unknown name is an empty string.
 */
interface Signature {
  date: string
  email: string | undefined
  name: string
}

/**
 * The common shape of a commit from GraphQL and from REST. The REST answers are converted to it,
 * and the GraphQL selection asks for the same names. The counts and `files` are optional because a
 * commit of a comparison or a search is converted without them.
 */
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

/**
 * The alias gives both variants the name `changedFiles`, so readers of `HostCommit` needn't know
 * which field the host offers. At most eight parents are read, so a merge of more than eight is
 * cut short.
 */
const commitFields: Selection = ({ has }) =>
  select(
    'oid parents(first: 8) { nodes { oid } } message additions deletions',
    has('Commit.changedFilesIfAvailable') ? 'changedFiles: changedFilesIfAvailable' : 'changedFiles',
    'author { avatarUrl date email name } committer { date email name }',
  )

/**
 * Stands for a signature within a commit, which has a date, and for an account, which may have a
 * picture. That lets `signatureOf` search both.
 */
type RestPerson = { name?: string | null; email?: string | null; date?: string; avatar_url?: string } | null

interface RestCommit {
  sha: string
  parents: { sha?: string }[]
  commit: { message: string; author: RestPerson; committer: RestPerson }
  /** The account of the author; `committer` is an account, too. */
  author: RestPerson
  committer: RestPerson
  stats?: { additions?: number; deletions?: number }
  files?: unknown[]
}

/**
 * E-mail and name are picked separately, each from the first person with a non-empty one. An
 * account named Ada without an e-mail, followed by a commit's author with one, gives the name of
 * the account and the e-mail of the commit. Without a date the current time is used.
 */
const signatureOf = (date: string | undefined, ...people: RestPerson[]): Signature => ({
  date: date ?? new Date().toString(),
  email: people.find((person) => person?.email)?.email ?? undefined,
  name: people.find((person) => person?.name)?.name ?? '',
})

/** Makes a commit of a comparison or a search, where the account's name is preferred to the one in the commit. */
function toListedCommit({ sha, parents, commit, author, committer }: RestCommit): HostCommit {
  // A parent without a hash is dropped. The author's date falls back to the committer's date, so
  // it becomes the current time only when both are absent.
  return {
    oid: sha,
    parents: { nodes: parents.flatMap(({ sha: oid }) => (oid ? { oid } : [])) },
    message: commit.message,
    author: {
      avatarUrl: author?.avatar_url,
      ...signatureOf(commit.author?.date ?? commit.committer?.date, author, commit.author),
    },
    committer: signatureOf(commit.committer?.date ?? committer?.date, committer, commit.committer),
  }
}

async function getComparison(github: GitHubRequests, { owner, repo }: RepositoryName, range: string) {
  // Takes two or three dots and sends three in either case. `v1..v2` becomes `v1...v2`, and `..v2`
  // becomes `HEAD...v2`. A range without dots doesn't match, so it is the left side as a whole:
  // `main` becomes `main...HEAD`.
  const [, left = range, right] = /^(.*?)\.{2,3}(.*)$/.exec(range) ?? []
  const parameters = { owner, repo, basehead: `${left || 'HEAD'}...${right || 'HEAD'}` }
  const read = github.rest('GET /repos/{owner}/{repo}/compare/{basehead}', parameters)
  return (await orWhenNotFound(read, undefined))?.body
}

interface CommitSearchOptions {
  limit?: number
  /** The page, its size and the number of results before it, separated by blanks. */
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
  // A cursor replaces `limit`, because the number of a page has a meaning only with the size it
  // was counted with. `2 50 50` reads page 2 of 50 commits, after 50 earlier ones. Without a
  // cursor the defaults begin at page 1.
  const [page = 1, size = limitOf(limit), offset = 0] =
    cursor?.split(' ', 3).map((part) => Number.parseInt(part, 10)) ?? []
  const read = github.rest('GET /search/commits', { q, sort, order, per_page: size, page })
  const found = (await orWhenNotFound(read, undefined))?.body
  // An empty page answers the same as a search that isn't found.
  if (!found?.items.length) return undefined
  const nextOffset = offset + found.items.length
  // With an offset of 50, 30 commits found and a total of 80, the next offset is 80 and no page
  // follows. Results that GitHub marks as incomplete keep the next page open whatever the total
  // is.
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

/** Finds something to which a revision leads. `operation` names the read. */
async function findOfRevision<Item>(
  github: GitHubRequests,
  name: RepositoryName,
  operation: string,
  variables: TypedVariables,
  steps: readonly string[],
  fields: Selection,
) {
  // The second lookup reads the viewer's name in the same request, which saves callers a round
  // trip.
  const revision = { steps: [inRepository, 'object(expression: $ref) as Commit', ...steps], fields }
  const read = lookUpAll<[Item, string]>(operation, [revision, { steps: ['viewer', 'name'] }], {
    variables: { ...repositoryVariables(name), ...variables },
  })
  const [item, viewer] = await github.ask(read)
  return { item: github.valueOf(item), viewer: github.valueOf(viewer) }
}

export const commitOperations = {
  getComparison,

  async getBlame(github: GitHubRequests, name: RepositoryName, ref: string, path: string) {
    type Range = { startingLine: number; endingLine: number; commit: HostCommit }
    const variables: TypedVariables = { ref: ['String!', ref], path: ['String!', path] }
    const steps = ['blame(path: $path)', 'ranges']
    const fields: Selection = (abilities) => `startingLine endingLine commit { ${commitFields(abilities)} }`
    // The ranges hold the same commit fields as a single read. A revision or path that leads to
    // nothing gives an empty list below.
    const found = await findOfRevision<Range[]>(github, name, 'getBlameRanges', variables, steps, fields)
    return { ranges: found.item ?? [], viewer: found.viewer }
  },

  async getCommit(
    github: GitHubRequests,
    { owner, repo }: RepositoryName,
    ref: string,
  ): Promise<HostCommit | undefined> {
    const read = github.rest('GET /repos/{owner}/{repo}/commits/{ref}', { owner, repo, ref })
    const found = (await orWhenNotFound(read, undefined))?.body
    if (!found) return undefined
    // The spread has to come first, because the author and committer after it replace those of
    // `toListedCommit`. Here the names come from the commit itself and only the picture from the
    // account. `changedFiles` counts the files listed in this answer and is undefined without a
    // list.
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
    const variables: TypedVariables = { ref: ['String!', ref] }
    const { item, viewer } = await findOfRevision<HostCommit>(github, name, 'getCommit', variables, [], commitFields)
    // An object without an `oid` counts as no commit, and then the viewer is left out as well.
    return item?.oid ? { values: [item], viewer } : { values: [] }
  },

  /** The commits, the newest first. */
  async getCommitsCoreRange(
    github: GitHubRequests,
    name: RepositoryName,
    range: string,
  ): Promise<ValuesPage<HostCommit>> {
    // GitHub lists a comparison from the oldest commit on, hence the reversal. It works in place,
    // but on the new array that `map` made.
    return { values: (await getComparison(github, name, range))?.commits.map(toListedCommit).reverse() ?? [] }
  },

  searchCommits: (github: GitHubRequests, query: string, options: CommitSearchOptions = {}) =>
    searchCommitsAs(github, query, options, toListedCommit),

  searchCommitShas: (github: GitHubRequests, query: string, options: CommitSearchOptions = {}) =>
    searchCommitsAs(github, query, options, (found) => {
      // Going through `toListedCommit` applies its fallbacks for dates before they are parsed to
      // milliseconds.
      const { oid, author, committer } = toListedCommit(found)
      return { sha: oid, authorDate: Date.parse(author.date), committerDate: Date.parse(committer.date) }
    }),
}
