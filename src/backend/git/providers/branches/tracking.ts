import { LruMap } from '#common/collections/lru-map.ts'
import { refReadConfigs } from '#backend/git/process/read-configs.ts'
import { parseTrackText } from '#backend/git/records/branch.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { getHistoryStamp } from '../refs/commit-answers.ts'
import { walkDistances } from '../commits/distance-walk.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'
import { getRefTip, type RefList } from '../refs/ref-list.ts'

const maxRememberedRepositories = 20
/** More would not fit into a command line everywhere. */
const maxNamedBranches = 100

interface Known {
  /** What the words hold for beside the commits. */
  history: string
  refs: RefList
  /** How far the two are apart, by the two commits that were compared. */
  words: ReadonlyMap<string, string>
}

/** A branch that stands at another commit than its upstream. */
interface BranchApart {
  name: string
  objectname: string
  upstream: string
  tip: string | undefined
}

/**
 * Makes what answers git's words for how far each branch is from its upstream, by the branch's full name. Git walks
 * through history for each branch that it is asked about, so it is asked only about those that moved.
 */
export function createTrackingReads({ git, cache, provider }: SubProviderContext) {
  const known = new LruMap<string, Known>(maxRememberedRepositories)

  /** A fetch moves the upstream of many branches at once. Where it only grew, one walk through what is new does for all. */
  async function followGrownUpstreams(
    cwd: string,
    apart: readonly BranchApart[],
    before: Known,
    cancellation?: AbortSignal,
  ) {
    const followed = new Map<string, string>()
    const moved = apart.flatMap(({ name, objectname, upstream, tip }) => {
      const oldTip = getRefTip(before.refs, upstream)
      const words = objectname === oldTip ? '' : before.words.get(`${objectname} ${oldTip}`)
      return !tip || !oldTip || words === undefined
        ? []
        : { name, objectname, tip, oldTip, behind: parseTrackText(words).state.behind }
    })
    for (const branches of Map.groupBy(moved, ({ oldTip, tip }) => `${oldTip} ${tip}`).values()) {
      const { oldTip, tip } = branches[0]!
      if (branches.length < 2 || !(await provider.commits.isAncestorOf(cwd, oldTip, tip, cancellation))) continue
      const tips = new Set(branches.map(({ objectname }) => objectname))
      const distances = await walkDistances(git, { cwd, cancellation }, tip, [...tips], oldTip)
      for (const { name, objectname, behind } of branches) {
        const since = distances.get(objectname)!
        followed.set(name, `[ahead ${since.ahead}, behind ${behind + since.behind}]`)
      }
    }
    return followed
  }

  return async (cwd: string, refs: RefList, cancellation?: AbortSignal): Promise<ReadonlyMap<string, string>> => {
    const apart = refs.flatMap(({ name, objectname, upstream }): BranchApart[] => {
      const tip = upstream && getRefTip(refs, upstream)
      return !upstream || tip === objectname ? [] : [{ name, objectname, upstream, tip }]
    })
    if (apart.length === 0) return new Map()
    const commitsOf = ({ objectname, upstream, tip }: BranchApart) => {
      // An upstream elsewhere may appear without a change of this list.
      const isListed = tip !== undefined || [headsPrefix, remotesPrefix].some((prefix) => upstream.startsWith(prefix))
      return isListed ? `${objectname} ${tip}` : undefined
    }

    const commonPath = cache.getCommonPath(cwd)
    const history = await getHistoryStamp({ provider, repoPath: cwd }, refs)
    const held = known.get(commonPath)
    const before = held?.history === history ? held : undefined
    const words = new Map<string, string>()
    for (const branch of apart) {
      const text = before?.words.get(commitsOf(branch) ?? '')
      if (text) words.set(branch.name, text)
    }
    const listMissing = () => apart.filter(({ name }) => !words.has(name))

    if (before) {
      const followed = await followGrownUpstreams(cwd, listMissing(), before, cancellation).catch(
        goOnWithout('the short way to the distances from upstreams'),
      )
      for (const [name, text] of followed ?? []) words.set(name, text)
    }
    const asked = listMissing().map(({ name }) => name)
    if (asked.length > 0) {
      const selection = asked.length > maxNamedBranches ? [headsPrefix] : asked
      const args = ['for-each-ref', '--format=%(refname)%09%(upstream:track)', ...selection]
      const { stdout } = await git.run({ cwd, cancellation, configs: refReadConfigs }, ...args)
      for (const [, name, text] of stdout.matchAll(/^(.+)\t(.+)$/gm)) words.set(name!, text!)
    }
    // A branch that moved meanwhile was measured at another commit than the list says.
    const list = cache.refs.peek(commonPath)
    if (typeof list === 'object' && list.value === refs) {
      const pairs = apart.flatMap((branch) => {
        const [commits, text] = [commitsOf(branch), words.get(branch.name)]
        return commits && text ? [[commits, text] as const] : []
      })
      known.set(commonPath, { history, refs, words: new Map(pairs) })
    }
    return words
  }
}
