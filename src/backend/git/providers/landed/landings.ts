import {
  readChanges,
  readNetPaths,
  readOwnCommits,
  readPathLists,
  readTargetCommits,
  type Change,
  type Commit,
  type HistoryReads,
  type OwnCommits,
} from './histories.ts'
import { mergeTrees, readTreeId } from './merge-trees.ts'

/** How a branch's work came into its target, and what of it did. */
export interface Landings extends OwnCommits {
  /** The paths that each commit changes; none for a merge. */
  ownPaths: ReadonlyMap<string, ReadonlySet<string>>
  /** The paths that the target has changed as well. */
  pathsOnTarget: ReadonlySet<string>
  /** The target has all up to here in squashed commits. */
  squashedUpTo: string | undefined
  /** The target's copy of each of the branch's commits. */
  copies: ReadonlyMap<string, string>
  /** The target has had a copy of these, and has taken it back. */
  reverted: ReadonlySet<string>
}

/** More commits on those paths would take too long to compare. */
const maxTargetCommits = 2000

/** How many of the branch's newest commits may be the last one of a squash. */
const maxSquashEnds = 500

export class TooManyCommitsError extends Error {
  override name = 'TooManyCommitsError'
}

type Paths = ReadonlySet<string>

const keyOf = (paths: Iterable<string>): string => [...paths].sort().join('\0')

/** All of a change, wherever the other one may have changed files beside it. */
const holds = (whole: Change | undefined, part: Change | undefined): boolean =>
  Boolean(whole && part?.size) && [...part!].every(([file, text]) => whole!.get(file) === text)

/** The commit and all of the branch's commits that it builds on. */
export function reachableFrom(own: readonly Commit[], tip: string | undefined): ReadonlySet<string> {
  const reachable = new Set(tip === undefined ? [] : [tip])
  for (const { sha, parents } of own) if (reachable.has(sha)) for (const parent of parents) reachable.add(parent)
  return reachable
}

export async function readLandings(reads: HistoryReads, head: string, target: string): Promise<Landings> {
  const history = await readOwnCommits(reads, target, head)
  const { own, fork } = history
  const ownPaths = await readPathLists(
    reads,
    own.filter(({ parents }) => parents.length < 2).map(({ sha }) => sha),
  )
  const touched = new Set([...ownPaths.values()].flatMap((paths) => [...paths]))
  const nothing = { squashedUpTo: undefined, copies: new Map(), reverted: new Set<string>() }
  if (!fork || touched.size === 0) return { ...history, ownPaths, pathsOnTarget: new Set(), ...nothing }
  const commits = await readTargetCommits(reads, { target, fork, paths: touched, limit: maxTargetCommits + 1 })
  if (commits.length > maxTargetCommits)
    throw new TooManyCommitsError('Its target has changed the same files too often since.')
  const paths = await readPathLists(
    reads,
    commits.map(({ sha }) => sha),
  )
  const pathsOnTarget = new Set([...paths.values()].flatMap((list) => [...list.intersection(touched)]))
  const found = commits.length > 0 ? await follow(reads, { ...history, ownPaths, touched, commits, paths }) : nothing
  return { ...history, ownPaths, pathsOnTarget, ...found }
}

interface History extends OwnCommits, Pick<Landings, 'ownPaths'> {
  touched: Paths
  /** The target's commits, the oldest first. */
  commits: readonly Commit[]
  paths: ReadonlyMap<string, Paths>
}

