/** Writes to issues in the same way as to pull requests: a fresh read, one mutation, and a check of its answer. */
import type { IssueWriteInput, IssueWriteRecord, IssueWriteResult } from '#common/providers/issue-writes.ts'
import { GitHubGraphQLError, isErrorBeneath } from '../model/graphql-errors.ts'
import { knownFields } from '../model/selections.ts'
import { issueWriteFailureOf, refuse } from './write-failures.ts'
import {
  acceptsWrites,
  isRequestedRepository,
  selectWriteRepository,
  type WriteContext,
  type WriteRepositoryNode,
} from './write-target.ts'

/**
 * Shared by the reads and by the mutations in send, so every answer that toIssueWriteRecord
 * converts has the same fields. A field added to WrittenIssueNode has to be added here too.
 */
const issueWriteFields =
  'id number url title body state stateReason closedAt updatedAt repository { id name owner { login } }'

interface WrittenIssueNode {
  id: string
  number: number
  url: string
  title: string
  body: string
  state: 'OPEN' | 'CLOSED'
  stateReason: string | null
  closedAt: string | null
  updatedAt: string
  repository: { id: string; name: string; owner: { login: string } }
}

type TargetIssueNode = WrittenIssueNode & { __typename: string; viewerCanUpdate: boolean } & {
  /**
   * Whether the user may do this; absent where an older Enterprise Server doesn't tell. It refuses a forbidden write
   * itself.
   */
  [Right in `viewerCan${'Close' | 'Reopen' | 'Delete'}`]?: boolean
}

/**
 * A mutation that is ready to send. mutateIssue recognises it by its `field` property, which
 * neither a result nor an issue node has.
 */
interface IssueMutation {
  field: string
  input: object
  /** Whether the answered issue looks as it should after the mutation. */
  isDone: (issue: WrittenIssueNode) => boolean
}

/** Changes an issue. The input must have passed `isValidIssueWriteInput`. Never throws. */
export async function mutateIssue(input: IssueWriteInput, context: WriteContext): Promise<IssueWriteResult> {
  // The work is split into two try blocks because a failure means something different in each. In
  // the first no mutation has been sent yet, while in the second the change may already have
  // happened.
  let plan
  try {
    if (input.action === 'read') return await readIssue(input, context)
    plan = input.action === 'create' ? await planCreation(input, context) : await planChange(input, context)
    // Only a finished result has `ok`. It is either a refusal or an issue that needs no change,
    // and nothing is sent for it.
    if ('ok' in plan) return plan
    // Planning waits for the host, and the session can change meanwhile. The check therefore comes
    // after the reads, right before the mutation.
    if (!(await context.isSessionCurrent())) return refuse('no-connection')
  } catch (error) {
    // An unknown failure here is marked as not dispatched, so the caller can tell it from an
    // unknown outcome after sending.
    const refusal = issueWriteFailureOf(error)
    return refusal.reason === 'unknown' ? { ...refusal, mutationDispatched: false } : refusal
  }
  try {
    // What remains without a `field` is the issue node that planChange returns for a deletion.
    return 'field' in plan ? await send(plan, context) : await sendDeletion(plan, context)
  } catch (error) {
    // The error is then about reading the result, and says nothing against the write.
    const hasRun = error instanceof GitHubGraphQLError && error.errors.some((entry) => isErrorBeneath(entry, 'change'))
    return hasRun ? refuse('unknown') : issueWriteFailureOf(error)
  }
}

async function readIssue(
  input: Extract<IssueWriteInput, { action: 'read' }>,
  { graphql }: WriteContext,
): Promise<IssueWriteResult> {
  const { owner, repo, number } = input
  const { repository } = await graphql<{
    repository: (WriteRepositoryNode & { issue: WrittenIssueNode | null }) | null
  }>(
    `query IssueForWrite($owner: String!, $repo: String!, $number: Int!) {
      ${selectWriteRepository(`issue(number: $number) { ${issueWriteFields} }`)}
    }`,
    { owner, repo, number },
  )
  // False for the wrong repository and null for a missing issue. Both end as 'not-found'.
  const issue = isRequestedRepository(repository, input) && repository.issue
  return issue ? { ok: true, issue: toIssueWriteRecord(issue) } : refuse('not-found')
}

async function planCreation(
  input: Extract<IssueWriteInput, { action: 'create' }>,
  { graphql }: WriteContext,
): Promise<IssueWriteResult | IssueMutation> {
  const { owner, repo, title, body } = input
  const { repository } = await graphql<{ repository: (WriteRepositoryNode & { hasIssuesEnabled: boolean }) | null }>(
    `query IssueCreateTarget($owner: String!, $repo: String!) { ${selectWriteRepository('hasIssuesEnabled')} }`,
    { owner, repo },
  )
  if (!isRequestedRepository(repository, input)) return refuse('not-found')
  if (!acceptsWrites(repository) || !repository.hasIssuesEnabled) return refuse('forbidden')
  // A new issue has no known id to compare, so the check is that it landed in the repository that
  // was read.
  const isDone = (issue: WrittenIssueNode) => issue.repository.id === repository.id
  return { field: 'createIssue', input: { repositoryId: repository.id, title, body }, isDone }
}

