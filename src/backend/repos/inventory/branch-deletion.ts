import type { DeleteLocalBranchOptions } from '#common/git/branch-inventory.ts'
import { waitWithTimeout, withTimeout } from '#common/async/cancellation.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { deleteRemoteBranchAt } from '../network/leased-delete.ts'
import { findBranchHolder } from '../worktrees/listing.ts'
import { BranchInventoryError, requireBaseFor } from './branch-refusals.ts'
import type { InventoryBase } from './inventory-base.ts'
import { operationById, type InventoryParts } from './parts.ts'

/** Whoever deletes a branch waits no longer for what its remote says of it. */
const askBudgetMs = 10_000
const listingLifetimeMs = 60_000

/** What a remote said of its branches. Those that are deleted together ask it once, since new worktrees wait for them. */
interface RemoteListing {
  askedAt: number
  /** What was known of remote branches then. The answer says nothing of one that was pushed since. */
  tracked: ReadonlyMap<string, string>
  /** Commits by full ref. Fails once the remote has taken too long, until it answers after all. */
  tips: Promise<ReadonlyMap<string, string>>
  /** The fetch of what else the remote has by now. */
  merged?: Promise<unknown>
}

/** Commits by full ref. */
const parseTips = (output: string): ReadonlyMap<string, string> =>
  new Map([...output.matchAll(/^(\S+)\t(.+)$/gm)].map(([, sha, ref]) => [ref!, sha!]))

