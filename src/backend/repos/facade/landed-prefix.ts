import { isCancellation } from '#common/async/cancellation.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import type { GitExecPort } from './run-git.ts'
import { splitNul } from './untracked-in-the-way.ts'

interface ReadOptions {
  signal: AbortSignal | undefined
}

/** How many of a branch's oldest commits its target has already, so that they need not be replayed. */
export interface LandedPrefix {
  /** The last commit that landed. Where the target has reverted them, the one before all of the branch's. */
  prefixTip: string
  count: number
  total: number
  method: 'squash' | 'subject'
}

export type SquashMode = 'squash' | 'squash+subject'

const maxComparedCommits = 100

interface Commit {
  sha: string
  isMerge: boolean
  subject: string
  /** The same for commits that change the same files. */
  pathsKey: string
}

/** In a history with merges no commit ends a prefix, but what the target has reverted is found there, too. */
export async function detectLandedPrefix(
  port: GitExecPort,
  branch: string,
  target: string,
  mode: SquashMode,
  signal?: AbortSignal,
  head = branch,
): Promise<LandedPrefix | null> {
  refuseOptionLike(target, head)
  try {
    const [own, landed, mergeBase] = await Promise.all([
      readCommits(port, [`${target}..${head}`], { signal }),
      readCommits(port, [`--max-count=${maxComparedCommits}`, `${head}..${target}`], { signal }),
      port.exec(['merge-base', head, target], { signal }),
    ])
    const total = own.length
    const base = mergeBase.trim()
    const answer = (count: number, method: LandedPrefix['method']): LandedPrefix | null =>
      count > 0 && count < total ? { prefixTip: own[count - 1]!.sha, count, total, method } : null

    const traces = await findTraces(port, { own, landed, base }, { signal })
    // Left to itself, git would still leave out a commit that the target once had.
    if (isReverted(traces)) return { prefixTip: base, count: 0, total, method: 'squash' }
    if (own.some(({ isMerge }) => isMerge)) return null
    // The whole branch is no prefix.
    const squashed = traces.find(({ isReversal, length = total }) => !isReversal && length < total)
    const found = answer(squashed?.length ?? 0, 'squash')
    if (found || mode === 'squash') return found
    return answer(await countSameSubjects(port, own, target, head, { signal }), 'subject')
  } catch (err) {
    if (isCancellation(err)) throw err
    return null
  }
}

const keyOf = (paths: Iterable<string>): string => [...paths].sort().join('\0')

/** The oldest first. */
async function readCommits(port: GitExecPort, range: readonly string[], options: ReadOptions): Promise<Commit[]> {
  const log = await port.exec(['log', '--topo-order', '--reverse', '-z', '--format=%H %P%n%s', ...range, '--'], options)
  const commits = splitNul(log).map((entry) => {
    const [ids = '', subject = ''] = entry.split('\n', 2)
    const [sha = '', ...parents] = ids.trim().split(' ')
    return { sha, isMerge: parents.length > 1, subject, paths: new Set<string>() }
  })
  const changes = await port.exec(['diff-tree', '--stdin', '--root', '-r', '-z', '--no-renames', '--name-only'], {
    ...options,
    stdin: commits.map(({ sha }) => `${sha}\n`).join(''),
  })
  const bySha = new Map(commits.map((commit) => [commit.sha, commit]))
  let current: (typeof commits)[number] | undefined
  for (const word of splitNul(changes)) {
    const next = bySha.get(word)
    if (next) current = next
    else current?.paths.add(word)
  }
  return commits.map(({ paths, ...commit }) => ({ ...commit, pathsKey: keyOf(paths) }))
}

/** A commit of the target that makes or takes back the change of one commit of the branch, or of its oldest together. */
interface Trace {
  isReversal: boolean
  commit?: string
  /** How many of the oldest. */
  length?: number
}

/** What was reverted before it landed again is in the target. */
function isReverted(latestFirst: readonly Trace[]): boolean {
  const picked = new Set<string | undefined>()
  for (const { isReversal, commit, length } of latestFirst) {
    if (!isReversal && length) return false
    if (!isReversal) picked.add(commit)
    else if (!picked.has(commit)) return true
  }
  return false
}

/** The latest first. None before a prefix that was squashed: those have no say any more. */
async function findTraces(
  port: GitExecPort,
  { own, landed, base }: { own: readonly Commit[]; landed: readonly Commit[]; base: string },
  options: ReadOptions,
): Promise<Trace[]> {
  const touched = new Set<string>()
  const lengthsByPaths = new Map<string, number[]>()
  const plain = own.filter(({ isMerge }) => !isMerge)
  const prefixes = plain.length === own.length ? own : []
  for (const [at, { pathsKey }] of prefixes.entries()) {
    for (const path of pathsKey.split('\0')) if (path) touched.add(path)
    lengthsByPaths.getOrInsertComputed(keyOf(touched), () => []).unshift(at + 1)
  }
  const ownByPaths = Map.groupBy(plain, ({ pathsKey }) => pathsKey)
  const ownChanges = new Map<string, Promise<string | undefined>>()
  const readOwn = (from: string, to: string) =>
    ownChanges.getOrInsertComputed(`${from} ${to}`, () => readNormalDiff(port, from, to, options))
  const traces: Trace[] = []
  for (const { sha, pathsKey } of landed.toReversed()) {
    const [lengths = [], commits = []] = [lengthsByPaths.get(pathsKey), ownByPaths.get(pathsKey)]
    if (lengths.length + commits.length === 0) continue
    const change = await readNormalDiff(port, `${sha}^`, sha, options)
    const reversal = change && (await readNormalDiff(port, sha, `${sha}^`, options))
    if (!reversal) continue
    for (const { sha: commit } of commits) {
      const single = await readOwn(`${commit}^`, commit)
      if (single === change || single === reversal) traces.push({ isReversal: single === reversal, commit })
    }
    for (const length of lengths) {
      const prefix = await readOwn(base, own[length - 1]!.sha)
      if (prefix === change || prefix === reversal) traces.push({ isReversal: prefix === reversal, length })
      if (prefix === change && length < own.length) return traces
    }
  }
  return traces
}

/** The change without the places where it was made. Undefined when it can't be compared byte for byte. */
async function readNormalDiff(
  port: GitExecPort,
  from: string,
  to: string,
  options: ReadOptions,
): Promise<string | undefined> {
  const format =
    '--no-ext-diff --no-textconv --no-color --no-renames --binary --unified=3 --src-prefix=a/ --dst-prefix=b/'
  const diff = await port.exec(['diff', ...format.split(' '), from, to, '--'], options).catch((err: unknown) => {
    if (isCancellation(err)) throw err
  })
  if (!diff || diff.includes('\ufffd')) return undefined
  return diff.replace(/^index .*\n/gm, '').replace(/^@@ .*$/gm, '@@')
}

async function countSameSubjects(
  port: GitExecPort,
  own: readonly Commit[],
  target: string,
  head: string,
  options: ReadOptions,
): Promise<number> {
  const bySubject = Map.groupBy(own.slice(0, maxComparedCommits), ({ subject }) => subject)
  let count = 0
  for (const { subject, pathsKey } of await readCommits(port, [`${head}..${target}`], options)) {
    if (!bySubject.get(subject)?.some((commit) => commit.pathsKey === pathsKey)) break
    count++
  }
  return count
}
