import type { DeleteLocalBranchOptions } from '#common/git/branch-inventory.ts'
import { waitWithTimeout, withTimeout } from '#common/async/cancellation.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { goOnWithout, readingOf } from '#backend/git/providers/failed-reads.ts'
import { getRef } from '#backend/git/providers/refs/ref-list.ts'
import type { _GitBranch } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { deleteRemoteBranchAt } from '../network/leased-delete.ts'
import { findBase } from '../worktrees/deletion-guard.ts'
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

interface RemoteCopy {
  remote: string
  /** On the remote. */
  ref: string
  /** The branch's name here, such as `origin/topic`. */
  tracked: string
}

/** Commits by full ref. */
const parseTips = (output: string): ReadonlyMap<string, string> =>
  new Map([...output.matchAll(/^(\S+)\t(.+)$/gm)].map(([, sha, ref]) => [ref!, sha!]))

/** Deleting branches behind guards that refuse to lose work. */
export function createBranchDeletion(parts: Pick<InventoryParts, 'lib' | 'db' | 'logger' | 'remoteAccess'>) {
  const queue = createKeyedQueue()
  /** What each repository's remotes have, by repository and remote. */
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
    const isCurrent = known && isRecent(known.askedAt, listingLifetimeMs)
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

  /** The branch's own copies, as far as they were fetched. A remote may have let go of them since, unlike of its base. */
  async function listRemoteCopies(repo: RepositoryHandle, { name, upstream }: _GitBranch): Promise<RemoteCopy[]> {
    const [refs, remotes] = await Promise.all([repo.refs.getRefs(), repo.remotes.getRemoteNames()])
    const pushed = remotes
      .filter((remote) => getRef(refs, `${remotesPrefix}${remote}/${name}`))
      .map((remote) => ({ remote, ref: headsPrefix + name, tracked: `${remote}/${name}` }))
    if (!upstream?.remote || !upstream.remoteBranch) return pushed
    const { remote, remoteBranch, name: tracked } = upstream
    const own = { remote, ref: headsPrefix + remoteBranch, tracked }
    return [own, ...pushed.filter((copy) => copy.tracked !== tracked)]
  }

  async function isStillOnRemote(repo: RepositoryHandle, tip: string, { remote, ref, tracked }: RemoteCopy) {
    const trackingRef = remotesPrefix + tracked
    const remoteTip = (await (await listRemote(repo, remote, trackingRef)).tips).get(ref)
    if (remoteTip === undefined) return false
    if (remoteTip !== (await repo.refs.validateReference(trackingRef, { force: true })))
      await withTimeout(fetch(repo, remote, [`+${ref}:${trackingRef}`]), askBudgetMs)
    return (await repo.landed.findUnlanded(tip, trackingRef)).is === 'landed'
  }

  /** Refuses unless something else is known to have the branch's work now, whatever was found before. */
  async function refuseLoss(repo: RepositoryHandle, name: string, tip: string, base: InventoryBase) {
    const branch = await repo.branches.getBranch(name, { force: true })
    const isMirrored = branch?.upstream?.remote !== undefined && branch.upstream.name === branch.upstream.remoteBranch
    // A clone that mirrors its remote tracks the branch itself.
    if (!branch || isMirrored) return
    const copies = await listRemoteCopies(repo, branch)
    const own = [name, ...copies.map(({ tracked }) => tracked)]
    const ownBase = await findBase(repo, name)
    const bases = new Set([base.ref, ...(ownBase && !own.includes(shortRefName(ownBase)) ? [ownBase] : [])])
    const remoteHolders = [...copies.map(({ tracked }) => `--exclude=${tracked}`), '--remotes']
    const holders = [`--exclude=${name}`, '--branches', '--tags', ...remoteHolders]
    async function isElsewhere() {
      if ((await runGit(parts.lib, repo.path, ['rev-list', '-n1', tip, '--not', ...holders])).stdout === '') return true
      for (const ref of bases) if ((await repo.landed.findUnlanded(tip, ref)).is === 'landed') return true
      return false
    }
    if (await isElsewhere()) return

    for (const copy of copies) {
      const { remote } = copy
      const isHeld = await readingOf(isStillOnRemote(repo, tip, copy))
      if (isHeld.is === 'unknown')
        throw new BranchInventoryError(
          'work-unknown',
          `Whether ${remote} still has the commits of '${name}' can't be told: ${isHeld.reason}`,
        )
      if (isHeld.value) return
      // Hosts delete a branch once they have merged it.
      const listing = await listRemote(repo, remote, remotesPrefix + copy.tracked)
      listing.merged ??= waitWithTimeout(fetch(repo, remote, []), askBudgetMs).catch(
        goOnWithout('what the remote has merged since'),
      )
      await listing.merged
      if (await isElsewhere()) return
    }
    const where = copies[0] ? `${copies[0].remote} lacks commits of it` : 'nothing else has all of its commits'
    throw new GitCommandError('BRANCH_NOT_MERGED', `'${name}' is not fully merged, and ${where}`)
  }

  async function deleteLocalBranch(
    repo: RepositoryHandle,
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
    const tip = await repo.refs.validateReference(ref, { force: true })
    const moved = () => new BranchInventoryError('moved', `'${branch}' changed after it was checked`)
    if (expected && tip !== expected) throw moved()
    if (requireLanded) {
      const landing = await repo.landed.findUnlanded(tip ?? ref, base.ref)
      if (landing.is === 'unknown')
        throw new BranchInventoryError(
          'not-landed',
          `Whether ${base.name} has all of '${branch}' can't be told: ${landing.reason}`,
        )
      if (landing.is !== 'landed')
        throw new BranchInventoryError('not-landed', `'${branch}' has work that is not in ${base.name}`)
    } else if (tip && (!force || unlessLost)) await refuseLoss(repo, branch, tip, base)

    // Without force, git has its own word.
    if (!tip || !(force || requireLanded)) return repo.branches.deleteLocalBranch(branch, { force })
    await repo.refs.deleteReference(ref, { expected: tip }).catch(async (err: unknown) => {
      throw (await repo.refs.validateReference(ref, { force: true })) === tip ? err : moved()
    })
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
    deleteLocalBranch: operationById(
      parts,
      // One after another: each of two branches may be safe only because of the other.
      (repo, _repoId, branch: string, options?: DeleteLocalBranchOptions) =>
        queue.run(parts.lib.provider.cache.getCommonPath(repo.path), () => deleteLocalBranch(repo, branch, options)),
    ),
    deleteRemoteBranch: operationById(parts, deleteRemoteBranch),
  }
}
