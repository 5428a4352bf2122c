import { LruMap } from '#common/collections/lru-map.ts'
import { refReadConfigs } from '#backend/git/process/read-configs.ts'
import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { getShallowStamp } from '../bases/question.ts'
import type { SubProviderContext } from '../context.ts'
import { getRefTip, summarizeRefList, type RefList } from '../refs/ref-list.ts'

const maxRememberedRepositories = 20
/** More would not fit into a command line everywhere. */
const maxNamedBranches = 100

/**
 * Makes what answers git's words for how far each branch is from its upstream, by the branch's full name. Git walks
 * through history for each branch that it is asked about, so it is asked only about those that moved.
 */
export function createTrackingReads({ git, cache, provider }: SubProviderContext) {
  /** By the two commits that were compared. */
  const known = new LruMap<string, { history: string; words: ReadonlyMap<string, string> }>(maxRememberedRepositories)

  return async (cwd: string, refs: RefList, cancellation?: AbortSignal): Promise<ReadonlyMap<string, string>> => {
    const apart = refs.flatMap(({ name, objectname, upstream }) => {
      const tip = upstream && getRefTip(refs, upstream)
      if (!upstream || tip === objectname) return []
      // An upstream elsewhere may appear without a change of this list.
      const isListed = tip !== undefined || [headsPrefix, remotesPrefix].some((prefix) => upstream.startsWith(prefix))
      return { name, commits: isListed ? `${objectname} ${tip}` : undefined }
    })
    if (apart.length === 0) return new Map()

    const commonPath = cache.getCommonPath(cwd)
    const history = `${summarizeRefList(refs).replaced}\0${await getShallowStamp({ provider, repoPath: cwd })}`
    const before = known.get(commonPath)
    const remembered = before?.history === history ? before.words : undefined
    const words = new Map<string, string>()
    for (const { name, commits } of apart) {
      const text = commits && remembered?.get(commits)
      if (text) words.set(name, text)
    }

    const asked = apart.filter(({ name }) => !words.has(name)).map(({ name }) => name)
    if (asked.length > 0) {
      const selection = asked.length > maxNamedBranches ? [headsPrefix] : asked
      const args = ['for-each-ref', '--format=%(refname)%09%(upstream:track)', ...selection]
      const { stdout } = await git.run({ cwd, cancellation, configs: refReadConfigs }, ...args)
      for (const [, name, text] of stdout.matchAll(/^(.+)\t(.+)$/gm)) words.set(name!, text!)
    }
    // A branch that moved meanwhile was measured at another commit than the list says.
    const held = cache.refs.peek(commonPath)
    if (typeof held === 'object' && held.value === refs) {
      const pairs = apart.flatMap(({ name, commits }) => {
        const text = words.get(name)
        return commits && text ? [[commits, text] as const] : []
      })
      known.set(commonPath, { history, words: new Map(pairs) })
    }
    return words
  }
}
