import { branchOfItemId, type BatchPlanItem, type BatchSkipReason } from '#common/git/batch-update.ts'
import type { PublishTarget } from '#common/git/network.ts'
import { readingOf } from '#backend/git/providers/failed-reads.ts'
import { normalizeBranch } from '#backend/storage/tables/task-worktrees.ts'
import type { PushLeaseAnswer } from '../network/push-lease.ts'
import type { BatchSettings, BatchUpdatePorts, BatchWorktree, PublishCapture } from './ports.ts'

/** What an item's id names. With neither a branch nor a worktree, it is gone. */
export interface BatchTarget {
  id: string
  repoId: string
  branch?: string
  worktree?: BatchWorktree
}

export type PushCapture = { publish: PublishCapture; push?: never } | { publish?: never; push?: PushLeaseAnswer }

export interface ItemPlan {
  item: BatchPlanItem
  /** Unless the item is skipped: where git runs for it, what its branch stood at, and where it would be sent. */
  source?: { repoPath: string; branch: string; tip: string; capture: PushCapture }
}

export async function resolveTargets(
  ports: BatchUpdatePorts,
  repoId: string,
  ids: readonly string[],
): Promise<BatchTarget[]> {
  const known = new Map(ports.listWorktrees(repoId).map((worktree) => [worktree.id, worktree]))
  if (ids.some((id) => branchOfItemId(id) === undefined && !known.has(id)))
    for (const found of await ports.discoverUnregistered(repoId)) known.set(found.id, found)
  return Array.from(new Set(ids), (id) => ({ id, repoId, branch: branchOfItemId(id), worktree: known.get(id) }))
}

export const describeTarget = ({ id, branch, worktree }: BatchTarget) => ({
  worktreeId: id,
  path: worktree?.path ?? '',
  branch: branch ?? normalizeBranch(worktree?.branch ?? null),
  base: null,
  behind: 0,
  ahead: 0,
  upstream: null,
})

export function destinationOf({ publish, push }: PushCapture): PublishTarget | undefined {
  const to = publish ?? (push?.outcome === 'ready' ? push.lease : undefined)
  return to && { remote: to.remote, branch: to.remoteBranch }
}

type Located = { repoPath: string; branch: string; tip: string }

/** A branch without a worktree is updated from the main one. */
async function locateBranch(
  ports: BatchUpdatePorts,
  repoId: string,
  branch: string,
): Promise<Located | BatchSkipReason> {
  const repoPath = ports.mainPath(repoId)
  const tip = await ports.readBranchTip(repoPath, branch)
  if (!tip) return 'gone'
  // Only git knows it: what is stored of a worktree may be older than its last switch.
  if (await ports.branchCheckoutPath(repoPath, branch)) return 'checked-out'
  const main = await ports.readCheckout(repoPath)
  if (!main) return 'error'
  return main.dirty ? 'dirty' : { repoPath, branch, tip }
}

async function locate(
  ports: BatchUpdatePorts,
  { repoId, branch, worktree }: BatchTarget,
): Promise<Located | BatchSkipReason> {
  if (branch !== undefined) return locateBranch(ports, repoId, branch)
  if (!worktree?.path || worktree.goneAt) return 'gone'
  const checkout = await ports.readCheckout(worktree.path)
  if (!checkout) return 'error'
  if (checkout.dirty) return 'dirty'
  if (checkout.detached || !checkout.branch || !checkout.headSha) return 'no-base'
  return { repoPath: worktree.path, branch: checkout.branch, tip: checkout.headSha }
}

async function planPush(
  ports: BatchUpdatePorts,
  { repoPath, branch, tip }: Located,
  upstream: boolean,
  settings: BatchSettings,
): Promise<{ push: BatchPlanItem['push']; capture: PushCapture }> {
  if (!settings.push && !settings.publish) return { push: 'off', capture: {} }
  if (settings.publish && !upstream) {
    const publish = await ports.capturePublish(repoPath, branch).catch(() => undefined)
    if (!publish) return { push: 'no-upstream', capture: {} }
    return { push: publish.blocked ? 'publish-blocked' : 'will-publish', capture: { publish } }
  }
  const push = await ports
    .capturePush(repoPath, branch, tip, settings.operation)
    .catch((): PushLeaseAnswer => ({ outcome: 'no-upstream', error: 'The published upstream could not be verified.' }))
  return { push: push.outcome === 'ready' ? 'will-push' : 'no-upstream', capture: { push } }
}

/**
 * The run plans each item again just before it updates it, so a preview and a run judge alike. `coming`: how many commits
 * the base is to get before that.
 */
export async function planItem(
  ports: BatchUpdatePorts,
  target: BatchTarget,
  settings: BatchSettings,
  coming = 0,
): Promise<ItemPlan> {
  const item: BatchPlanItem = { ...describeTarget(target), verdict: 'skip', reason: null, push: 'off' }
  const skip = (reason: BatchSkipReason): ItemPlan => ({ item: { ...item, reason } })

  const located = await locate(ports, target).catch(() => 'error' as const)
  if (typeof located === 'string') return skip(located)
  const { repoPath, branch } = located
  item.branch = branch

  const engine = ports.sync(repoPath)
  const status = await engine.status(branch)
  if (status.locked) return skip('locked')
  if (status.state === 'backup' && status.hasResolved) return skip('review-pending')
  const detected = await engine.detect(undefined, branch, settings.operation)
  if (!detected) return skip('error')
  if (!detected.target) return skip('no-base')
  const { target: base, ahead } = detected
  const behind = detected.behind || coming
  // One that is published would else be published once more.
  const published = await readingOf(ports.branchHasUpstream(repoPath, branch))
  if (published.is === 'unknown') return skip('error')
  const upstream = published.value
  Object.assign(item, { base, behind, ahead, upstream })

  if (behind === 0 && (upstream || !settings.publish))
    return { item: { ...item, verdict: 'up-to-date' }, source: { ...located, capture: {} } }
  // Where nobody can tell, the update finds out, and leaves the branch as it is if it runs into any.
  if (behind > 0 && detected.conflicts === true) return skip('conflict')
  const { push, capture } = await planPush(ports, located, upstream, settings)
  const verdict = behind > 0 ? 'will-update' : push === 'will-publish' ? push : 'up-to-date'
  const pushTarget = destinationOf(capture)
  return { item: { ...item, verdict, push, ...(pushTarget && { pushTarget }) }, source: { ...located, capture } }
}
