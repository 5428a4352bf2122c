/**
 * Changes pull requests. Every write first reads its target, refuses one that isn't as the person saw it, sends one
 * mutation and checks the answer. None of them throws.
 */
import type {
  PullRequestCreateCapabilityResult,
  PullRequestWriteIdentity,
  PullRequestWriteInput,
  PullRequestWriteRecord,
  PullRequestWriteResult,
  PullRequestWriteStatus,
  PullRequestWriteTargetResult,
  WriteRepository,
} from '#common/providers/pull-request-writes.ts'
import {
  isValidPullRequestWriteInput,
  isValidWriteIdentity,
  isValidWriteRepository,
} from '#common/providers/write-checks.ts'
import { GitHubGraphQLError, isErrorBeneath } from '../model/graphql-errors.ts'
import { lacksMergeRequirements, readPullRequestMergeCapability } from './merge-capability.ts'
import type { EnqueueAnswer } from './merge-queue.ts'
import { pullRequestWriteFailureOf, refuse } from './write-failures.ts'
import {
  acceptsWrites,
  isRequestedRepository,
  pullRequestWriteFields,
  readPullRequestWriteTarget,
  selectWriteRepository,
  type PullRequestWriteTarget,
  type WriteContext,
  type WriteGraphql,
  type WriteRepositoryNode,
  type WrittenPullRequestNode,
} from './write-target.ts'

/**
 * Queueing is passed in as a function, so this code needs only the answer and not how the request
 * is sent.
 */
export interface PullRequestWriteContext extends WriteContext {
  enqueue(pullRequestId: string, expectedHeadOid: string): Promise<EnqueueAnswer>
}

type InputOf<Action> = Extract<PullRequestWriteInput, { action: Action }>

export async function writePullRequest(
  input: PullRequestWriteInput,
  context: PullRequestWriteContext,
): Promise<PullRequestWriteResult> {
  if (!isValidPullRequestWriteInput(input)) return refuse('invalid-input')
  try {
    // The `await` matters here and below: without it a rejection would bypass the catch and reach
    // the caller.
    if (input.action === 'create') return await create(input, context)
    const target = await readPullRequestWriteTarget(input, context)
    if (!target) return refuse('not-found')
    if (!acceptsWrites(target.repository)) return refuse('blocked')
    if (input.action === 'merge' || input.action === 'enqueue') return await mergeOrEnqueue(input, target, context)

    const { repository, node } = target
    // Binds what the edit and state mutations share. The node is passed as well, so that the
    // answer must be about the same pull request.
    const send = (status: MutationStatus, change = {}) =>
      sendPullRequestWrite(context, status, repository.id, { pullRequestId: node.id, ...change }, node)
    if (input.action === 'edit') {
      return node.viewerCanUpdate
        ? await send('updated', { title: input.title, body: input.body })
        : refuse('forbidden')
    }
    const closes = input.state === 'closed'
    // Closing needs 'OPEN' and reopening needs 'CLOSED'. A merged pull request is neither, so both
    // are refused as blocked.
    if (node.state !== (closes ? 'OPEN' : 'CLOSED')) return refuse('blocked')
    if (!(closes ? node.viewerCanClose : node.viewerCanReopen)) return refuse('forbidden')
    return await send(closes ? 'closed' : 'reopened')
  } catch (error) {
    return pullRequestWriteFailureOf(error)
  }
}

/**
 * Creation has no pull request to read, so it reads the repository and both branches instead. The
 * branches are looked up by full name, 'main' as 'refs/heads/main', while the mutation gets the
 * short names. Both are sought in the same repository, so a head in a fork isn't found.
 */
async function create(input: InputOf<'create'>, context: WriteContext): Promise<PullRequestWriteResult> {
  const { owner, repo, title, body, headRef, baseRef, expectedRepositoryId } = input
  const { repository } = await context.graphql<{
    repository: (WriteRepositoryNode & Record<'base' | 'head', { id: string } | null>) | null
  }>(
    `query PullRequestCreateTarget($owner: String!, $repo: String!, $base: String!, $head: String!) {
      ${selectWriteRepository('base: ref(qualifiedName: $base) { id } head: ref(qualifiedName: $head) { id }')}
    }`,
    { owner, repo, base: `refs/heads/${baseRef}`, head: `refs/heads/${headRef}` },
  )
  if (!isRequestedRepository(repository, input)) return refuse('not-found')
  // The same owner and name can later belong to another repository. A caller that gives the id is
  // protected from writing to that one.
  if (expectedRepositoryId !== undefined && expectedRepositoryId !== repository.id) return refuse('not-found')
  if (!acceptsWrites(repository)) return refuse('blocked')
  // A null reference means that the branch doesn't exist, which makes the input wrong and not the
  // repository.
  if (!repository.base || !repository.head) return refuse('invalid-input')
  const fields = { repositoryId: repository.id, baseRefName: baseRef, headRefName: headRef, title, body }
  return sendPullRequestWrite(context, 'created', repository.id, fields)
}

