/** Issues and pull requests: one by its number, many in one request, and those of a branch or a commit. */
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
  type PullRequestSelection,
  type Selection,
} from '../model/selections.ts'
import {
  lookUp,
  lookUpEach,
  lookUpInRepository,
  type Found,
  type GitHubRead,
  type RepositoryName,
  type TypedVariables,
} from './read.ts'

export interface GitHubItemCoordinate extends RepositoryName {
  number: number
}

export const readIssue = ({ number, ...repository }: GitHubItemCoordinate, fields: string) =>
  lookUpInRepository<IssueNode>(
    repository,
    'getIssue',
    { number: ['Int!', number] },
    `issue(number: $number) { ${fields} }`,
    'issue',
  )

export const readPullRequest = ({ number, ...repository }: GitHubItemCoordinate, fields: Selection) =>
  lookUpInRepository<PullRequestNode>(
    repository,
    'getPullRequest',
    { number: ['Int!', number] },
    (abilities) => `pullRequest(number: $number) { ${fields(abilities)} }`,
    'pullRequest',
  )

export const readPullRequestNode = (id: string, fields: Selection) =>
  lookUp<Partial<PullRequestNode>>(
    'getPullRequest',
    { id: ['ID!', id] },
    (abilities) => `node(id: $id) { ... on PullRequest { ${fields(abilities)} } }`,
    'node',
  )

export interface ItemsRead {
  operation: string
  what: string
  /** Of all items. */
  fields: Selection
  /** Of the item at a position, whose number is the variable `k` and its position. */
  fieldsAt?: (i: number) => string
  variablesAt?: (i: number) => TypedVariables
  /** Of `fieldsAt`. */
  fragments?: Selection
}

export const readItems = <Node>(
  type: 'Issue' | 'PullRequest',
  items: readonly GitHubItemCoordinate[],
  { operation, what, fields, fieldsAt = () => '', variablesAt, fragments = () => '' }: ItemsRead,
): GitHubRead<Found<Node>[]> => {
  const field = type === 'Issue' ? 'issue' : 'pullRequest'
  return lookUpEach(items, {
    operation,
    what,
    alias: type === 'Issue' ? 'i' : 'p',
    variables: ({ owner, repo, number }, i) => ({
      [`o${i}`]: ['String!', owner],
      [`n${i}`]: ['String!', repo],
      [`k${i}`]: ['Int!', number],
      ...variablesAt?.(i),
    }),
    select: (_, i) =>
      `repository(owner: $o${i}, name: $n${i}) { ${field}(number: $k${i}) { ...fields ${fieldsAt(i)} } }`,
    fragment: (abilities) => `fragment fields on ${type} { ${fields(abilities)} } ${fragments(abilities)}`,
    way: [field],
  })
}

/** Ten candidates are read to choose one, so without their reviews and checks. */
const selectAssociated =
  (filter: string, mergeQueue = true): Selection =>
  (abilities) => {
    const selection: PullRequestSelection = { groups: ['body'], mergeQueue }
    const order = 'orderBy: { field: UPDATED_AT, direction: DESC }'
    return `associatedPullRequests(${filter}, ${order}) { nodes { ${pullRequestFields(selection, abilities)} } }`
  }

export function readPullRequestsOfBranch(
  { branch, ...repository }: RepositoryName & { branch: string },
  include: readonly GitHubPullRequestState[] | undefined,
) {
  const fields = selectAssociated('first: $limit, states: $include')
  return lookUpInRepository<Connection<PullRequestNode>>(
    repository,
    'getPullRequestForBranch',
    {
      branch: ['String!', `refs/heads/${branch}`],
      limit: ['Int!', 10],
      include: ['[PullRequestState!]', include],
    },
    (abilities) => `ref(qualifiedName: $branch) { ${fields(abilities)} }`,
    'ref',
    'associatedPullRequests',
  )
}

export function readPullRequestsOfCommit(repository: RepositoryName, rev: string) {
  const fields = selectAssociated('first: 10')
  return lookUpInRepository<Connection<PullRequestNode>>(
    repository,
    'getPullRequestForCommit',
    { rev: ['GitObjectID!', rev] },
    (abilities) => `object(oid: $rev) { ... on Commit { ${fields(abilities)} } }`,
    'object',
    'associatedPullRequests',
  )
}

export const readPullRequestsOfCommits = (
  { owner, repo }: RepositoryName,
  shas: readonly string[],
  mergeQueue: boolean,
): GitHubRead<Found<Connection<PullRequestNode>>[]> =>
  lookUpEach(shas, {
    operation: 'getPullRequestsForCommits',
    what: 'pull requests of commits',
    alias: 'c',
    shared: { owner: ['String!', owner], repo: ['String!', repo] },
    variables: (sha, i) => ({ [`c${i}`]: ['GitObjectID!', sha] }),
    select: (_, i) => `repository(owner: $owner, name: $repo) { object(oid: $c${i}) { ...fields } }`,
    fragment: (abilities) => `fragment fields on Commit { ${selectAssociated('first: 10', mergeQueue)(abilities)} }`,
    way: ['object', 'associatedPullRequests'],
  })

export const readPullRequestComments = (
  { number, ...repository }: GitHubItemCoordinate,
  { first, cursor }: { first: number; cursor: string | undefined },
) =>
  lookUpInRepository<PagedConnection<CommentNode>>(
    repository,
    'getCommentsForPullRequest',
    { number: ['Int!', number], cursor: ['String', cursor] },
    (abilities) => {
      const author = `author { ${accountFields} ... on User { login ${emailField(abilities)} } }`
      const id = databaseIdField('IssueComment', abilities)
      return `pullRequest(number: $number) {
        comments(first: ${first}, after: $cursor) { ${pageInfoFields} nodes { id ${id} body url publishedAt ${author} } }
      }`
    },
    'pullRequest',
    'comments',
  )

/** By its node an issue is found also after it was moved to another repository. */
export const readNewestComments = (id: string, last: number) =>
  lookUp<Connection<CommentNode & { createdAt: string }> & { pageInfo: { hasPreviousPage: boolean } }>(
    'IssueComments',
    { id: ['ID!', id] },
    (abilities) => {
      const author = 'author { login avatarUrl ... on User { name } }'
      const fields = `id ${databaseIdField('IssueComment', abilities)} body createdAt url ${author}`
      return `node(id: $id) {
        ... on Issue { comments(last: ${last}) { pageInfo { hasPreviousPage } nodes { ${fields} } } }
      }`
    },
    'node',
    'comments',
  )
