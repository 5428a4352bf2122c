/** The fields that are read of GitHub's issues and pull requests. Their types are in `nodes.ts`. */

export const pageInfoFields = 'pageInfo { hasNextPage endCursor }'

const actorFields = 'login avatarUrl url'
/** The fields of an account, with the ids by which the current user is recognised and which mutations need. */
export const accountFields = `${actorFields} ... on User { id databaseId name }`
export const labelFields = 'id name color description'
export const milestoneFields = 'id number title state dueOn url'
export const mergeQueueEntryFields = 'state enqueuedAt position'

const issueRepositoryFields = 'id databaseId name owner { login } url viewerPermission'
export const repositoryFields = `${issueRepositoryFields} sshUrl isFork`

const thumbsUp = 'reactions(content: THUMBS_UP) { totalCount }'

/** Joins selections, without those that are switched off. */
export const select = (...selections: (string | false | undefined)[]): string => selections.filter(Boolean).join(' ')

/** What an installation supports, at its version and with one token. */
export interface GitHubAbilities {
  readonly isCloud: boolean
  /** Whether the schema has a field or type, such as `PullRequest.stack`, and the token may read it. */
  readonly has: (name: string) => boolean
}

/** The fields of a type that can be requested from an installation. */
export type Selection = (abilities: GitHubAbilities) => string

/** Selects the fields among `names` that the installation has. */
export const knownFields = ({ has }: GitHubAbilities, type: string, ...names: string[]): string =>
  names.filter((name) => has(`${type}.${name}`)).join(' ')

/**
 * The e-mail address. It is requested only with one of the needed scopes, because otherwise the whole request would
 * fail.
 */
export const emailField: Selection = ({ has }) => (has('User.email') ? 'email' : '')

/**
 * The id with which the REST API knows an item. The older field ends at 32 bits, and will be removed from the schema.
 */
export const databaseIdField = (type: 'Issue' | 'PullRequest' | 'IssueComment', { has }: GitHubAbilities): string =>
  has(`${type}.fullDatabaseId`) ? 'fullDatabaseId' : 'databaseId'

export function issueFields({ includeBody, account = actorFields }: { includeBody?: boolean; account?: string }) {
  return select(
    'id number title url state closed createdAt updatedAt closedAt',
    `author { ${account} } assignees(first: 100) { nodes { ${account} } }`,
    `repository { ${issueRepositoryFields} } labels(first: 100) { nodes { ${labelFields} } }`,
    `comments { totalCount } ${thumbsUp} milestone { ${milestoneFields} }`,
    includeBody && 'body',
  )
}

export const issueEtagFields = (includes: readonly string[]): string =>
  select('state updatedAt', includes.includes('reactions') && thumbsUp)

export const pullRequestFieldGroups = ['body', 'people', 'size', 'mergeable', 'reviewDecision', 'checks'] as const
export type PullRequestFieldGroup = (typeof pullRequestFieldGroups)[number]

export interface PullRequestSelection {
  groups: readonly PullRequestFieldGroup[]
  mergeQueue?: boolean
}

const mergeQueueFields = `isMergeQueueEnabled mergeQueueEntry { ${mergeQueueEntryFields} }
  mergeQueueEvents: timelineItems(last: 1, itemTypes: [REMOVED_FROM_MERGE_QUEUE_EVENT]) {
    nodes { ... on RemovedFromMergeQueueEvent { removedAt: createdAt reason } }
  }`

/**
 * The fields that tell whether a pull request has changed. Every full read requests them, too, so that both reads agree
 * about an unchanged one.
 */
export function pullRequestEtagSelection(
  { groups, mergeQueue }: PullRequestSelection,
  { isCloud, has }: GitHubAbilities,
) {
  return select(
    'number state updatedAt headRefOid',
    has('PullRequest.isDraft') && 'isDraft',
    groups.includes('mergeable') && 'mergeable',
    groups.includes('reviewDecision') && 'reviewDecision',
    groups.includes('checks') && 'commits(last: 1) { totalCount nodes { commit { id statusCheckRollup { state } } } }',
    mergeQueue && isCloud && mergeQueueFields,
  )
}

const peopleFields = `assignees(first: 20) { nodes { ${accountFields} } } viewerCanUpdate
  latestReviews(first: 30) { nodes { id submittedAt state author { ${accountFields} } commit { oid } } }
  reviewRequests(first: 30) { nodes { asCodeOwner requestedReviewer { ... on Actor { ${accountFields} } } } }`

const sizeFields = `additions deletions changedFiles comments { totalCount } ${thumbsUp}
  labels(first: 30) { nodes { ${labelFields} } }`

export const knowsStacks = ({ isCloud, has }: GitHubAbilities): boolean =>
  isCloud && ['PullRequest.stack', 'PullRequest.stackEntry', 'PullRequestStack', 'PullRequestStackEntry'].every(has)

export function pullRequestFields(selection: PullRequestSelection, abilities: GitHubAbilities): string {
  const { groups } = selection
  return select(
    pullRequestEtagSelection(selection, abilities),
    'id title permalink createdAt closedAt mergedAt viewerDidAuthor',
    'headRefName baseRefName baseRefOid isCrossRepository',
    `author { ${accountFields} } milestone { ${milestoneFields} }`,
    `repository { ${repositoryFields} } headRepository { ${repositoryFields} }`,
    groups.includes('body') && 'body',
    groups.includes('people') && peopleFields,
    groups.includes('size') && sizeFields,
    knowsStacks(abilities) && 'stack { id number size baseRefName } stackEntry { position }',
  )
}
