/** The fields that are read of GitHub's issues and pull requests. `nodes.ts` has their types. */

export const pageInfoFields = 'pageInfo { hasNextPage endCursor }'

const actorFields = 'login avatarUrl url'
/** With the ids by which a person is known as the current user and named in a mutation. */
export const accountFields = `${actorFields} ... on User { id databaseId name }`
export const labelFields = 'id name color description'
export const milestoneFields = 'id number title state dueOn url'
export const mergeQueueEntryFields = 'state enqueuedAt position'

const issueRepositoryFields = 'id databaseId name owner { login } url viewerPermission'
export const repositoryFields = `${issueRepositoryFields} sshUrl isFork`

const thumbsUp = 'reactions(content: THUMBS_UP) { totalCount }'

/** Leaves out the selections that are switched off. */
export const select = (...selections: (string | false | undefined)[]): string => selections.filter(Boolean).join(' ')

/** Asking for a person's e-mail address without one of these scopes fails the whole request. */
export const mayReadEmail = (scopes: readonly string[] | undefined): boolean =>
  scopes?.some((scope) => scope === 'user' || scope === 'user:email' || scope === 'read:user') ?? false

export function issueFields({ includeBody, account = actorFields }: { includeBody?: boolean; account?: string }) {
  return select(
    'id databaseId number title url state closed createdAt updatedAt closedAt',
    `author { ${account} } assignees(first: 100) { nodes { ${account} } }`,
    `repository { ${issueRepositoryFields} } labels(first: 100) { nodes { ${labelFields} } }`,
    `comments { totalCount } ${thumbsUp} milestone { ${milestoneFields} }`,
    includeBody && 'body',
  )
}

export const issueEtagFields = (includes: readonly string[]): string =>
  select('state updatedAt', includes.includes('reactions') && thumbsUp)

/** What only some installations and tokens can answer. */
export interface PullRequestFeatures {
  supportsDrafts: boolean
  supportsStack: boolean
}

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

/** Every full read holds these too, which is why both reads of an unchanged pull request agree. */
export function pullRequestEtagSelection(selection: PullRequestSelection, { supportsDrafts }: PullRequestFeatures) {
  const { groups, mergeQueue } = selection
  return select(
    'number state updatedAt headRefOid',
    supportsDrafts && 'isDraft',
    groups.includes('mergeable') && 'mergeable',
    groups.includes('reviewDecision') && 'reviewDecision',
    groups.includes('checks') && 'commits(last: 1) { totalCount nodes { commit { id statusCheckRollup { state } } } }',
    mergeQueue && mergeQueueFields,
  )
}

const peopleFields = `assignees(first: 20) { nodes { ${accountFields} } } viewerCanUpdate
  latestReviews(first: 30) { nodes { id submittedAt state author { ${accountFields} } commit { oid } } }
  reviewRequests(first: 30) { nodes { asCodeOwner requestedReviewer { ... on Actor { ${accountFields} } } } }`

const sizeFields = `additions deletions changedFiles comments { totalCount } ${thumbsUp}
  labels(first: 30) { nodes { ${labelFields} } }`

export function pullRequestFields(selection: PullRequestSelection, features: PullRequestFeatures): string {
  const { groups } = selection
  return select(
    pullRequestEtagSelection(selection, features),
    'id databaseId title permalink createdAt closedAt mergedAt viewerDidAuthor',
    'headRefName baseRefName baseRefOid isCrossRepository',
    `author { ${accountFields} } milestone { ${milestoneFields} }`,
    `repository { ${repositoryFields} } headRepository { ${repositoryFields} }`,
    groups.includes('body') && 'body',
    groups.includes('people') && peopleFields,
    groups.includes('size') && sizeFields,
    features.supportsStack && 'stack { id number size baseRefName } stackEntry { position }',
  )
}
