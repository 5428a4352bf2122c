/** Reads branches, tags and histories of a repository that isn't cloned here. */
import { inRepository, lookUpAll, repositoryVariables, type RepositoryName, type TypedVariables } from '../host/read.ts'
import { nodesOf, type Connection, type PagedConnection, type PageInfo } from '../model/nodes.ts'
import { emailField, pageInfoFields, type GitHubAbilities } from '../model/selections.ts'
import { findIn } from './repositories.ts'
import type { GitHubRequests } from './requesters.ts'

/**
 * One page of a list. `paging` is missing where there was nothing to page through, as for a
 * repository that isn't found; its `cursor` is what the next call passes as `cursor` or `after`.
 */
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
/**
 * A branch or lightweight tag has the history on its `target`. An annotated tag has it one level
 * deeper, on the target of the tag object.
 */
type RefWithHistory = { name: string; target: { history?: Oids; target?: { history?: Oids } } | null }

/**
 * A hundred is the most that GitHub's GraphQL gives per page, so 250 becomes 100, and so does a
 * missing limit. Smaller values pass unchanged.
 */
export const limitOf = (limit = 100): number => Math.min(100, limit)
/**
 * Strings pass as they are, so a caller has to give them in a form that GitHub reads as a
 * timestamp.
 */
const timeOf = (time: string | Date | undefined) => (time instanceof Date ? time.toISOString() : time)

/**
 * `filter` and `target` are written into the query text itself, so they have to be fixed GraphQL,
 * while what a caller supplies travels as variables. `Node` has to fit the fields named in
 * `target`; nothing checks that at run time.
 */
async function listRefs<Node>(
  github: GitHubRequests,
  name: RepositoryName,
  { query, cursor, limit }: RefListOptions,
  { operation, filter, target }: { operation: string; filter: string; target: string },
): Promise<ValuesPage<Node>> {
  const variables = { query: ['String', query], cursor: ['String', cursor], limit: ['Int', limitOf(limit)] } as const
  const steps = [`refs(query: $query, ${filter}, first: $limit, after: $cursor)`]
  const fields = () => `${pageInfoFields} nodes { name target { oid ${target} } }`
  const refs = await findIn<PagedConnection<Node>>(github, name, operation, variables, steps, fields)
  // A missing repository gives an empty page without `paging`, not an error.
  if (!refs) return { values: [] }
  return {
    values: nodesOf(refs),
    paging: { cursor: refs.pageInfo.endCursor ?? undefined, more: refs.pageInfo.hasNextPage },
  }
}

/**
 * Pages from the newest commit with `first` and `after`, or from the oldest with `last` and
 * `before`. GitHub wants `first` or `last` on a connection, so a caller has to set one of them.
 */
function readHistory(
  github: GitHubRequests,
  name: RepositoryName,
  operation: string,
  ref: string,
  { first, last, path, after, before, since, until }: HistoryOptions & { first?: number; last?: number },
): Promise<History | undefined> {
  const variables: TypedVariables = {
    ref: ['String!', ref],
    first: ['Int', first],
    last: ['Int', last],
    path: ['String', path],
    after: ['String', after],
    before: ['String', before],
    since: ['GitTimestamp', timeOf(since)],
    until: ['GitTimestamp', timeOf(until)],
  }
  const range = 'first: $first, last: $last, after: $after, before: $before, since: $since, until: $until'
  // `object` takes a branch, a tag or an id alike. The history is a field of commits, hence the
  // narrowing to `Commit`.
  const steps = ['object(expression: $ref) as Commit', `history(path: $path, ${range})`]
  const fields = () => 'pageInfo { startCursor endCursor hasNextPage hasPreviousPage } totalCount nodes { oid }'
  return findIn(github, name, operation, variables, steps, fields)
}

/**
 * Undefined means that the ref wasn't found; a history without matching commits comes back with
 * empty `values` instead.
 */
async function getCommitRefs(
  github: GitHubRequests,
  name: RepositoryName,
  ref: string,
  options: HistoryOptions & { first?: number; last?: number } = {},
) {
  const history = await readHistory(github, name, 'getCommitRefs', ref, options)
  return history && { pageInfo: history.pageInfo, totalCount: history.totalCount, values: nodesOf(history) }
}

/**
 * The committer's date, not the author's: a history's `since` and `until` go by it, and
 * `getNextCommitRefs` uses the result as `since`. Unlike the other reads here, `sha` has to be an
 * object id, not a branch or tag name.
 */