/** Goes through the target's commits as they came, since each may bring some of the branch's work or take it back. */
async function follow(reads: HistoryReads, { own, boundary, ownPaths, touched, commits, paths }: History) {
  const findUndone = createUndoSearch(reads, { commits, paths })
  const squashes = createSquashSearch(reads, { own, boundary, touched })
  const ownByPaths = Map.groupBy(
    own.filter(({ sha }) => ownPaths.get(sha)?.size),
    ({ sha }) => keyOf(ownPaths.get(sha)!),
  )
  const relevantPaths = new Map(commits.map(({ sha }) => [sha, keyOf(paths.get(sha)!.intersection(touched))]))
  const comparable = commits.filter(({ sha }) => ownByPaths.has(relevantPaths.get(sha)!))
  const keys = new Set(comparable.map(({ sha }) => relevantPaths.get(sha)!))
  const changes = await readChanges(reads, [
    ...comparable.map(({ sha }) => sha),
    ...[...keys].flatMap((key) => ownByPaths.get(key)!.map(({ sha }) => sha)),
  ])

  interface Arrival {
    sha: string
    copied: readonly string[]
    squashedUpTo: string | undefined
  }
  let arrivals: Arrival[] = []
  const everCopied = new Set<string>()
  const places = new Map(own.map(({ sha }, at) => [sha, at]))
  const isOlder = (one = '', other = '') => places.get(one)! > places.get(other)!
  for (const commit of commits) {
    const { sha } = commit
    const copied: string[] = []
    for (const one of ownByPaths.get(relevantPaths.get(sha)!) ?? [])
      // The same lines may also have been changed elsewhere in the file.
      if (holds(changes.get(sha), changes.get(one.sha)) && (await bringsNothingTo(reads, one, commit.tree)))
        copied.push(one.sha)
    const undone = await findUndone(sha, arrivals)
    if (undone) {
      // Where the branch has taken it back as well, the target has both. What the branch did again after that is undone.
      const isKept = (one: string | undefined) => copied.length > 0 && isOlder(one, copied[0])
      const kept = {
        ...undone,
        copied: undone.copied.filter(isKept),
        squashedUpTo: isKept(undone.squashedUpTo) ? undone.squashedUpTo : undefined,
      }
      const lost = [...undone.copied, undone.squashedUpTo].filter((one) => one !== undefined && !isKept(one))
      const at = arrivals.indexOf(undone)
      arrivals = arrivals.map((arrival, place) => {
        if (place === at) return kept
        // What was squashed on top of that would count it as landed.
        const isWhole = place < at || lost.every((one) => isOlder(arrival.squashedUpTo, one))
        return isWhole ? arrival : { ...arrival, squashedUpTo: undefined }
      })
    }
    if (undone && copied.length === 0) continue
    const last = arrivals.findLast(({ squashedUpTo }) => squashedUpTo)?.squashedUpTo
    const squashedUpTo = await squashes.find(commit, relevantPaths.get(sha)!, last)
    for (const one of copied) everCopied.add(one)
    if (squashedUpTo || copied.length > 0) arrivals.push({ sha, copied, squashedUpTo })
  }
  const copies = new Map(arrivals.flatMap(({ sha, copied }) => copied.map((one) => [one, sha] as const)))
  return {
    squashedUpTo: arrivals.findLast(({ squashedUpTo }) => squashedUpTo)?.squashedUpTo,
    copies,
    reverted: everCopied.difference(copies),
  }
}

/** Finds what a commit of the target takes back, if it does nothing else. */
function createUndoSearch(reads: HistoryReads, { commits, paths }: Pick<History, 'commits' | 'paths'>) {
  const byPaths = Map.groupBy(commits, ({ sha }) => keyOf(paths.get(sha)!))
  const known = new Map<string, Promise<ReadonlyMap<string, Change>[]>>()
  const read = async (key: string) => {
    const shas = byPaths.get(key)!.map(({ sha }) => sha)
    // What stands around them may have changed in between.
    const context = 0
    return Promise.all([readChanges(reads, shas, { context }), readChanges(reads, shas, { reversed: true, context })])
  }
  return async <Arrival extends { sha: string }>(sha: string, arrivals: readonly Arrival[]) => {
    const key = keyOf(paths.get(sha)!)
    const candidates = arrivals.filter((arrival) => keyOf(paths.get(arrival.sha)!) === key)
    if (candidates.length === 0) return undefined
    const [changes, reversed] = await known.getOrInsertComputed(key, read)
    return candidates.findLast((arrival) => holds(reversed!.get(sha), changes!.get(arrival.sha)))
  }
}

