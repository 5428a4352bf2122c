import { isCancellation } from '#common/async/cancellation.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'

/** How many of a branch's oldest commits its target has already, so that they need not be replayed. */
export interface LandedPrefix {
  /** The last commit that landed. */
  prefixTip: string
  count: number
  total: number
  method: 'squash' | 'subject'
}

export type SquashMode = 'squash' | 'squash+subject'

const maxComparedCommits = 100

/** Null also where the whole branch has landed. */
export async function detectLandedPrefix(
  port: SyncGitPort,
  branch: string,
  target: string,
  mode: SquashMode,
  signal?: AbortSignal,
  head = branch,
): Promise<LandedPrefix | null> {
  refuseOptionLike(target, head)
  try {
    const [own, squashed] = await Promise.all([
      listCommits(port, ['--reverse', `${target}..${head}`], signal),
      port.findSquashed(head, target, { signal }),
    ])
    const total = own.length
    const answer = (count: number, method: LandedPrefix['method']): LandedPrefix | null =>
      count > 0 && count < total ? { prefixTip: own[count - 1]!.sha, count, total, method } : null

    const found = answer(own.findIndex(({ sha }) => sha === squashed) + 1, 'squash')
    if (found || mode === 'squash') return found
    return answer(await countSameSubjects(port, own, `${head}..${target}`, signal), 'subject')
  } catch (err) {
    if (isCancellation(err)) throw err
    return null
  }
}

interface Commit {
  sha: string
  subject: string
}

async function listCommits(port: SyncGitPort, range: readonly string[], signal?: AbortSignal): Promise<Commit[]> {
  const log = await port.exec(['log', '--topo-order', '-z', '--format=%H %s', ...range, '--'], { signal })
  return splitNul(log).map((line) => {
    const end = line.indexOf(' ')
    return { sha: line.slice(0, end), subject: line.slice(end + 1) }
  })
}

/** From the target's oldest on, those of which the branch has one that is called the same and changes the same files. */
async function countSameSubjects(
  port: SyncGitPort,
  own: readonly Commit[],
  range: string,
  signal: AbortSignal | undefined,
): Promise<number> {
  const readPaths = async ({ sha }: Commit) => {
    const args = ['diff-tree', '--root', '-r', '-z', '--no-commit-id', '--no-renames', '--name-only', sha]
    return (await port.exec(args, { signal })) || undefined
  }
  const bySubject = Map.groupBy(own.slice(0, maxComparedCommits), ({ subject }) => subject)
  let count = 0
  for (const commit of await listCommits(port, ['--reverse', range], signal)) {
    const paths = await readPaths(commit)
    const namesakes = await Promise.all((bySubject.get(commit.subject) ?? []).map(readPaths))
    if (!paths || !namesakes.includes(paths)) break
    count++
  }
  return count
}
