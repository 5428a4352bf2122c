import type { QueryClient } from '@tanstack/react-query'
import type { SyncStatus } from '#common/git/branch-sync.ts'
import type { PushLease } from '#common/git/network.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { gitErrorText } from '#ui/work/git/git-error-text.ts'
import { isSameLease, leaseTargetOf, type Lease, type UndoPush, type UndoPushRetry } from './leases.ts'

/** Each step looks at the branch and its remote anew before it changes them, and refuses when the world has moved. */
export interface StepParts {
  client: Pick<BackendClient, 'git' | 'sync'>
  queryClient: QueryClient
  t: Translator
  path: string
  branch: string
  /** The remote branch isn't where it was: what the view knows of it is read anew. */
  remoteMoved: () => void
}

/** Always asks: a read that is under way may have begun before the last change. */
function readers({ client: { git, sync }, queryClient, path, branch }: StepParts) {
  async function keep<Answer>(queryKey: readonly unknown[], read: Promise<Answer>): Promise<Answer> {
    const answer = await read
    queryClient.setQueryData(queryKey, answer)
    return answer
  }
  return {
    status: () => keep(queryKeys.gitStatus(path), git.status(path)),
    branches: () => keep(queryKeys.gitBranches(path), git.branchList(path)),
    syncStatus: () => keep(queryKeys.syncStatus(path, branch), sync.status(path, branch)),
    candidates: () => keep(queryKeys.syncBaseCandidates(path), sync.baseCandidates(path)),
  }
}

export const localBranchChanged = (t: Translator) => new Error(t('sync.update.localBranchChanged'))

const refusals: Readonly<Record<string, PlainMessageKey | undefined>> = {
  CHECKOUT_REFRESH_BLOCKED: 'sync.update.uncommittedChanges',
  BRANCH_HAS_NEW_COMMITS: 'sync.update.localBranchChanged',
}

/** The back end's own words for a refusal tell an agent which of its tools to use. */
export function updateFailureText(t: Translator, cause: unknown): string {
  const key = refusals[errorCodeOf(cause) ?? '']
  return key ? t(key) : gitErrorText(t, cause)
}
export const remoteChanged = (t: Translator) => new Error(t('sync.update.remoteChanged'))

export const isLeaseRefusal = (err: unknown): boolean => errorCodeOf(err) === 'PUSH_LEASE_REJECTED'

const isAt = ({ branch, detached, head }: StatusAnswer, name: string, sha?: string): boolean =>
  branch === name && !detached && head !== null && (sha === undefined || head === sha)

interface Preparation {
  localSha: string
  lease?: PushLease
}

/**
 * Before an update: brings in what the remotes have, and notes what is on the branch's own one, so that a later push replaces
 * nothing else.
 */
export async function prepareUpdate(
  parts: StepParts,
  base: string,
  { push, publishedTo }: { push: boolean; /** The branch's own place on a remote. */ publishedTo: string | null },
): Promise<Preparation> {
  const { client, path, branch, t } = parts
  const read = readers(parts)
  const [candidates] = await Promise.all([read.candidates(), read.status()])
  const isRemoteBase = candidates.some(({ ref, remote }) => remote && ref === base)
  const wantsLease = push && publishedTo !== null
  if (wantsLease) await client.git.fetch(path)
  else if (isRemoteBase) await client.git.fetch(path).catch(() => {})

  const status = await read.status()
  if (!isAt(status, branch)) throw localBranchChanged(t)
  const localSha = status.head!
  if (!wantsLease || status.upstream !== publishedTo || status.upstreamMissing) return { localSha }
  const lease = leaseTargetOf(await read.branches(), branch, status.upstream)
  if (!lease) throw remoteChanged(t)
  return { localSha, lease }
}

/** What is on the remote now, as far as it is known here. */
export async function readLeaseTarget(parts: StepParts): Promise<PushLease | undefined> {
  const read = readers(parts)
  const branches = await read.branches()
  const { upstream, upstreamMissing } = await read.status()
  return upstreamMissing ? undefined : leaseTargetOf(branches, parts.branch, upstream)
}

