/*
 * Carries out one item of a batch: plans it afresh, applies the update, then pushes or publishes
 * the result if the settings ask for it. The outcome is written into the shared `item` as it
 * becomes known, so a later failure does not lose what already happened. Before anything is sent,
 * the branch must still stand at the commit that the update left. Failures to send are returned as
 * a push state, while failures to plan or update are thrown to the caller.
 */
import { branchOfItemId, type BatchOperation, type BatchUpdateItem } from '#common/git/batch-update.ts'
import type { PushLease } from '#common/git/network.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { destinationOf, planItem, type BatchTarget, type ItemPlan } from './plan.ts'
import type { BatchSettings, BatchUpdatePorts } from './ports.ts'

export const batchRefusal = (message: string) => new CodedError('batch-update-refused', message, { kind: 'conflict' })

export const labelOf = ({ branch, worktreeId }: BatchUpdateItem): string => branch ?? worktreeId

class BatchItemChangedError extends CodedError {
  override name = 'BatchItemChangedError'

  constructor(item: BatchUpdateItem) {
    super('batch-item-changed', `${labelOf(item)} moved since the update; nothing was pushed.`, { kind: 'conflict' })
  }
}

/**
 * A worktree's item must still have the same branch checked out at `afterSha`; a branch's item has
 * no checkout, so its tip alone decides. A checkout or tip that cannot be found counts as moved.
 */
export async function assertUnmoved(ports: BatchUpdatePorts, repoPath: string, item: BatchUpdateItem): Promise<void> {
  const branch = branchOfItemId(item.worktreeId)
  const checkout = branch === undefined ? await ports.readCheckout(repoPath) : undefined
  const isUnmoved =
    branch === undefined
      ? checkout && !checkout.detached && checkout.branch === item.branch && checkout.headSha === item.afterSha
      : (await ports.readBranchTip(repoPath, branch)) === item.afterSha
  if (!isUnmoved) throw new BatchItemChangedError(item)
}

/**
 * A rebase rewrites commits, so its result does not descend from what the remote has and needs
 * force. The lease goes along in either case.
 */
export const pushLeased = (
  ports: BatchUpdatePorts,
  repoPath: string,
  lease: PushLease,
  localSha: string,
  operation: BatchOperation,
): Promise<void> => ports.push(repoPath, lease.branch, { ...lease, localSha }, operation === 'rebase')

/** Brings one item up to date, sends it where the settings ask for that, and writes the outcome into `item`. */
export async function updateItem(
  ports: BatchUpdatePorts,
  target: BatchTarget,
  item: BatchUpdateItem,
  settings: BatchSettings,
): Promise<void> {
  const { item: planned, source } = await planItem(ports, target, settings)
  const { branch, base, behind, ahead, upstream, reason } = planned
  Object.assign(item, { branch, base, behind, ahead, upstream })
  // A plan without a source was skipped. A forecast conflict has a status of its own, and other
  // reasons are kept with `skipped`.
  if (!source || !base) {
    if (reason === 'conflict') item.status = 'conflict'
    else Object.assign(item, { status: 'skipped', reason })
    return
  }

  const { repoPath } = source
  // Noted before the update moves the branch; a later push of this item needs it.
  item.beforeSha = source.tip
  if (planned.verdict === 'will-update') {
    // The engine's answer, `updated` or `conflict`, is the item's status as it stands.
    item.status = await ports
      .sync(repoPath)
      .update({ branch: source.branch, operation: settings.operation, onto: base })
    if (item.status === 'conflict') return
    item.rollback = { repoPath, branch: source.branch }
    // The update has happened and can be rolled back, whether or not its result can be read.
    item.afterSha = (await ports.readBranchTip(repoPath, source.branch).catch(() => undefined)) ?? null
  } else Object.assign(item, { status: 'skipped', reason: 'up-to-date', afterSha: source.tip })

  // Publishing also applies to a branch that needed no update, while a push follows only an
  // update. With `push` alone, a level branch with 2 unpushed commits is not sent.
  const sends = (settings.publish && !upstream) || (settings.push && item.status === 'updated')
  if (sends) Object.assign(item, await send(ports, item, source, settings))
}

async function send(
  ports: BatchUpdatePorts,
  item: BatchUpdateItem,
  { repoPath, branch, capture }: NonNullable<ItemPlan['source']>,
  { operation, publish: publishes, pushTargets }: BatchSettings,
): Promise<Partial<BatchUpdateItem>> {
  const rejected = (message: string) => ({ push: 'push-rejected' as const, message })
  const destination = destinationOf(capture)
  const previewed = pushTargets?.[item.worktreeId]
  const isAsPreviewed = previewed?.remote === destination?.remote && previewed?.branch === destination?.branch
  // If the preview showed `origin/topic` and the plan now gives `fork/topic`, nothing is sent.
  // When publishing is on, an item without a previewed target is rejected as well; a plain push
  // without `pushTargets` is not compared.
  if (destination && (publishes || pushTargets) && !isAsPreviewed)
    return rejected('The push destination changed since the preview; nothing was pushed.')

  const { publish, push } = capture
  if (publish?.blocked)
    return rejected(`${publish.remote}/${publish.remoteBranch} already exists; nothing was published.`)
  try {
    if (publish) {
      if (!item.afterSha) return rejected('The branch tip is unavailable.')
      await assertUnmoved(ports, repoPath, item)
      await ports.publish(repoPath, branch, publish, item.afterSha)
      return { push: 'published' }
    }
    if (push?.outcome !== 'ready')
      return { push: push?.outcome ?? 'no-upstream', message: push?.error ?? 'No existing published upstream branch.' }
    if (!item.afterSha) return rejected('The applied branch tip could not be read.')
    await assertUnmoved(ports, repoPath, item)
    await pushLeased(ports, repoPath, push.lease, item.afterSha, operation)
    return { push: 'pushed' }
  } catch (err) {
    // Caught here so that the item stays `updated` and can still be rolled back; thrown further,
    // it would be marked as failed. A rejected lease is told apart as `remote-changed`, but not
    // for a publish.
    const message = errorMessage(err)
    return !publish && ports.isLeaseRejection(err) ? { push: 'remote-changed', message } : rejected(message)
  }
}
