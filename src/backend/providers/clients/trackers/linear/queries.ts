/** All GraphQL documents that are sent to Linear, each with the type of its answer. */

export interface LinearUser {
  id: string
  name: string
  displayName: string
  email?: string | null
  avatarUrl?: string | null
  url?: string | null
}

/**
 * The state as Linear names it, with the four fields that the nested selection in etagFields asks
 * for.
 */
export interface LinearState {
  id: string
  name: string
  color: string
  type: string
}

export interface LinearTeam {
  id: string
  key: string
  name: string
}

/**
 * An outside item that an issue is kept in step with. Owner, repo and number are optional because
 * the query asks for them only on ExternalEntityInfoGithubMetadata: metadata of another kind comes
 * back as an object without them.
 */
export interface LinearSync {
  id?: string | null
  service: string
  metadata?: { owner?: string | null; repo?: string | null; number?: number | null } | null
}

/**
 * The small part of an issue that the etagFields query reads. The full issue extends it, so both
 * answers can be compared field by field.
 */
export interface LinearEtagNode {
  number: number
  updatedAt: string
  archivedAt: string | null
  state: LinearState | null
  syncedWith?: LinearSync[] | null
}

/**
 * Must be kept in step with issueFields by hand: the compiler can't see into the query text, so a
 * field added here alone would be missing at run time.
 */
export interface LinearIssueNode extends LinearEtagNode {
  id: string
  identifier: string
  title: string
  url: string
  description: string | null
  createdAt: string
  creator: LinearUser | null
  assignee: LinearUser | null
  team: LinearTeam | null
  project: { id: string; name: string } | null
  projectMilestone: { id: string; name: string; targetDate?: string | null } | null
}

export interface LinearProjectNode {
  id: string
  name: string
  url: string
  status: { type: string }
}

/**
 * One page of a list. While hasNextPage is true, endCursor goes into the next request as $after.
 * The etagFields query selects no pageInfo, so its answer holds the nodes alone.
 */
export interface LinearConnection<Node> {
  nodes: Node[]
  pageInfo: { hasNextPage: boolean; endCursor: string | null }
}

const user = 'id name displayName email avatarUrl url'
const pageInfo = 'pageInfo { hasNextPage endCursor }'
const etagFields = `number updatedAt archivedAt state { id name color type }
  syncedWith { id service metadata { ... on ExternalEntityInfoGithubMetadata { owner repo number } } }`
const issueFields = `id identifier title url description createdAt ${etagFields}
  creator { ${user} } assignee { ${user} } team { id key name } project { id name } projectMilestone { id name targetDate }`

/**
 * The texts are put together once, when the module loads, and only from the constants above.
 * Values of a request travel as GraphQL variables such as $id, so they need no escaping here.
 */
export const linearQueries = {
  viewer: `query getViewer { viewer { ${user} } }`,
  organization: 'query getOrganization { organization { id name urlKey } }',
  teams: `query getTeams($first: Int, $after: String) {
    teams(first: $first, after: $after) { nodes { id key name } ${pageInfo} }
  }`,
  projects: `query getProjects($first: Int, $after: String) {
    projects(first: $first, after: $after) { nodes { id name url status { type } } ${pageInfo} }
  }`,
  issue: `query getIssue($id: String!) { issue(id: $id) { ${issueFields} } }`,
  issues: `query getIssues($filter: IssueFilter, $sort: [IssueSortInput!], $first: Int, $after: String) {
    issues(filter: $filter, sort: $sort, first: $first, after: $after) { nodes { ${issueFields} } ${pageInfo} }
  }`,
  etagFields: `query getIssuesEtagFields($filter: IssueFilter, $first: Int) {
    issues(filter: $filter, first: $first, includeArchived: true) { nodes { ${etagFields} } }
  }`,
}