/**
 * Translates the reasons of the merge queue into those of pull request writes. It needs an entry
 * for each reason in MergeQueueRefusal.
 */
const enqueueFailures = {
  permission: 'forbidden',
  'already-queued': 'blocked',
  'not-allowed': 'blocked',
  'head-changed': 'head-changed',
  unsupported: 'unsupported',
  unknown: 'outcome-unknown',
} as const

async function mergeOrEnqueue(
  input: InputOf<'merge' | 'enqueue'>,
  target: PullRequestWriteTarget,
  context: PullRequestWriteContext,
): Promise<PullRequestWriteResult> {
  const { repository, node } = target
  // Head and base must still be what the person saw. The commit ids are compared without regard to
  // case, and the host's own spelling is sent later.
  if (node.headRefOid.toLowerCase() !== input.expectedHeadSha.toLowerCase()) return refuse('head-changed')
  if (node.baseRefName !== input.expectedBaseRef) return refuse('base-changed')
  const capability = await readPullRequestMergeCapability(target, context)
  if (capability.kind === 'unavailable') return refuse(capability.reason)

  if (input.action === 'merge') {
    // Where a queue is in charge, a direct merge is refused and not silently turned into queueing.
    // The method must also be among those left by the branch rules.
    if (capability.kind !== 'direct' || !capability.methods.includes(input.mergeMethod)) return refuse('blocked')
    // With the expected head, the host itself refuses a commit that arrives after the read above.
    const fields = {
      pullRequestId: node.id,
      expectedHeadOid: node.headRefOid,
      mergeMethod: input.mergeMethod.toUpperCase(),
    }
    return sendPullRequestWrite(context, 'merged', repository.id, fields, node)
  }

  if (capability.kind !== 'queue') return refuse('blocked')
  // The other mutations get this check in sendPullRequestWrite. Queueing doesn't pass through
  // there, so it checks the session itself.
  if (!(await context.isSessionCurrent())) return refuse('no-connection')
  try {
    const answer = await context.enqueue(node.id, node.headRefOid)
    if (answer.status === 'failed') return refuse(enqueueFailures[answer.reason])
    // Without an entry nothing confirms that the pull request was queued.
    if (!answer.entry) return refuse('outcome-unknown')
    // The record is the one read before queueing, since the queue's answer holds an entry and no
    // pull request.
    return { ok: true, status: 'queued', pullRequest: toPullRequestWriteRecord(node) }
  } catch (error) {
    // Caught here and not in writePullRequest, so that the failure is interpreted as one of
    // queueing.
    return pullRequestWriteFailureOf(error, 'enqueue')
  }
}

type MutationStatus = Exclude<PullRequestWriteStatus, 'queued'>

/**
 * The state is what the answer must show afterwards. An update has none, because editing the title
 * or body leaves the state as it was.
 */
const mutations: Record<MutationStatus, { field: string; inputType: string; state?: string }> = {
  created: { field: 'createPullRequest', inputType: 'CreatePullRequestInput', state: 'OPEN' },
  updated: { field: 'updatePullRequest', inputType: 'UpdatePullRequestInput' },
  closed: { field: 'closePullRequest', inputType: 'ClosePullRequestInput', state: 'CLOSED' },
  reopened: { field: 'reopenPullRequest', inputType: 'ReopenPullRequestInput', state: 'OPEN' },
  merged: { field: 'mergePullRequest', inputType: 'MergePullRequestInput', state: 'MERGED' },
}

type MutationAnswer = { change?: { pullRequest?: WrittenPullRequestNode | null } | null } | null | undefined

/**
 * Sends one mutation and accepts it only if the answer proves the change. The `change` alias gives
 * all mutations the same answer shape, and errors beneath that name are about reading the result.
 */
async function sendPullRequestWrite(
  context: WriteContext,
  status: MutationStatus,
  repositoryId: string,
  input: object,
  expectedNode?: { id: string; number: number },
): Promise<PullRequestWriteResult> {
  if (!(await context.isSessionCurrent())) return refuse('no-connection')
  const { field, inputType, state } = mutations[status]
  let answer: MutationAnswer
  try {
    answer = await context.graphql<MutationAnswer>(
      `mutation WritePullRequest($input: ${inputType}!) {
        change: ${field}(input: $input) { pullRequest { ${pullRequestWriteFields} } }
      }`,
      { input },
    )
  } catch (error) {
    const failure = error instanceof GitHubGraphQLError ? error : undefined
    // A GraphQL error can come with data. If that holds the pull request, it goes through the same
    // check as a normal answer, so a change that did happen isn't reported as failed.
    answer = failure?.data as MutationAnswer
    if (!answer?.change?.pullRequest) {
      // The mutation may have run although its result couldn't be read. Calling it a failure could
      // lead to a second attempt.
      if (failure?.errors.some((entry) => isErrorBeneath(entry, 'change'))) return refuse('outcome-unknown')
      return pullRequestWriteFailureOf(error, status === 'merged' ? 'merge' : 'write')
    }
  }

  const written = answer?.change?.pullRequest
  // The shape is checked first, because the later comparisons read nested fields. A creation has
  // no expected node and is checked by repository and state alone. Any mismatch is an unknown
  // outcome, as something was sent.
  const isExpected =
    written &&
    isWellFormed(written) &&
    written.repository.id === repositoryId &&
    (!expectedNode || (written.id === expectedNode.id && written.number === expectedNode.number)) &&
    (!state || written.state === state)
  return isExpected ? { ok: true, status, pullRequest: toPullRequestWriteRecord(written) } : refuse('outcome-unknown')
}

