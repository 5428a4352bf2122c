/** Reads issues and pull requests: one by its number, many in one request, and those of a branch or a commit. */
import type {
  CommentNode,
  Connection,
  GitHubPullRequestState,
  IssueNode,
  PagedConnection,
  PullRequestNode,
} from '../model/nodes.ts'
import {
  accountFields,
  databaseIdField,
  emailField,
  pageInfoFields,
  pullRequestFields,
  type Selection,
} from '../model/selections.ts'
import {
  inRepository,
  lookUp,
  lookUpAll,
  lookUpIn,
  repositoryVariables,
  type RepositoryName,
  type TypedVariables,
} from './read.ts'

/**
 * A branch or a commit can belong to several pull requests, so these reads answer a list and leave
 * the choice to the caller.
 */
type Candidates = Connection<PullRequestNode>

export interface GitHubItemCoordinate extends RepositoryName {
  number: number
}

/**
 * Taking `number` out leaves just the owner and the name in `repository`, which `lookUpIn`
 * expects.
 */
export const readIssue = ({ number, ...repository }: GitHubItemCoordinate, fields: Selection) =>
  lookUpIn<IssueNode>(repository, 'getIssue', { number: ['Int!', number] }, ['issue(number: $number)'], fields)

export function readPullRequest({ number, ...repository }: GitHubItemCoordinate, fields: Selection) {
  const steps = ['pullRequest(number: $number)']
  return lookUpIn<PullRequestNode>(repository, 'getPullRequest', { number: ['Int!', number] }, steps, fields)
}

/**
 * An id is not bound to a type. For a node that is no pull request the type condition selects
 * nothing, hence `Partial`: callers must check that a field is there before they use it.
 */
export const readPullRequestNode = (id: string, fields: Selection) =>
  lookUp<Partial<PullRequestNode>>('getPullRequest', { id: ['ID!', id] }, ['node(id: $id) as PullRequest'], fields)

export interface ItemsRead {
  operation: string
  what: string
  /** The fields that are read of every item. */
  fields: Selection
  /** Further fields for the item at a position. Its number is the variable `k` with that position. */
  fieldsAt?: (i: number) => string
  /**
   * All items share one operation, so these names need the position in them too. They are spread
   * last, and a name such as `o0`, `n0` or `k0` would replace the item's own coordinate.
   */
  variablesAt?: (i: number) => TypedVariables
  /** The fragments that `fieldsAt` uses. */
  fragments?: Selection
}

/**
 * Reads many items, also of different repositories, in one operation. The second of two issues
 * gets the variables `o1`, `n1` and `k1` and the steps `i1: repository(owner: $o1, name: $n1)` and
 * `issue(number: $k1)`. For pull requests the alias would be `p1`.
 */
export function readItems<Node>(
  type: 'Issue' | 'PullRequest',
  items: readonly GitHubItemCoordinate[],
  { operation, what, fields, fieldsAt = () => '', variablesAt, fragments = () => '' }: ItemsRead,
) {
  const [field, alias] = type === 'Issue' ? ['issue', 'i'] : ['pullRequest', 'p']
  const lookups = items.map(({ owner, repo, number }, i) => ({
    variables: {
      [`o${i}`]: ['String!', owner],
      [`n${i}`]: ['String!', repo],
      [`k${i}`]: ['Int!', number],
      ...variablesAt?.(i),
    } as const,
    steps: [`${alias}${i}: repository(owner: $o${i}, name: $n${i})`, `${field}(number: $k${i})`],
    // The common fields stand once in a fragment, so the query grows by only a short reference per
    // item, plus what `fieldsAt` adds for that position.
    fields: () => `...fields ${fieldsAt(i)}`,
  }))
  // The name `fields` must match the spread above. Whatever `fragments` returns is appended after
  // the closing brace, so it has to consist of whole fragment definitions.
  const fragment: Selection = (abilities) =>
    `fragment fields on ${type} { ${fields(abilities)} } ${fragments(abilities)}`
  return lookUpAll<Node[]>(operation, lookups, { what, fragment })
}

/** The fields of a candidate. Up to ten candidates are read to choose one, so their reviews and checks are left out. */
const candidateFields =
  (mergeQueue = true): Selection =>
  (abilities) =>
    `nodes { ${pullRequestFields({ groups: ['body'], mergeQueue }, abilities)} }`