function getCommitDate(github: GitHubRequests, name: RepositoryName, sha: string): Promise<string | undefined> {
  const steps = ['object(oid: $sha) as Commit', 'committer', 'date']
  return findIn(github, name, 'getCommitDate', { sha: ['GitObjectID!', sha] }, steps)
}

/**
 * The names of the refs whose history contains one of the commits. All of these were made at `date`, so only that
 * moment of each history is read.
 */
async function findRefsWithCommits(
  github: GitHubRequests,
  name: RepositoryName,
  { shas, date, depth }: { shas: readonly string[]; date: Date; depth: number },
  { operation, prefix, branch }: { operation: string; prefix?: string; branch?: string },
): Promise<string[]> {
  // With `since` and `until` equal, only commits of that very moment match. `depth` limits how
  // many of them are read per ref, so it has to cover the commits that share a date, not the
  // length of the branch.
  const history = `... on Commit { history(first: ${depth}, since: $since, until: $until) { nodes { oid } } }`
  // An annotated tag is an object of its own, with the commit behind it.
  const fields = `name target { ${history} ... on Tag { target { ${history} } } }`
  // Must be the committer's date of the commits sought. With another date the histories come back
  // without them, and a ref that does contain them isn't reported.
  const moment = ['GitTimestamp!', timeOf(date)] as const
  // `ref` is declared only when a branch is given, since GraphQL refuses a query that declares a
  // variable and doesn't use it.
  const variables: TypedVariables = {
    since: moment,
    until: moment,
    ...(branch && { ref: ['String!', `refs/heads/${branch}`] }),
  }
  const find = <Item>(step: string, selection: string) =>
    findIn<Item>(github, name, operation, variables, [step], () => selection)
  // A single branch is wrapped in a list so that both ways share the filter below; the entry is
  // undefined if the branch doesn't exist. With a prefix, the search covers the first 100 refs
  // under it.
  const refs = branch
    ? [await find<RefWithHistory>('ref(qualifiedName: $ref)', fields)]
    : nodesOf(await find<Connection<RefWithHistory>>(`refs(first: 100, refPrefix: "${prefix}")`, `nodes { ${fields} }`))
  // Returning `[]` from `flatMap` drops the ref, so filtering and naming happen in one pass.
  return refs.flatMap((ref) => {
    const commits = nodesOf(ref?.target?.history ?? ref?.target?.target?.history)
    return ref && commits.some(({ oid }) => shas.includes(oid)) ? ref.name : []
  })
}

/**
 * Asks two things in one request: the last commit that changed the path, and whether the path is
 * there at `ref`. For a deleted file the first still finds the commit that removed it, so the
 * answer is its sha with `exists: false`.
 */
async function resolveReferenceForPath(github: GitHubRequests, name: RepositoryName, ref: string, path: string) {
  // Ends at `nodes`, so the value is a list of at most one commit, which is why index 0 is taken
  // below.
  const last = ['object(expression: $ref) as Commit', 'history(first: 1, path: $path)', 'nodes']
  const read = lookUpAll<[{ oid: string }[], string]>(
    'resolveReferenceForPath',
    [
      {
        variables: { ref: ['String!', ref], path: ['String!', path] },
        steps: [inRepository, ...last],
        fields: () => 'oid',
      },
      {
        variables: { refPath: ['String!', `${ref}:${path}`] },
        steps: [inRepository, 'file: object(expression: $refPath)', 'oid'],
      },
    ],
    { variables: repositoryVariables(name) },
  )
  const [commits, file] = await github.ask(read)
  const sha = github.valueOf(commits)?.[0]?.oid
  // Without a commit the whole answer is undefined: the ref wasn't found, or nothing in its
  // history touched the path. Only the second lookup decides `exists`.
  return sha === undefined ? undefined : { sha, exists: github.valueOf(file) !== undefined }
}

type ContainsMode = 'contains' | 'pointsAt'