/**
 * Checks the fields that a record can't do without, since partial data may lack them. An empty
 * body passes, because only the type counts. The times aren't checked: toPullRequestWriteRecord
 * leaves out the missing ones.
 */
function isWellFormed(node: Partial<WrittenPullRequestNode>): boolean {
  const { repository, id, url, title, body, headRefOid, baseRefName } = node
  const texts = [repository?.owner?.login, repository?.name, id, url, title, body, headRefOid, baseRefName]
  return (
    texts.every((text) => typeof text === 'string') &&
    Number.isInteger(node.number) &&
    ['OPEN', 'CLOSED', 'MERGED'].includes(node.state ?? '')
  )
}

function toPullRequestWriteRecord(node: WrittenPullRequestNode): PullRequestWriteRecord {
  const { number, url, title, body, state, updatedAt } = node
  // A merged pull request uses its merge time and falls back to the closing time. An open one
  // gives null, which leaves closedAt out of the record.
  const closedAt = state === 'MERGED' ? (node.mergedAt ?? node.closedAt) : state === 'CLOSED' ? node.closedAt : null
  return {
    owner: node.repository.owner.login,
    repo: node.repository.name,
    number,
    nodeId: node.id,
    url,
    title,
    body,
    state: state === 'OPEN' ? 'open' : state === 'CLOSED' ? 'closed' : 'merged',
    ...(closedAt && { closedAt }),
    ...(updatedAt && { updatedAt }),
    headSha: node.headRefOid,
    baseRef: node.baseRefName,
  }
}

/** The pull request as it stands, and what the viewer may do with it. */
export async function resolvePullRequestWriteTarget(
  identity: PullRequestWriteIdentity,
  host: WriteGraphql,
): Promise<PullRequestWriteTargetResult> {
  if (!isValidWriteIdentity(identity)) return refuse('invalid-input')
  try {
    const target = await readPullRequestWriteTarget(identity, host)
    if (!target) return refuse('not-found')
    const { node } = target
    const isWritable = acceptsWrites(target.repository)
    // The two reads don't depend on each other and run together. A failure to read the branch
    // rules only makes merging unavailable, but a failure of the second read fails the whole
    // result.
    const [merge, lacksRequirements] = await Promise.all([
      readPullRequestMergeCapability(target, host),
      lacksMergeRequirements(node.id, host),
    ])
    // These follow the same conditions as writePullRequest, so an offered action isn't refused
    // there while nothing changes. Keep the two in step.
    const capabilities = {
      edit: isWritable && node.viewerCanUpdate,
      close: isWritable && node.state === 'OPEN' && node.viewerCanClose,
      reopen: isWritable && node.state === 'CLOSED' && node.viewerCanReopen,
      merge,
    }
    return { ok: true, pullRequest: toPullRequestWriteRecord(node), capabilities, lacksRequirements }
  } catch (error) {
    return pullRequestWriteFailureOf(error)
  }
}

export async function getPullRequestCreateCapability(
  { owner, repo }: WriteRepository,
  { graphql }: WriteGraphql,
): Promise<PullRequestCreateCapabilityResult> {
  if (!isValidWriteRepository({ owner, repo })) return refuse('invalid-input')
  try {
    const { repository } = await graphql<{ repository: WriteRepositoryNode | null }>(
      `query PullRequestCreateCapability($owner: String!, $repo: String!) { ${selectWriteRepository()} }`,
      { owner, repo },
    )
    if (!isRequestedRepository(repository, { owner, repo })) return refuse('not-found')
    const canCreate = acceptsWrites(repository)
    // Without a reported permission, a writable repository doesn't prove that this user may
    // create. canCreate is then left out, which means unknown. A repository that doesn't accept
    // writes still gives false.
    const isUnreported = canCreate && repository.viewerPermission === null
    return { ok: true, repositoryId: repository.id, ...(!isUnreported && { canCreate }) }
  } catch (error) {
    return pullRequestWriteFailureOf(error)
  }
}