/**
 * The order decides which candidates survive the limit: of more than ten pull requests, the ten
 * updated last are read.
 */
const associated = (filter: string) =>
  `associatedPullRequests(${filter}, orderBy: { field: UPDATED_AT, direction: DESC })`

/**
 * The branch is given by its short name. The prefix makes `topic` into `refs/heads/topic`, so that
 * a tag of the same name is not meant. When `include` is undefined, the nullable variable has no
 * value and states are not filtered.
 */
export function readPullRequestsOfBranch(
  { branch, ...repository }: RepositoryName & { branch: string },
  include: readonly GitHubPullRequestState[] | undefined,
) {
  const variables: TypedVariables = {
    branch: ['String!', `refs/heads/${branch}`],
    limit: ['Int!', 10],
    include: ['[PullRequestState!]', include],
  }
  const steps = ['ref(qualifiedName: $branch)', associated('first: $limit, states: $include')]
  return lookUpIn<Candidates>(repository, 'getPullRequestForBranch', variables, steps, candidateFields())
}

/**
 * `rev` is sent as a `GitObjectID`, so it must be the hash of a commit, not the name of a branch
 * or tag.
 */
export function readPullRequestsOfCommit(repository: RepositoryName, rev: string) {
  const steps = ['object(oid: $rev) as Commit', associated('first: 10')]
  const variables: TypedVariables = { rev: ['GitObjectID!', rev] }
  return lookUpIn<Candidates>(repository, 'getPullRequestForCommit', variables, steps, candidateFields())
}

/**
 * Every lookup starts from the same repository, whose variables are therefore declared once for
 * the whole operation. The third commit uses `c2` both as alias and as variable; GraphQL keeps the
 * two apart, so they do not clash.
 */
export function readPullRequestsOfCommits(repository: RepositoryName, shas: readonly string[], mergeQueue: boolean) {
  const lookups = shas.map((sha, i) => ({
    variables: { [`c${i}`]: ['GitObjectID!', sha] } as const,
    steps: [`c${i}: ${inRepository}`, `object(oid: $c${i}) as Commit`, associated('first: 10')],
    fields: () => '...candidates',
  }))
  return lookUpAll<Candidates[]>('getPullRequestsForCommits', lookups, {
    what: 'pull requests of commits',
    variables: repositoryVariables(repository),
    // The fragment is on the connection, not on `PullRequest`, because `candidateFields` selects
    // from `nodes` downwards. Its first call fixes `mergeQueue`, and the second applies what the
    // server supports.
    fragment: (abilities) =>
      `fragment candidates on PullRequestConnection { ${candidateFields(mergeQueue)(abilities)} }`,
  })
}

export function readPullRequestComments(
  { number, ...repository }: GitHubItemCoordinate,
  { first, cursor }: { first: number; cursor: string | undefined },
) {
  const variables: TypedVariables = { number: ['Int!', number], cursor: ['String', cursor] }
  const steps = ['pullRequest(number: $number)', `comments(first: ${first}, after: $cursor)`]
  const fields: Selection = (abilities) => {
    // An author can also be a bot or another kind of actor. The e-mail address is asked for inside
    // the condition on `User`, since the common `Actor` type lacks it.
    const author = `author { ${accountFields} ... on User { login ${emailField(abilities)} } }`
    return `${pageInfoFields} nodes { id ${databaseIdField('IssueComment', abilities)} body url publishedAt ${author} }`
  }
  return lookUpIn<PagedConnection<CommentNode>>(repository, 'getCommentsForPullRequest', variables, steps, fields)
}

/** The newest comments of an item. By its node id, an issue is found also after it was moved to another repository. */
export function readNewestComments(id: string, last: number) {
  // Counting from the end, `hasPreviousPage` tells that older comments exist beyond the `last`
  // ones read. It is the only page information requested, so the type promises no more.
  type Comments = Connection<CommentNode & { createdAt: string }> & { pageInfo: { hasPreviousPage: boolean } }
  const steps = ['node(id: $id) as Issue', `comments(last: ${last})`]
  return lookUp<Comments>('IssueComments', { id: ['ID!', id] }, steps, (abilities) => {
    const author = 'author { login avatarUrl ... on User { name } }'
    const fields = `id ${databaseIdField('IssueComment', abilities)} body createdAt url ${author}`
    return `pageInfo { hasPreviousPage } nodes { ${fields} }`
  })
}