/** Replaces the remote branch only where all that it holds was in the branch before its update. */
const mayForce = ({ operation, upstreamInPreSyncHistory }: SyncStatus): boolean =>
  operation === 'rebase' && upstreamInPreSyncHistory === true

/** The lease was read before: what reaches the remote after that is refused, or found here to be somebody else's. */
export async function pushApplied(parts: StepParts, resultSha: string, lease: PushLease): Promise<void> {
  const { client, path, branch, t } = parts
  const read = readers(parts)
  const [status, syncStatus] = await Promise.all([read.status(), read.syncStatus()])
  const isResult = syncStatus.state === 'resolved' && syncStatus.resultSha === resultSha
  if (!isAt(status, branch, resultSha) || !isResult) throw localBranchChanged(t)
  if (status.upstream !== `${lease.remote}/${lease.remoteBranch}`) throw remoteChanged(t)
  await client.git.push(path, {
    lease: { ...lease, localSha: resultSha },
    ...(mayForce(syncStatus) && { force: true }),
  })
}

async function readLive(parts: StepParts) {
  const read = readers(parts)
  const [status, syncStatus, branches] = await Promise.all([read.status(), read.syncStatus(), read.branches()])
  return { status, syncStatus, target: leaseTargetOf(branches, parts.branch, status.upstream) }
}

const pushBack = ({ client, path }: StepParts, lease: Lease) => client.git.push(path, { force: true, lease })

interface UndoPushSteps {
  /** The branch is back here, and the remote comes next. */
  onUndone: () => void
  keepRetry: (retry: UndoPushRetry | undefined) => void
}

/** Takes an update back that was pushed: first here, and then on the remote, unless somebody pushed since. */
export async function undoPush(
  parts: StepParts,
  record: UndoPush,
  { onUndone, keepRetry }: UndoPushSteps,
): Promise<void> {
  const { client, path, branch, t, remoteMoved } = parts
  const { lease, resultSha, previousSha } = record
  await client.git.fetch(path)
  const { status, syncStatus, target } = await readLive(parts)
  const isResult = syncStatus.resultSha === resultSha && syncStatus.previousSha === previousSha
  if (!isAt(status, branch, resultSha) || !isResult) throw localBranchChanged(t)
  if (!isSameLease(target, { ...lease, expectedUpstreamSha: resultSha })) {
    remoteMoved()
    throw remoteChanged(t)
  }

  await client.sync.undoApply(path, branch, resultSha)
  onUndone()
  keepRetry({ ...record, status: 'pending' })
  try {
    const after = await readers(parts).status()
    if (after.head !== previousSha) throw localBranchChanged(t)
    await pushBack(parts, lease)
    keepRetry(undefined)
  } catch (err) {
    keepRetry({ ...record, status: isLeaseRefusal(err) ? 'rejected' : 'retry' })
    throw err
  }
}

/** The branch is back here already; only the remote still has the update. */
export async function retryUndoPush(
  parts: StepParts,
  { status: _status, ...record }: UndoPushRetry,
  keepRetry: UndoPushSteps['keepRetry'],
): Promise<void> {
  const { branch, t, remoteMoved } = parts
  const { lease, resultSha, previousSha } = record
  keepRetry({ ...record, status: 'pending' })
  let hasMoved = false
  try {
    const { status, syncStatus, target } = await readLive(parts)
    const isUndone =
      syncStatus.state === 'backup' && syncStatus.resultSha === resultSha && syncStatus.previousSha === previousSha
    if (!isAt(status, branch, lease.localSha) || !isUndone) throw localBranchChanged(t)
    if (!isSameLease(target, lease)) {
      hasMoved = true
      remoteMoved()
      throw remoteChanged(t)
    }
    await pushBack(parts, lease)
    keepRetry(undefined)
  } catch (err) {
    keepRetry({ ...record, status: hasMoved || isLeaseRefusal(err) ? 'rejected' : 'retry' })
    throw err
  }
}
