/** Branches, tags and histories of a repository that is not cloned here. */
import { nodesOf, type Connection, type PagedConnection, type PageInfo } from '../model/nodes.ts'
import { mayReadEmail, pageInfoFields } from '../model/selections.ts'
import { queryRepository, type RepositoryName } from './repositories.ts'
import type { GitHubRequests } from './requesters.ts'

export interface ValuesPage<Value> {
  values: Value[]
  paging?: { cursor: string | undefined; more: boolean }
}

interface RefListOptions {
  query?: string
  cursor?: string
  limit?: number
}

interface HistoryOptions {
  path?: string
  after?: string
  before?: string
  since?: string | Date
  until?: string | Date
}

type CommitDates = { authoredDate?: string; committedDate?: string }
type Oids = Connection<{ oid: string }>
type History = Oids & {
  totalCount: number
  pageInfo: PageInfo & { startCursor: string | null; hasPreviousPage: boolean }
}
type RefWithHistory = { name: string; target: { history?: Oids; target?: { history?: Oids } } | null }

export const limitOf = (limit = 100): number => Math.min(100, limit)
const timeOf = (time: string | Date | undefined) => (time instanceof Date ? time.toISOString() : time)

async function listRefs<Node>(
  github: GitHubRequests,
  name: RepositoryName,
  { query, cursor, limit }: RefListOptions,
  list: { operation: string; variable: string; filter: string; target: string },
): Promise<ValuesPage<Node>> {
  const { repository } = await queryRepository<{ refs: PagedConnection<Node> | null }>(github, name, {
    operation: list.operation,
    declarations: `$${list.variable}: String, $cursor: String, $limit: Int`,
    variables: { [list.variable]: query, cursor, limit: limitOf(limit) },
    fields: `refs(query: $${list.variable}, ${list.filter}, first: $limit, after: $cursor) {
      ${pageInfoFields} nodes { name target { oid ${list.target} } }
    }`,
  })
  const refs = repository?.refs
  if (!refs) return { values: [] }
  return {
    values: nodesOf(refs),
    paging: { cursor: refs.pageInfo.endCursor ?? undefined, more: refs.pageInfo.hasNextPage },
  }
}

async function readHistory(
  github: GitHubRequests,
  name: RepositoryName,
  operation: string,
  ref: string,
  { since, until, ...range }: HistoryOptions & { first?: number; last?: number },
): Promise<History | undefined> {
  const { repository } = await queryRepository<{ object: { history?: History } | null }>(github, name, {
    operation,
    declarations: `$ref: String!, $first: Int, $last: Int, $path: String, $after: String, $before: String,
      $since: GitTimestamp, $until: GitTimestamp`,
    variables: { ref, ...range, since: timeOf(since), until: timeOf(until) },
    fields: `object(expression: $ref) {
      ... on Commit {
        history(first: $first, last: $last, path: $path, since: $since, until: $until, after: $after, before: $before) {
          pageInfo { startCursor endCursor hasNextPage hasPreviousPage } totalCount nodes { oid }
        }
      }
    }`,
  })
  return repository?.object?.history
}

async function getCommitRefs(
  github: GitHubRequests,
  name: RepositoryName,
  ref: string,
  options: HistoryOptions & { first?: number; last?: number } = {},
) {
  const history = await readHistory(github, name, 'getCommitRefs', ref, options)
  return history && { pageInfo: history.pageInfo, totalCount: history.totalCount, values: nodesOf(history) }
}

async function getCommitDate(github: GitHubRequests, name: RepositoryName, sha: string): Promise<string | undefined> {
  const { repository } = await queryRepository<{ object: { committer?: { date: string } } | null }>(github, name, {
    operation: 'getCommitDate',
    declarations: '$sha: GitObjectID!',
    variables: { sha },
    fields: 'object(oid: $sha) { ... on Commit { committer { date } } }',
  })
  return repository?.object?.committer?.date
}

/** The names of the refs whose history, at that very moment, holds one of the commits. */
async function findRefsWithCommits(
  github: GitHubRequests,
  name: RepositoryName,
  { shas, date, depth }: { shas: readonly string[]; date: Date; depth: number },
  { operation, prefix, branch }: { operation: string; prefix?: string; branch?: string },
): Promise<string[]> {
  const history = `... on Commit { history(first: ${depth}, since: $since, until: $until) { nodes { oid } } }`
  // An annotated tag is an object of its own, with the commit behind it.
  const fields = `name target { ${history} ... on Tag { target { ${history} } } }`
  type Answer = { refs?: Connection<RefWithHistory> | null; ref?: RefWithHistory | null }
  const { repository } = await queryRepository<Answer>(github, name, {
    operation,
    declarations: `$since: GitTimestamp!, $until: GitTimestamp! ${branch ? '$ref: String!' : ''}`,
    variables: { since: timeOf(date), until: timeOf(date), ref: branch && `refs/heads/${branch}` },
    fields: branch
      ? `ref(qualifiedName: $ref) { ${fields} }`
      : `refs(first: 100, refPrefix: "${prefix}") { nodes { ${fields} } }`,
  })
  return (repository?.ref ? [repository.ref] : nodesOf(repository?.refs))
    .filter(({ target }) => nodesOf(target?.history ?? target?.target?.history).some(({ oid }) => shas.includes(oid)))
    .map((ref) => ref.name)
}

