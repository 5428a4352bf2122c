import type { Git } from '#backend/git/process/git.ts'
import { diffReadConfigs } from '#backend/git/process/read-configs.ts'
import { literalPathspec } from '#backend/git/process/safe-arguments.ts'

/** The repository, and how long to read it. Names are read in Latin-1, so that each byte survives. */
export interface HistoryReads {
  git: Git
  cwd: string
  signal?: AbortSignal | undefined
  /** Git may fetch what a partial clone lacks, for which it needs credentials. */
  env?: NodeJS.ProcessEnv | undefined
}

export interface Commit {
  sha: string
  tree: string
  /** Seconds. */
  committedAt: number
  parents: readonly string[]
}

/** A pathspec for each would take longer than to look at every commit. */
const maxNamedPaths = 1000

export const runReads = ({ cwd, signal, env }: HistoryReads) =>
  ({ cwd, cancellation: signal, env, configs: diffReadConfigs, encoding: 'latin1', stdinEncoding: 'latin1' }) as const

const commitFormat = '--format=%m%H %T %ct %P'

function parseCommits(output: string): { own: Commit[]; boundary: Commit[] } {
  const lists = { own: [] as Commit[], boundary: [] as Commit[] }
  for (const [, mark, sha, tree, committedAt, parents] of output.matchAll(/^([<>-])(\w+) (\w+) (\d+) ?(.*)$/gm)) {
    const commit = { sha: sha!, tree: tree!, committedAt: Number(committedAt), parents: parents!.split(' ') }
    lists[mark === '-' ? 'boundary' : 'own'].push({ ...commit, parents: commit.parents.filter(Boolean) })
  }
  return lists
}

export interface OwnCommits {
  /** What the branch has and its target lacks. */
  own: readonly Commit[]
  /** The commits of both on which that builds: several where the branch has merged its target. */
  boundary: readonly Commit[]
  /** What all of them build on. */
  fork: string | undefined
}

/** The lists begin with the newest. */
export async function readOwnCommits(reads: HistoryReads, target: string, head: string): Promise<OwnCommits> {
  const run = async (...args: string[]) => (await reads.git.run(runReads(reads), ...args)).stdout
  const { own, boundary } = parseCommits(
    await run('rev-list', '--topo-order', '--boundary', commitFormat, `${target}..${head}`, '--'),
  )
  if (boundary.length < 2) return { own, boundary, fork: boundary[0]?.sha }
  // Git lists those in no order.
  const shas = boundary.map(({ sha }) => sha)
  const fork = (await run('merge-base', '--octopus', ...shas)).trim()
  const order = (await run('rev-list', '--topo-order', ...shas, '--not', fork, '--')).split('\n')
  const places = new Map(order.map((sha, at) => [sha, at]))
  const placeOf = ({ sha }: Commit) => places.get(sha) ?? Infinity
  return { own, boundary: boundary.toSorted((one, other) => placeOf(one) - placeOf(other)), fork }
}

/** The commits of the target since `fork` that touch any of the paths, the oldest first. */
export async function readTargetCommits(
  reads: HistoryReads,
  { target, fork, paths, limit }: { target: string; fork: string; paths: ReadonlySet<string>; limit: number },
): Promise<Commit[]> {
  const named = paths.size <= maxNamedPaths && ![...paths].some((path) => path.includes('\n'))
  const pathspecs = named ? ['--', ...[...paths].map((path) => literalPathspec(path))] : []
  const stdin = `${[target, `^${fork}`, ...pathspecs].join('\n')}\n`
  const options = ['--no-merges', '--full-history', '--topo-order', `--max-count=${limit}`, commitFormat, '--stdin']
  return parseCommits((await reads.git.run({ ...runReads(reads), stdin }, 'rev-list', ...options)).stdout).own.reverse()
}

const plainTree = ['diff-tree', '--stdin', '--root', '-r', '--no-renames']

/** The paths that each commit changes; none for a merge. */
export async function readPathLists(
  reads: HistoryReads,
  shas: readonly string[],
): Promise<ReadonlyMap<string, ReadonlySet<string>>> {
  const lists = new Map(shas.map((sha) => [sha, new Set<string>()]))
  if (shas.length === 0) return lists
  const args = [...plainTree, '-z', '--name-only', '--format=/%H']
  const { stdout } = await reads.git.run({ ...runReads(reads), stdin: `${shas.join('\n')}\n` }, ...args)
  let current: Set<string> | undefined
  // No path begins with the slash that marks a commit.
  for (const field of stdout.split('\0')) {
    if (field.startsWith('/')) current = lists.get(field.slice(1))
    else if (field) current?.add(current.size === 0 ? field.replace(/^\n/, '') : field)
  }
  return lists
}

/** The paths in which each of the trees differs from its counterpart. */
export async function readNetPaths(
  reads: HistoryReads,
  pairs: readonly (readonly [from: string, to: string])[],
): Promise<ReadonlySet<string>[]> {
  if (pairs.length === 0) return []
  const headers = pairs.map((pair) => `${pair.join(' ')}\n`)
  const run = { ...runReads(reads), stdin: headers.join('') }
  const { stdout } = await reads.git.run(run, ...plainTree, '-z', '--name-only')
  const lists: Set<string>[] = []
  for (let field of stdout.split('\0')) {
    // Those before may have had nothing to list.
    for (let header = headers[lists.length]; header && field.startsWith(header); header = headers[lists.length]) {
      lists.push(new Set())
      field = field.slice(header.length)
    }
    if (field) lists.at(-1)!.add(field)
  }
  return lists
}

/** What a commit changes in each file, without the places where it does. */
export type Change = ReadonlyMap<string, string>

const plainPatch = [...plainTree, '-p', '--full-index', '--no-ext-diff', '--no-textconv', '--format=/%H']

/** `reversed`: what would take them back. `context`: how many lines around each change belong to it. */
export async function readChanges(
  reads: HistoryReads,
  shas: readonly string[],
  { reversed = false, context = 3 } = {},
): Promise<ReadonlyMap<string, Change>> {
  const changes = new Map<string, Change>()
  if (shas.length === 0) return changes
  // Reversed, git also swaps the prefixes.
  const direction = reversed ? ['-R', '--src-prefix=b/', '--dst-prefix=a/'] : []
  const run = { ...runReads(reads), stdin: `${shas.join('\n')}\n`, env: { ...reads.env, GIT_DIFF_OPTS: undefined } }
  const { stdout } = await reads.git.run(run, ...plainPatch, `-U${context}`, ...direction)
  // A patch has a mark before each line of a file.
  for (const part of stdout.split(/^(?=\/\w+$)/m)) {
    const files = part.split(/^(?=diff --git )/m)
    const change = files.slice(1).map((file): [string, string] => {
      const end = file.indexOf('\n')
      const text = file.slice(end).replace(/^@@ .*$/gm, '@@')
      // Of a binary file, only the ids tell the content.
      const isText = !/^Binary files /m.test(text)
      return [file.slice(0, end), (isText ? text.replace(/^index .*\n/m, '') : text).replace(/\n+$/, '')]
    })
    changes.set(files[0]!.slice(1).trim(), new Map(change))
  }
  return changes
}
