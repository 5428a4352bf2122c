import type { ConflictCheckResult } from '#common/git/conflict-check.ts'
import type { SubProviderContext } from '../context.ts'
import { runReads, readNetPaths, type HistoryReads } from './histories.ts'
import type { Landings } from './landings.ts'
import { readMergeChanges } from './merge-changes.ts'
import { mergeTrees, readTreeId, writeCommit } from './merge-trees.ts'
import { findRewrittenFork } from './rewritten-target.ts'
import type { Replay, ReplayOptions } from './types.ts'

export interface Ends {
  headSha: string
  targetSha: string
  /** The target as it was named: only a ref has a log of where it was. */
  target: string
}

type ReadLandings = (reads: HistoryReads, ends: Ends) => Promise<Landings>

export async function planReplay(
  { provider }: Pick<SubProviderContext, 'provider'>,
  reads: HistoryReads,
  ends: Ends,
  { ref = ends.target, mayHaveLanded = true, done }: ReplayOptions,
  readLandings: ReadLandings,
): Promise<Replay> {
  const { headSha: head, targetSha: tip } = ends
  const fork = await findRewrittenFork({ provider }, reads.cwd, ref, { tip, head }, reads.signal)
  const landings = mayHaveLanded && !fork ? await readLandings(reads, ends) : undefined
  const upstream = await joinWhatIsDone(reads, tip, landings, [fork, done])
  const mergeChanges = await readMergeChanges(reads, { upstream: upstream ?? tip, tip: head })
  return { upstream, fork, mergeChanges }
}

/**
 * A rebase leaves out what its upstream has, and what that has copies of. A commit that joins the target with what else
 * is done tells git all of that, and leaves the comparing to it.
 */
async function joinWhatIsDone(
  reads: HistoryReads,
  tip: string,
  landings: Landings | undefined,
  alsoDone: readonly (string | undefined)[],
): Promise<string | undefined> {
  const done = [landings?.squashedUpTo, ...alsoDone].filter((sha) => sha !== undefined)
  if (!landings?.reverted.size && done.length === 0) return undefined
  const join = async (...parents: string[]) => writeCommit(reads, { tree: await readTreeId(reads, tip), parents })
  if (!landings?.reverted.size) return join(tip, ...done)

  // Git would leave out also what the target has taken back since. So it gets to see only the copies that are still there,
  // and none in the same files: it takes what the branch does once more for the first time, which has landed.
  const { ownPaths, reverted } = landings
  const again = new Set([...reverted].flatMap((sha) => [...ownPaths.get(sha)!]))
  const seen = [...landings.copies].filter(([sha]) => ownPaths.get(sha)!.isDisjointFrom(again))
  const copies: string[] = []
  for (const copy of new Set(seen.map(([, copy]) => copy))) {
    const before = await writeCommit(reads, { tree: await readTreeId(reads, `${copy}^`), parents: [] })
    copies.push(await writeCommit(reads, { tree: await readTreeId(reads, copy), parents: [before] }))
  }
  return join(...landings.boundary.map(({ sha }) => sha), ...done, ...copies)
}

/** Replays the same commits, one after another, onto the tree that the one before has left. */
export async function predictReplay(
  reads: HistoryReads,
  { headSha, targetSha }: Ends,
  { upstream, mergeChanges }: Replay,
  landings: Landings,
): Promise<ConflictCheckResult> {
  if (await isApart(reads, { headSha, targetSha }, landings)) return { status: 'clean' }
  const range = [
    '--topo-order',
    '--reverse',
    '--no-merges',
    '--cherry-pick',
    '--right-only',
    `${upstream ?? targetSha}...${headSha}`,
  ]
  const list = async (stdin: string | undefined, ...args: string[]) =>
    (await reads.git.run({ ...runReads(reads), stdin }, 'rev-list', '--parents', ...args)).stdout.trim().split('\n')
  const commits = mergeChanges
    ? await list(`${mergeChanges.replayed.join('\n')}\n`, '--no-walk=unsorted', '--stdin')
    : await list(undefined, ...range, '--')
  let tree = await readTreeId(reads, targetSha)
  for (const [sha = '', parent] of commits.filter(Boolean).map((line) => line.split(' '))) {
    const merged = await mergeTrees(reads, { base: parent, ours: sha, theirs: tree })
    if (merged.conflicts.length > 0) {
      const files = merged.conflicts.map((path) => ({ path: Buffer.from(path, 'latin1').toString() }))
      const conflict = { repoPath: reads.cwd, branch: headSha, target: targetSha, files, shas: [sha] }
      return { status: 'conflicts', conflict, treeOid: merged.tree, stoppedOnFirstConflict: true }
    }
    tree = merged.tree!
  }
  return { status: 'clean', treeOid: tree }
}

/** The two have changed no file in common, not even for a while, and can be merged. */
async function isApart(
  reads: HistoryReads,
  { headSha, targetSha }: Pick<Ends, 'headSha' | 'targetSha'>,
  { boundary: [fork, ...others], own, ownPaths, pathsOnTarget }: Landings,
): Promise<boolean> {
  if (!fork || others.length > 0 || pathsOnTarget.size > 0) return false
  const [changed] = await readNetPaths(reads, [[fork.tree, own[0]!.tree]])
  if (!ownPaths.values().every((paths) => paths.isSubsetOf(changed!))) return false
  return (await mergeTrees(reads, { ours: headSha, theirs: targetSha })).conflicts.length === 0
}
