/**
 * All fields that are read of GitLab's GraphQL API, with their types. No schema checks them, so they stand in one
 * place.
 */

export const pageInfoFields = 'pageInfo { hasNextPage endCursor }'

export interface Connection<Node> {
  nodes: (Node | null)[] | null
  pageInfo?: { hasNextPage: boolean; endCursor?: string | null }
}

/**
 * The nodes of a list without nulls. It is called several times for each row of a long list, so a list without nulls
 * isn't copied.
 */
export function nodesOf<Node>(connection: Connection<Node> | null | undefined): readonly Node[] {
  const nodes = connection?.nodes
  if (!nodes) return []
  return nodes.includes(null) ? nodes.filter((node) => node !== null) : (nodes as Node[])
}

export const accountFields = 'id name username publicEmail avatarUrl webUrl'

export interface UserNode {
  id: string
  name: string
  username: string
  publicEmail: string | null
  avatarUrl: string | null
  webUrl: string
}

export const projectFields = 'id fullPath webUrl archived httpUrlToRepo sshUrlToRepo'

export interface ProjectNode {
  id: string
  fullPath: string
  webUrl: string
  archived?: boolean | null
  httpUrlToRepo: string | null
  sshUrlToRepo: string | null
}

export const repositoryFields = `${projectFields} lastActivityAt repository { rootRef } userPermissions { pushCode adminProject }`
/** The fields about forks, which older installations lack. */
export const forkFields = 'isForked forkedFrom { fullPath }'

export interface RepositoryNode extends ProjectNode {
  lastActivityAt: string | null
  repository: { rootRef: string | null } | null
  userPermissions: { pushCode: boolean; adminProject: boolean } | null
  isForked?: boolean
  forkedFrom?: { fullPath: string } | null
}

export const labelFields = 'id title color description'

export interface LabelNode {
  id: string
  title: string
  color: string
  description: string | null
}

export const milestoneFields = 'id iid title description state startDate dueDate webPath'

export interface MilestoneNode {
  id: string
  iid: string
  title: string
  description: string | null
  state: string
  startDate: string | null
  dueDate: string | null
  webPath: string
}

const itemFields = `id iid state title description webUrl createdAt updatedAt upvotes userNotesCount
  author { ${accountFields} } assignees { nodes { ${accountFields} } }
  labels { nodes { ${labelFields} } } milestone { ${milestoneFields} }`

interface ItemNode {
  id: string
  iid: string
  state: string
  title: string
  description: string | null
  webUrl: string
  createdAt: string
  updatedAt: string
  upvotes: number
  userNotesCount: number | null
  author: UserNode | null
  assignees: Connection<UserNode> | null
  labels: Connection<LabelNode> | null
  milestone: MilestoneNode | null
}

export const issueFields = `${itemFields} closedAt type`

export interface IssueNode extends ItemNode {
  closedAt: string | null
  type: string | null
}

export const issueEtagFields = (includes: readonly string[]): string =>
  `iid state closedAt updatedAt ${includes.includes('reactions') ? 'upvotes' : ''}`

export type IssueEtagNode = Pick<IssueNode, 'iid' | 'state' | 'closedAt' | 'updatedAt'> & { upvotes?: number }

const reviewFields = 'mergeRequestInteraction { reviewState }'
const mergeStatusFields = 'mergeStatusEnum detailedMergeStatus'
const pipelineJobs = (fields: string) => `headPipeline { stages { nodes { jobs { nodes { ${fields} } } } } }`

export function mergeRequestEtagFields(includes: readonly string[]): string {
  const optional = {
    mergeable: mergeStatusFields,
    reviewDecision: `reviewers { nodes { ${reviewFields} } } approvedBy { nodes { id } }`,
    checks: pipelineJobs('status allowFailure'),
  }
  const included = Object.entries(optional).flatMap(([word, fields]) => (includes.includes(word) ? fields : []))
  return `iid state draft updatedAt diffRefs { headSha } ${included.join(' ')}`
}

export interface JobNode {
  name?: string | null
  status: string | null
  allowFailure?: boolean
}

export interface ReviewNode {
  mergeRequestInteraction: { reviewState: string | null } | null
}

export interface MergeRequestEtagNode {
  iid: string
  state: string
  draft: boolean
  updatedAt: string
  diffRefs: { headSha: string | null; baseSha?: string | null } | null
  mergeStatusEnum?: string | null
  detailedMergeStatus?: string | null
  reviewers?: Connection<ReviewNode> | null
  /** Everybody who has approved, also people who weren't asked for a review. */
  approvedBy?: Connection<{ id: string }> | null
  headPipeline?: { status?: string; stages?: Connection<{ jobs: Connection<JobNode> | null }> | null } | null
}

const mergeRequestBaseFields = `${itemFields} draft mergedAt sourceBranch targetBranch diffRefs { baseSha headSha }
  ${mergeStatusFields} reviewers { nodes { ${accountFields} ${reviewFields} } }
  approvedBy { nodes { ${accountFields} } } sourceProject { ${projectFields} }`

/**
 * The fields of a merge request in a list. The jobs and sizes of a whole page would exceed GitLab's limit on the cost
 * of a query.
 */
export const listedMergeRequestFields = `${mergeRequestBaseFields} headPipeline { status }`

export const mergeRequestFields = `${mergeRequestBaseFields} ${pipelineJobs('name status allowFailure')}
  notes(last: 100) { nodes { id system body createdAt author { id } } } commitCount diffStatsSummary { additions deletions fileCount }`

/** A note in the conversation. GitLab also reports each review by a note of its own. */
export interface NoteNode {
  id: string
  system: boolean
  body: string
  createdAt: string
  author: { id: string } | null
}

export interface MergeRequestNode extends ItemNode, MergeRequestEtagNode {
  mergedAt: string | null
  sourceBranch: string
  targetBranch: string
  reviewers: Connection<UserNode & ReviewNode> | null
  approvedBy: Connection<UserNode> | null
  /** The project of the source branch; null when the fork is gone. */
  sourceProject: ProjectNode | null
  notes?: Connection<NoteNode> | null
  commitCount?: number | null
  diffStatsSummary?: { additions: number; deletions: number; fileCount: number } | null
}

export const mergeRequestQuery = `query getMergeRequest($fullPath: ID!, $iid: String!) {
  project(fullPath: $fullPath) { ${projectFields} mergeRequest(iid: $iid) { ${mergeRequestFields} } }
}`

export interface MergeRequestAnswer {
  project: (ProjectNode & { mergeRequest: MergeRequestNode | null }) | null
}