/** Deleting branches behind guards that refuse to lose work. */
export function createBranchDeletion(parts: Pick<InventoryParts, 'lib' | 'db' | 'logger' | 'remoteAccess'>) {
  /** By repository and remote. */
  const listings = new Map<string, RemoteListing>()

  const fetch = (repo: RepositoryHandle, remote: string, refspecs: string[]) =>
    parts.remoteAccess.fetch(repo, { remote, refspecs, preserveFetchHead: true }, 'unattended')

  async function listTips(repo: RepositoryHandle, remote: string): Promise<ReadonlyMap<string, string>> {
    const { stdout } = await parts.remoteAccess.withRemote(
      repo,
      remote,
      'unattended',
      ({ env, timeout, cancellation: signal }) =>
        runGit(parts.lib, repo.path, ['ls-remote', '--heads', '--refs', '--', remote], { env, timeout, signal }),
    )
    return parseTips(stdout)
  }

  async function listRemote(repo: RepositoryHandle, remote: string, trackingRef: string): Promise<RemoteListing> {
    const key = JSON.stringify([repo.path, remote])
    const format = '--format=%(objectname)%09%(refname)'
    const tracked = parseTips((await runGit(parts.lib, repo.path, ['for-each-ref', format, remotesPrefix])).stdout)
    const known = listings.get(key)
    const isCurrent = known && Date.now() - known.askedAt < listingLifetimeMs
    if (isCurrent && known.tracked.get(trackingRef) === tracked.get(trackingRef)) return known
    const answer = listTips(repo, remote)
    const listing: RemoteListing = { askedAt: Date.now(), tracked, tips: withTimeout(answer, askBudgetMs) }
    listings.set(key, listing)
    answer.then(
      () => (listing.tips = answer),
      () => listings.delete(key),
    )
    return listing
  }

  async function refuseBase(repo: RepositoryHandle, branch: string) {
    const base = await requireBaseFor(parts, repo, branch)
    if (branch !== base.nameWithoutRemote) return base
    throw new BranchInventoryError('base-branch', `'${branch}' is the base branch, and cannot be deleted here`)
  }

  /** Git takes a branch for pushed by what was fetched last. The remote may have let go of it since. */
  async function refuseLostUpstream(repo: RepositoryHandle, name: string, base: InventoryBase) {
    const branch = await repo.branches.getBranch(name, { force: true })
    const { remote, remoteBranch, missing, name: tracked } = branch?.upstream ?? {}
    // A clone that mirrors its remote tracks the branch itself.
    if (!branch || !remote || !remoteBranch || missing || tracked === remoteBranch) return
    const holders = [`--exclude=${name}`, '--branches', '--tags', `--exclude=${tracked}`, '--remotes']
    const isElsewhere = async () =>
      (await runGit(parts.lib, repo.path, ['rev-list', '-n1', branch.refName, '--not', ...holders])).stdout === ''
    if (await isElsewhere()) return

    const isHeldBy = async (ref: string) => (await repo.landed.findUnlanded(branch.refName, ref)).is === 'landed'
    const [ref, trackingRef] = [headsPrefix + remoteBranch, remotesPrefix + tracked]
    const listing = await listRemote(repo, remote, trackingRef)
    try {
      const tip = (await listing.tips).get(ref)
      if (tip !== undefined) {
        const isFetched = tip === (await repo.refs.validateReference(trackingRef, { force: true }))
        if (!isFetched) await withTimeout(fetch(repo, remote, [`+${ref}:${trackingRef}`]), askBudgetMs)
        if (await isHeldBy(trackingRef)) return
      }
    } catch {
      // A remote that can't be asked keeps nobody from deleting.
      return
    }
    // Hosts delete a branch once they have merged it.
    listing.merged ??= waitWithTimeout(fetch(repo, remote, []), askBudgetMs).catch(
      goOnWithout('what the remote has merged since'),
    )
    await listing.merged
    if ((await isElsewhere()) || (await isHeldBy(base.ref))) return
    throw new GitCommandError('BRANCH_NOT_MERGED', `'${name}' is not fully merged, and ${remote} lacks commits of it`)
  }

  async function deleteLocalBranch(
    repo: RepositoryHandle,
    _repoId: string,
    branch: string,
    { force, requireLanded, expected, unlessLost }: DeleteLocalBranchOptions = {},
  ): Promise<void> {
    const base = await refuseBase(repo, branch)
    const holder = await findBranchHolder(parts.lib, repo, branch)
    if (holder) {
      const worktreePath = normalizeLocation(holder.path)
      throw new BranchInventoryError('checked-out', `'${branch}' is checked out in ${worktreePath}`, { worktreePath })
    }

    const ref = headsPrefix + branch
    async function refuseMoved(checkedTip: string) {
      if ((await repo.refs.validateReference(ref, { force: true })) !== checkedTip)
        throw new BranchInventoryError('moved', `'${branch}' changed after it was checked`)
    }
    const deleteAt = (checkedTip: string) =>
      repo.refs.deleteReference(ref, { expected: checkedTip }).catch(async (err: unknown) => {
        await refuseMoved(checkedTip)
        throw err
      })

    if (expected) await refuseMoved(expected)
    if (!requireLanded && (!force || unlessLost)) await refuseLostUpstream(repo, branch, base)
    if (!requireLanded)
      return force && expected ? deleteAt(expected) : repo.branches.deleteLocalBranch(branch, { force })
    const tip = await repo.refs.validateReference(ref, { force: true })
    const landing = await repo.landed.findUnlanded(tip ?? ref, base.ref)
    if (landing.is === 'unknown')
      throw new BranchInventoryError(
        'not-landed',
        `Whether ${base.name} has all of '${branch}' can't be told: ${landing.reason}`,
      )
    if (!tip || landing.is !== 'landed')
      throw new BranchInventoryError('not-landed', `'${branch}' has work that is not in ${base.name}`)
    await deleteAt(tip)
  }

  async function deleteRemoteBranch(
    repo: RepositoryHandle,
    _repoId: string,
    branch: string,
    remote: string,
    { expected }: { expected?: string } = {},
  ): Promise<void> {
    if (!(await repo.remotes.getRemoteNames()).includes(remote)) throw invalidRequest(`Unknown remote: '${remote}'`)
    await refuseBase(repo, branch)
    if (!expected) {
      // By its full name: a short one would also delete a tag of that name.
      return parts.remoteAccess.withRemote(repo, remote, 'user', (run) =>
        repo.branches.deleteRemoteBranch(headsPrefix + branch, remote, run),
      )
    }
    if ((await deleteRemoteBranchAt(parts, repo, { remote, branch }, expected)) === 'moved')
      throw new BranchInventoryError('moved', `'${branch}' moved on ${remote} after it was checked`)
  }

  return {
    deleteLocalBranch: operationById(parts, deleteLocalBranch),
    deleteRemoteBranch: operationById(parts, deleteRemoteBranch),
  }
}