/** Decides what to do. Answers the result where nothing must be sent, or else the mutation, or the issue to delete. */
async function planChange(
  input: Exclude<IssueWriteInput, { action: 'create' | 'read' }>,
  { graphql }: WriteContext,
): Promise<IssueWriteResult | IssueMutation | WrittenIssueNode> {
  const { owner, repo, expectedNodeId } = input
  const { repository, node } = await graphql<{ repository: WriteRepositoryNode | null; node: TargetIssueNode | null }>(
    (abilities) => `query IssueWriteTarget($owner: String!, $repo: String!, $expectedNodeId: ID!) {
      ${selectWriteRepository()}
      node(id: $expectedNodeId) {
        __typename
        ... on Issue {
          ${issueWriteFields} viewerCanUpdate
          ${knownFields(abilities, 'Issue', 'viewerCanClose', 'viewerCanReopen', 'viewerCanDelete')}
        }
      }
    }`,
    { owner, repo, expectedNodeId },
  )
  if (!isRequestedRepository(repository, input) || node?.__typename !== 'Issue') return refuse('not-found')
  // The node is looked up by its id alone, so it could be another issue than the one named. Number
  // and repository must match as well, otherwise the write would hit an issue the person didn't
  // mean.
  if (node.number !== input.number || node.repository.id !== repository.id) return refuse('not-found')

  // Only an explicit false refuses. An undefined right, from a server that doesn't report it, lets
  // the plan through so that the server decides. The repository must accept writes in either case.
  const allowed = <Plan>(may: boolean | undefined, plan: Plan) =>
    may !== false && acceptsWrites(repository) ? plan : refuse('forbidden')
  const mutation = (field: string, fields: object, state?: string): IssueMutation => ({
    field,
    input: fields,
    // Without a state, as for an edit, only the identity is compared. Closing and reopening also
    // require the answered issue to have the new state.
    isDone: (issue) => issue.id === node.id && (!state || issue.state === state),
  })
  const unchanged: IssueWriteResult = { ok: true, issue: toIssueWriteRecord(node) }
  switch (input.action) {
    case 'resolve':
      // Resolving sends nothing. It answers the issue as it was read, and for a planned deletion
      // it first checks the right to delete.
      return input.intent === 'delete' ? allowed(node.viewerCanDelete, unchanged) : unchanged
    case 'delete':
      // Returns the node itself as the plan. Its fields are needed later, because sendDeletion
      // builds the record from them.
      return allowed(node.viewerCanDelete, node)
    case 'edit':
      return allowed(
        node.viewerCanUpdate,
        mutation('updateIssue', { id: node.id, title: input.title, body: input.body }),
      )
    case 'set-state': {
      const issueId = node.id
      if (input.state === 'open') {
        if (node.state === 'OPEN') return unchanged
        return allowed(node.viewerCanReopen, mutation('reopenIssue', { issueId }, 'OPEN'))
      }
      const stateReason = input.reason.toUpperCase()
      // Asking for the present state and reason succeeds without a mutation, and without a check
      // of rights. For an issue closed as 'COMPLETED', the reason 'completed' changes nothing,
      // while 'not_planned' goes on to closeIssue.
      if (node.state === 'CLOSED' && node.stateReason === stateReason) return unchanged
      // A closed issue can be closed again for another reason, by whoever may change it.
      const may = node.state === 'OPEN' ? node.viewerCanClose : node.viewerCanUpdate
      return allowed(may, mutation('closeIssue', { issueId, stateReason }, 'CLOSED'))
    }
  }
}

async function send({ field, input, isDone }: IssueMutation, { graphql }: WriteContext): Promise<IssueWriteResult> {
  // Derives the GraphQL input type from the mutation name: 'closeIssue' becomes 'CloseIssueInput'.
  // A mutation whose input type is named otherwise can't go through here.
  const inputType = `${field.charAt(0).toUpperCase()}${field.slice(1)}Input`
  const { change } = await graphql<{ change: { issue: WrittenIssueNode | null } | null }>(
    `mutation WriteIssue($input: ${inputType}!) { change: ${field}(input: $input) { issue { ${issueWriteFields} } } }`,
    { input },
  )
  // A missing issue or one that fails isDone is 'unknown' and not a plain failure, because the
  // mutation was sent and may have taken effect.
  return change?.issue && isDone(change.issue)
    ? { ok: true, issue: toIssueWriteRecord(change.issue) }
    : refuse('unknown')
}

/**
 * A deleted issue can't be selected from the answer, so the record comes from the node read
 * before. The answer only confirms the deletion by naming a repository.
 */
async function sendDeletion(issue: WrittenIssueNode, { graphql }: WriteContext): Promise<IssueWriteResult> {
  const { change } = await graphql<{ change: { repository: { id: string } | null } | null }>(
    'mutation DeleteIssue($input: DeleteIssueInput!) { change: deleteIssue(input: $input) { repository { id } } }',
    { input: { issueId: issue.id } },
  )
  if (!change?.repository) return refuse('unknown')
  // The issue can be transferred between the read and the deletion. It is gone all the same, so
  // this stays a success with a flag.
  const hasMoved = change.repository.id !== issue.repository.id
  return { ok: true, issue: toIssueWriteRecord(issue), ...(hasMoved && { deletedFromDifferentRepository: true }) }
}

function toIssueWriteRecord(node: WrittenIssueNode): IssueWriteRecord {
  const { number, url, title, body, updatedAt, repository } = node
  // Only a closed issue gets these two. An open one drops them, even if the host still gives a
  // reason, such as 'REOPENED'.
  const closing = { stateReason: node.stateReason?.toLowerCase(), closedAt: node.closedAt ?? undefined }
  return {
    owner: repository.owner.login,
    repo: repository.name,
    number,
    nodeId: node.id,
    url,
    title,
    body,
    updatedAt,
    ...(node.state === 'OPEN' ? { state: 'open' } : { state: 'closed', ...closing }),
  }
}