/** Finds up to which of the branch's commits one of the target's has everything, as a host makes it of a pull request. */
function createSquashSearch(
  reads: HistoryReads,
  { own, boundary, touched }: { own: readonly Commit[]; boundary: readonly Commit[]; touched: Paths },
) {
  /**
   * The branch's later commits by the paths in which they differ from where the squashed ones begin, for each such
   * beginning.
   */
  const ends = new Map<string | undefined, Promise<Map<string, Commit[]>>>()

  function forkOf(commit: Commit): string | undefined {
    if (boundary.length === 1) return boundary[0]!.tree
    const reachable = reachableFrom(own, commit.sha)
    return boundary.find(({ sha }) => reachable.has(sha))?.tree
  }

  async function readEnds(last: string | undefined): Promise<Map<string, Commit[]>> {
    const done = reachableFrom(own, last)
    const start = own.find(({ sha }) => sha === last)?.tree
    const pairs = own
      .slice(0, maxSquashEnds)
      .filter(({ sha }) => !done.has(sha))
      .flatMap((commit) => [...new Set([start, forkOf(commit)])].flatMap((from) => (from ? [{ commit, from }] : [])))
    const differences = await readNetPaths(
      reads,
      pairs.map(({ commit, from }) => [from, commit.tree]),
    )
    const byPaths = Map.groupBy(pairs.keys(), (at) => keyOf(differences[at]!.intersection(touched)))
    return new Map([...byPaths].map(([key, places]) => [key, [...new Set(places.map((at) => pairs[at]!.commit))]]))
  }

  /** Whether merging the branch's commit into what was there before gives what the target's commit has. */
  async function isSquashOf(squash: Commit, end: Commit, last: string | undefined): Promise<boolean> {
    const [before = ''] = squash.parents
    const theirs = last ? await readTreeId(reads, before) : before
    const { tree, conflicts } = await mergeTrees(reads, { base: last, ours: end.sha, theirs })
    if (!tree || conflicts.length > 0) return false
    if (tree === squash.tree) return true
    const [differing] = await readNetPaths(reads, [[tree, squash.tree]])
    if (!differing!.isDisjointFrom(touched)) return false
    // What the branch has deleted may only have moved there.
    const again = await mergeTrees(reads, { base: last, ours: end.sha, theirs: last ? squash.tree : squash.sha })
    return again.conflicts.length === 0 && again.tree === squash.tree
  }

  return {
    async find(squash: Commit, paths: string, last: string | undefined): Promise<string | undefined> {
      if (!squash.parents[0] || paths === '') return undefined
      const candidates = (await ends.getOrInsertComputed(last, () => readEnds(last))).get(paths) ?? []
      const byTree = new Map<string, boolean>()
      let oldest: string | undefined
      for (const end of candidates) {
        const isSquash = byTree.get(end.tree) ?? (await isSquashOf(squash, end, last))
        byTree.set(end.tree, isSquash)
        if (!isSquash) continue
        // What came later and was taken back again leaves the same files behind, and has not landed.
        if (end.committedAt <= squash.committedAt) return end.sha
        oldest = end.sha
      }
      return oldest
    },
  }
}

type ChangeOf = Pick<Commit, 'sha' | 'parents'>

/** Whether a tree has what a commit changes, and in the same places. */
async function bringsNothingTo(
  reads: HistoryReads,
  { sha, parents: [parent] }: ChangeOf,
  side: string,
): Promise<boolean> {
  if (!parent) return false
  const { tree, conflicts } = await mergeTrees(reads, { base: parent, ours: sha, theirs: side })
  return conflicts.length === 0 && tree === side
}

/** Whether the target has what a commit changes, whoever brought it there. Both sides are given by their trees. */
export const isHeldByTarget = async (
  reads: HistoryReads,
  commit: ChangeOf,
  { target, fork }: { target: string; fork: string },
): Promise<boolean> =>
  // Where the branch only took back what it had done itself, the target had nothing to do for that.
  (await bringsNothingTo(reads, commit, target)) && !(await bringsNothingTo(reads, commit, fork))