export const refOperations = {
  getCommitRefs,
  getCommitDate,
  resolveReferenceForPath,

  async getCurrentUser(github: GitHubRequests, name: RepositoryName) {
    type Viewer = { name: string | null; email?: string; login: string; id: string }
    // `emailField` decides by the token's abilities whether the e-mail is asked for, so `email`
    // may be missing from the answer.
    const lookups = [
      { steps: ['viewer'], fields: (abilities: GitHubAbilities) => `name login id ${emailField(abilities)}` },
      { steps: [inRepository, 'viewerPermission'] },
    ]
    const read = lookUpAll<[Viewer, string]>('getCurrentUser', lookups, { variables: repositoryVariables(name) })
    const viewer = github.valueOf((await github.ask(read))[0])
    return viewer && { name: viewer.name ?? undefined, email: viewer.email, username: viewer.login, id: viewer.id }
  },

  getBranches: (github: GitHubRequests, name: RepositoryName, options: RefListOptions = {}) =>
    listRefs<{ name: string; target: { oid: string } & CommitDates }>(github, name, options, {
      operation: 'getBranches',
      filter: 'refPrefix: "refs/heads/"',
      target: '... on Commit { authoredDate committedDate }',
    }),

  // For an annotated tag `target.oid` is the id of the tag object, and the commit with its dates
  // is in `target.target`. For a lightweight tag `target` is the commit itself and the fields
  // under `... on Tag` are missing.
  getTags(github: GitHubRequests, name: RepositoryName, options: RefListOptions = {}) {
    type Tagged = { oid: string; message?: string } & CommitDates
    type Tag = { name: string; target: { oid: string; message?: string; tagger?: { date: string }; target?: Tagged } }
    return listRefs<Tag>(github, name, options, {
      operation: 'getTags',
      filter: 'refPrefix: "refs/tags/", orderBy: { field: TAG_COMMIT_DATE, direction: DESC }',
      target:
        '... on Tag { message tagger { date } target { ... on Commit { oid authoredDate committedDate message } } }',
    })
  },

  getCommitCount(github: GitHubRequests, name: RepositoryName, ref: string): Promise<number | undefined> {
    // `totalCount` covers the whole history whatever the page size, so one commit per page is
    // enough.
    const steps = ['ref(qualifiedName: $ref)', 'target as Commit', 'history(first: 1)', 'totalCount']
    return findIn(github, name, 'getCommitCount', { ref: ['String!', ref] }, steps)
  },

  async getCommitShas(
    github: GitHubRequests,
    name: RepositoryName,
    ref: string,
    { limit, ...options }: HistoryOptions & { limit?: number } = {},
  ): Promise<ValuesPage<string>> {
    const history = await readHistory(github, name, 'getCommitShas', ref, { ...options, first: limitOf(limit) })
    // The fallbacks serve a ref that wasn't found: no values and no `paging`. An empty history has
    // no end cursor either and ends the same way.
    const { endCursor, hasNextPage = false } = history?.pageInfo ?? {}
    return {
      values: nodesOf(history).map(({ oid }) => oid),
      ...(endCursor && { paging: { cursor: endCursor, more: hasNextPage } }),
    }
  },

  /** Up to five commits that changed the path after `sha`, oldest first. */
  async getNextCommitRefs(github: GitHubRequests, name: RepositoryName, ref: string, path: string, sha: string) {
    // Counts the path's commits since the date of `sha`, then reads the oldest few of them from
    // the far end. If a.txt was changed by A, C and D and `sha` is A, the count is 3, `before`
    // becomes "D 3", the page is [D, C, A], and cutting at A and reversing gives [C, D].
    const since = await getCommitDate(github, name, sha)
    // One commit is enough, as only the start cursor and `totalCount` are used. An unknown `sha`
    // has no date, and the next line then answers with an empty list.
    const newest = since && (await getCommitRefs(github, name, ref, { path, first: 1, since }))
    if (!newest || !newest.pageInfo.startCursor) return []
    // A history's cursor is its newest commit, a blank, and a position.
    const before = `${newest.pageInfo.startCursor.split(' ', 1)[0]} ${newest.totalCount}`
    // `last` takes the end of the newest-first list, which is the part nearest to `sha`. With 12
    // commits these are the five oldest. `sha` is usually one of them, which leaves four.
    const nearest = await getCommitRefs(github, name, ref, { path, last: Math.min(newest.totalCount, 5), before })
    const oids = nearest?.values.map(({ oid }) => oid) ?? []
    // Cutting at `sha` also removes older commits that share its date. If `sha` didn't touch the
    // path it isn't in the list, and all are kept.
    return (oids.includes(sha) ? oids.slice(0, oids.indexOf(sha)) : oids).reverse()
  },

  // Up to 100 branches with 10 commits each come to 1000 commits at most.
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

  // Reads one history instead of one per branch, so a depth of 100 still costs less than the
  // search through all branches.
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

  /** The commit of a ref; with a path, the last commit that changed it. */
  async resolveReference(github: GitHubRequests, name: RepositoryName, ref: string, path?: string) {
    // An empty path counts as none. `exists` is dropped here, so a deleted file still gives the
    // commit that removed it.
    if (path) return (await resolveReferenceForPath(github, name, ref, path))?.sha
    const variables: TypedVariables = { ref: ['String!', ref] }
    return findIn<string>(github, name, 'resolveReference', variables, ['object(expression: $ref)', 'oid'])
  },
}