async function resolveReferenceForPath(github: GitHubRequests, name: RepositoryName, ref: string, path: string) {
  const { repository } = await queryRepository<{ object: { history?: Oids } | null; file: object | null }>(
    github,
    name,
    {
      operation: 'resolveReferenceForPath',
      declarations: '$ref: String!, $path: String!, $refPath: String!',
      variables: { ref, path, refPath: `${ref}:${path}` },
      fields: `object(expression: $ref) { ... on Commit { history(first: 1, path: $path) { nodes { oid } } } }
      file: object(expression: $refPath) { oid }`,
    },
  )
  const sha = nodesOf(repository?.object?.history)[0]?.oid
  return sha === undefined ? undefined : { sha, exists: Boolean(repository?.file) }
}

type ContainsMode = 'contains' | 'pointsAt'

export const refOperations = {
  getCommitRefs,
  getCommitDate,
  resolveReferenceForPath,

  async getCurrentUser(github: GitHubRequests, name: RepositoryName) {
    type Viewer = { name: string | null; email?: string; login: string; id: string }
    const { viewer } = await queryRepository<unknown, Viewer>(github, name, {
      operation: 'getCurrentUser',
      fields: 'viewerPermission',
      viewerFields: `name login id ${mayReadEmail(github.call.session.scopes) ? 'email' : ''}`,
    })
    return viewer && { name: viewer.name ?? undefined, email: viewer.email, username: viewer.login, id: viewer.id }
  },

  getBranches: (github: GitHubRequests, name: RepositoryName, options: RefListOptions = {}) =>
    listRefs<{ name: string; target: { oid: string } & CommitDates }>(github, name, options, {
      operation: 'getBranches',
      variable: 'branchQuery',
      filter: 'refPrefix: "refs/heads/"',
      target: '... on Commit { authoredDate committedDate }',
    }),

  getTags(github: GitHubRequests, name: RepositoryName, options: RefListOptions = {}) {
    type Tagged = { oid: string; message?: string } & CommitDates
    type Tag = { name: string; target: { oid: string; message?: string; tagger?: { date: string }; target?: Tagged } }
    return listRefs<Tag>(github, name, options, {
      operation: 'getTags',
      variable: 'tagQuery',
      filter: 'refPrefix: "refs/tags/", orderBy: { field: TAG_COMMIT_DATE, direction: DESC }',
      target:
        '... on Tag { message tagger { date } target { ... on Commit { oid authoredDate committedDate message } } }',
    })
  },

  async getCommitCount(github: GitHubRequests, name: RepositoryName, ref: string): Promise<number | undefined> {
    const { repository } = await queryRepository<{ ref: { target: { history?: History } | null } | null }>(
      github,
      name,
      {
        operation: 'getCommitCount',
        declarations: '$ref: String!',
        variables: { ref },
        fields: 'ref(qualifiedName: $ref) { target { ... on Commit { history(first: 1) { totalCount } } } }',
      },
    )
    return repository?.ref?.target?.history?.totalCount
  },

  async getCommitShas(
    github: GitHubRequests,
    name: RepositoryName,
    ref: string,
    { limit, ...options }: HistoryOptions & { limit?: number } = {},
  ): Promise<ValuesPage<string>> {
    const history = await readHistory(github, name, 'getCommitShas', ref, { ...options, first: limitOf(limit) })
    const { endCursor, hasNextPage = false } = history?.pageInfo ?? {}
    return {
      values: nodesOf(history).map(({ oid }) => oid),
      ...(endCursor && { paging: { cursor: endCursor, more: hasNextPage } }),
    }
  },

  /** Up to five commits that changed the path after `sha`, oldest first. */
  async getNextCommitRefs(github: GitHubRequests, name: RepositoryName, ref: string, path: string, sha: string) {
    const since = await getCommitDate(github, name, sha)
    const newest = since && (await getCommitRefs(github, name, ref, { path, first: 1, since }))
    if (!newest || !newest.pageInfo.startCursor) return []
    // A history's cursor is its newest commit, a blank, and a position.
    const before = `${newest.pageInfo.startCursor.split(' ', 1)[0]} ${newest.totalCount}`
    const nearest = await getCommitRefs(github, name, ref, { path, last: Math.min(newest.totalCount, 5), before })
    const oids = nearest?.values.map(({ oid }) => oid) ?? []
    return (oids.includes(sha) ? oids.slice(0, oids.indexOf(sha)) : oids).reverse()
  },

  getBranchesWithCommits: (
    github: GitHubRequests,
    name: RepositoryName,
    shas: string[],
    mode: ContainsMode,
    date: Date,
  ) =>
    findRefsWithCommits(
      github,
      name,
      { shas, date, depth: mode === 'contains' ? 10 : 1 },
      { operation: 'getBranchesWithCommits', prefix: 'refs/heads/' },
    ),

  getBranchWithCommit: (
    github: GitHubRequests,
    name: RepositoryName,
    branch: string,
    shas: string[],
    mode: ContainsMode,
    date: Date,
  ) =>
    findRefsWithCommits(
      github,
      name,
      { shas, date, depth: mode === 'contains' ? 100 : 1 },
      { operation: 'getBranchWithCommit', branch },
    ),

  getTagsWithCommit: (github: GitHubRequests, name: RepositoryName, sha: string, date: Date) =>
    findRefsWithCommits(
      github,
      name,
      { shas: [sha], date, depth: 10 },
      { operation: 'getTagsWithCommit', prefix: 'refs/tags/' },
    ),

  /** With a path: the last commit that touched it. */
  async resolveReference(github: GitHubRequests, name: RepositoryName, ref: string, path?: string) {
    if (path) return (await resolveReferenceForPath(github, name, ref, path))?.sha
    const { repository } = await queryRepository<{ object: { oid: string } | null }>(github, name, {
      operation: 'resolveReference',
      declarations: '$ref: String!',
      variables: { ref },
      fields: 'object(expression: $ref) { oid }',
    })
    return repository?.object?.oid
  },
}
