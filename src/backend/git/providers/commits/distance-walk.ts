import { AsyncIterableDelimiterIterator } from '#common/collections/iterators.ts'
import type { Git } from '#backend/git/process/git.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'

export interface Distance {
  ahead: number
  behind: number
}

/** From where a commit is reached. It never changes, so a line of commits shares one. */
interface Reach {
  /** One bit for each tip; the lowest is the base's. */
  bits: Uint32Array
  isFromAll: boolean
}

/**
 * Measures many tips against one base in one walk over their history, for a git that can only count for one at a time.
 * The walk ends where only commits are left that all tips and the base have. What `since` holds is not counted.
 */
export async function walkDistances(
  git: Git,
  options: Pick<GitRunOptions, 'cwd' | 'timeout' | 'cancellation'>,
  base: string,
  tips: readonly string[],
  since?: string,
): Promise<Map<string, Distance>> {
  const bitOf = new Map(tips.map((tip, index) => [tip, index + 1]))
  const everyBit = new Uint32Array((tips.length >>> 5) + 1).fill(-1)
  everyBit[everyBit.length - 1] = (2 << (tips.length & 31)) - 1
  const toReach = (bits: Uint32Array): Reach => ({ bits, isFromAll: bits.every((word, at) => word === everyBit[at]) })
  const fromNone = toReach(new Uint32Array(everyBit.length))

  function withBit(reach: Reach, bit: number): Reach {
    const bits = reach.bits.slice()
    bits[bit >>> 5]! |= 1 << (bit & 31)
    return toReach(bits)
  }

  function unite(one: Reach, other: Reach): Reach {
    if (one === other || one.isFromAll) return one
    const bits = one.bits.map((word, at) => word | other.bits[at]!)
    // Most lines that meet again come from the same tips.
    return bits.every((word, at) => word === other.bits[at]) ? other : toReach(bits)
  }

  const ahead = new Uint32Array(tips.length + 1)
  const behind = new Uint32Array(tips.length + 1)
  function count({ bits, isFromAll }: Reach, commits: number) {
    if (isFromAll) return
    const isInBase = (bits[0]! & 1) === 1
    const counts = isInBase ? behind : ahead
    for (let at = 0; at < bits.length; at++) {
      let rest = isInBase ? everyBit[at]! & ~bits[at]! : bits[at]!
      for (; rest !== 0; rest &= rest - 1) counts[at * 32 + 31 - Math.clz32(rest & -rest)]! += commits
    }
  }

  /** What reaches the parents that are still to come. */
  const pending = new Map<string, Reach>()
  let pendingApart = 0
  function setPending(commit: string, reach: Reach | undefined) {
    const before = pending.get(commit)
    if (before && !before.isFromAll) pendingApart--
    if (reach && !reach.isFromAll) pendingApart++
    if (reach) pending.set(commit, reach)
    else pending.delete(commit)
  }

  const output = git.stream(
    // Into a pipe git writes each commit by itself, unless told otherwise.
    { ...options, stdin: [base, ...tips, ...(since ? [`^${since}`] : []), ''].join('\n'), env: { GIT_FLUSH: '0' } },
    'rev-list',
    '--topo-order',
    '--parents',
    '--stdin',
  )
  let line = { reach: fromNone, commits: 0 }
  for await (const text of new AsyncIterableDelimiterIterator(output, '\n')) {
    const [commit = '', ...parents] = text.split(' ')
    let reach = pending.get(commit) ?? fromNone
    setPending(commit, undefined)
    const bit = bitOf.get(commit)
    if (bit !== undefined) reach = withBit(reach, bit)
    if (commit === base) reach = withBit(reach, 0)

    if (reach !== line.reach) {
      count(line.reach, line.commits)
      line = { reach, commits: 0 }
    }
    line.commits++
    for (const parent of parents) setPending(parent, unite(pending.get(parent) ?? reach, reach))
    if (pending.size > 0 && pendingApart === 0) break
  }
  count(line.reach, line.commits)
  return new Map(tips.map((tip, index) => [tip, { ahead: ahead[index + 1]!, behind: behind[index + 1]! }]))
}
