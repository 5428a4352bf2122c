/*
 * Builds the list of branches that one worktree sees. A shared list, in which nothing is current,
 * comes from refs, tracking words, metadata and the default worktree path; viewOf then lays the
 * worktree's path and its current branch over it. Reads of one branch and of the whole list both
 * pass through findCurrent, so they find the current branch the same way. The other reads answer
 * which branches hold a commit, where a push goes, and under what remote and name a branch is
 * known.
 */
import type { CacheController } from '#common/collections/promise-cache.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { refReadConfigs } from '#backend/git/process/read-configs.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { _GitBranch, parseBranchUpstream, splitBranchRemote, splitByRemoteNames } from '#backend/git/records/branch.ts'
import {
  headsPrefix,
  isDetachedHeadName,
  localBranchName,
  remotesPrefix,
  shortRefName,
} from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import { getRef, getRefTip } from '../refs/ref-list.ts'
import { createTrackingReads } from './tracking.ts'
import type { BranchListReads, BranchOrder } from './types.ts'

export function createBranchListReads(context: SubProviderContext): BranchListReads {
  const { git, cache, provider } = context
  const readTracking = createTrackingReads(context)

  /** No branch of this list is current: that is each worktree's own matter. */
  async function getSharedBranchesCore(repoPath: string, controller?: CacheController, signal?: AbortSignal) {
    // Without a controller, as for a page with a cursor, the refs are read with force too.
    const [refs, metadata, defaultWorktreePath] = await Promise.all([
      provider.refs.getRefs(repoPath, signal, { force: !controller }),
      provider.branches.getBranchMetadataMap(repoPath),
      provider.config.getDefaultWorktreePath(repoPath),
    ])
    if (refs.length === 0) controller?.invalidate()
    const tracking = await readTracking(repoPath, refs, signal)
    const values = refs.flatMap((record) => {
      const localName = localBranchName(record.name)
      // Drops tags and other refs, and symbolic remote refs such as refs/remotes/origin/HEAD,
      // which only point at a branch that has its own entry.
      if (localName === undefined && (!record.name.startsWith(remotesPrefix) || record.symref)) return []
      // Normalized so that it can be compared with the default worktree's path below.
      const path = record.worktreePath && normalizePath(record.worktreePath)
      return new _GitBranch({
        repoPath,
        refName: record.name,
        sha: record.objectname,
        date: record.committerDate ? new Date(Number(record.committerDate) * 1000) : undefined,
        upstream: parseBranchUpstream(record, tracking.get(record.name)),
        worktree: path ? { path, isDefault: path === defaultWorktreePath } : undefined,
        metadata: localName === undefined ? undefined : metadata.get(localName),
      })
    })
    return { values }
  }

  async function getShared(repoPath: string, controller: CacheController | undefined, signal?: AbortSignal) {
    const list = await cache.getSharedBranches(repoPath, getSharedBranchesCore, signal)
    // What the caller builds rests on this list, so its own cache entry must not outlive a list
    // that wasn't kept.
    if (!cache.isSharedBranchesKept(repoPath, list)) controller?.invalidate()
    return list.values
  }

  /** The list's own entry where there is one; else a detached HEAD, a rebase or an unborn branch. */
  async function findCurrent(repoPath: string, shared: readonly _GitBranch[], signal?: AbortSignal) {
    // Local branches only, as a remote one may have the same short name.
    const entryOf = (name: string | undefined) => shared.find((branch) => !branch.remote && branch.name === name)
    const entry = entryOf((await provider.branches.getCurrentBranchReference(repoPath, signal))?.name)
    if (entry) return entry.with({ repoPath, current: true })
    const current = await provider.branches.getCurrentBranch(repoPath, signal)
    // HEAD is detached during a rebase, so its reference has no upstream; the listed entry of the
    // rebased branch supplies it.
    return current?.rebasing ? current.with({ upstream: entryOf(current.name)?.upstream }) : current
  }

  async function viewOf(repoPath: string, shared: readonly _GitBranch[], signal?: AbortSignal) {
    const current = await findCurrent(repoPath, shared, signal)
    // Matching by refName lets a branch in the middle of a rebase replace its own entry instead of
    // standing beside it.
    const values = shared.map((branch) => (branch.refName === current?.refName ? current : branch.with({ repoPath })))
    // A detached HEAD or an unborn branch has no entry to replace, so it goes first: main and dev
    // become three values.
    return { values: current && !values.includes(current) ? [current, ...values] : values }
  }

  async function readView(path: string, controller?: CacheController, signal?: AbortSignal) {
    return viewOf(path, await getShared(path, controller, signal), signal)
  }

  async function readBranch(path: string, name: string | undefined, cancellation?: AbortSignal) {
    const current = () =>
      cache.branch.getOrCreate(
        path,
        async (controller, signal) => findCurrent(path, await getShared(path, controller, signal), signal),
        { cancellation },
      )
    if (name === undefined) return current()
    const [shared, own] = await Promise.all([getShared(path, undefined, cancellation), current()])
    // The current branch is tried first, to keep its current and rebasing state. The list is
    // searched with remote branches included, so origin/main can be found by name.
    return own?.name === name ? own : shared.find((branch) => branch.name === name)?.with({ repoPath: path })
  }

  const reads: BranchListReads = {
    async getBranch(repoPath, name, options, signal) {
      if (!repoPath) return undefined
      // Must come before the read, which would otherwise be answered from the old entries.
      if (options?.force) cache.evictCaches(repoPath, 'branches')
      return readBranch(normalizePath(repoPath), name || undefined, signal)
    },

    async getBranches(repoPath, { paging, filter, sort } = {}, signal) {
      if (!repoPath) return { values: [] }
      const path = normalizePath(repoPath)
      const page = paging?.cursor
        ? getSharedBranchesCore(path, undefined, signal).then(({ values }) => viewOf(path, values, signal))
        : cache.getBranches(path, readView, (_main, worktree) => readView(worktree), signal)
      const { values } = await page
      // Filtering makes a new array even when no filter is given. The sort below works in place
      // and would otherwise reorder the cached values.
      const chosen = values.filter(filter ?? (() => true))
      return { values: sort ? sortBranchList(chosen, sort === true ? {} : sort) : chosen }
    },

    async branchesContainingCore(cwd, commits, { all, remotes, mode, name } = {}, cancellation) {
      // The name is handed to git as a bare word, where a leading dash would make it an option.
      refuseOptionLike(name)
      return git.run(
        { cwd, cancellation, configs: refReadConfigs },
        'branch',
        all ? '-a' : remotes ? '-r' : undefined,
        // Without it, and without commits, a name would create that branch.
        '--list',
        '--format=%(refname:short)',
        ...commits.map((commit) => `${mode === 'pointsAt' ? '--points-at' : '--contains'}=${commit}`),
        name,
      )
    },

    async getPushTarget(repoPath, branch, signal) {
      const refs = await provider.refs.getRefs(repoPath, signal)
      const name = branch ?? (await provider.branches.getCurrentBranchReference(repoPath, signal))?.name
      // No name means that HEAD has neither a branch nor a commit. A detached HEAD, by contrast,
      // is known to have no target.
      if (name === undefined) return { known: false }
      if (isDetachedHeadName(name)) return { known: true }
      // Takes short and full names: main and refs/heads/main find the same record. An unborn
      // branch has none, which leaves push and upstream undefined.
      const record = getRef(refs, name.startsWith(headsPrefix) ? name : headsPrefix + name)
      const resolve = (ref?: string) => (ref ? { ref, name: shortRefName(ref), sha: getRefTip(refs, ref) } : undefined)
      return { known: true, push: resolve(record?.push), upstream: resolve(record?.upstream) }
    },

    async branchRemoteNames(repoPath, given) {
      // The upstream is given, but neither as local nor with its remote, so the branch is read
      // again by name.
      const isVague = !given.remote && given.upstream && !given.upstream.local && !given.upstream.remote
      const fresh = isVague ? await reads.getBranch(repoPath, given.name) : undefined
      // The fresh branch wins unless it has lost an upstream that the given one reports as
      // missing; then the given one still tells more.
      const branch = fresh && !fresh.remote && (fresh.upstream || !given.upstream?.missing) ? fresh : given
      const { name, remote } = splitBranchRemote(branch)
      const upstream = branch.upstream?.name
      if (branch.upstream?.local) return { name, upstream, local: true }
      if (remote === undefined) return { name, upstream }

      const remotes = await provider.remotes.getRemoteNames(repoPath)
      // Splitting by the configured remotes overrides the first split, since a remote's name may
      // itself contain a slash.
      if (branch.remote) return { name, remote, ...splitByRemoteNames(branch.name, remotes), upstream }
      const named = branch.upstream?.remote ?? splitByRemoteNames(upstream ?? '', remotes)?.remote
      // A remote that is no longer configured is left out, while the upstream's name is still
      // returned.
      return { name, remote: remotes.find((configured) => configured === named), upstream }
    },
  }
  return reads
}

/** In place; the newest first by default. */
export function sortBranchList(branches: _GitBranch[], { orderBy = 'date:desc' }: { orderBy?: BranchOrder } = {}) {
  // With date:desc the factor is -1: times 200 and 100 give -100, so the later one comes first. A
  // branch without a date counts as 0 and ends up last.
  const direction = orderBy.endsWith('asc') ? 1 : -1
  const time = ({ date }: _GitBranch) => date?.getTime() ?? 0
  // Numeric collation puts fix-2 before fix-10.
  const names = new Intl.Collator(undefined, { numeric: true })
  return branches.sort(
    (a, b) => direction * (orderBy.startsWith('date') ? time(a) - time(b) : names.compare(a.name, b.name)),
  )
}
