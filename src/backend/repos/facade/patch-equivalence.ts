/*
 * Looks for base commits that make the same change as a branch's commit, or as the whole branch.
 * Cheap tests come first: commits are narrowed down by the paths they touch, and only those with a
 * fitting set of paths get a patch id. Too many paths or commits, and failures of git, give the
 * empty answer, so a caller can't tell "no copy" from "not found out".
 */
import { isUtf8 } from 'node:buffer'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isFullSha } from '#common/git/revisions.ts'
import { literalPathspec } from '#backend/git/process/safe-arguments.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { runGit } from './run-git.ts'

export interface Equivalence {
  /** One commit of the base is the whole branch, squashed. */
  whole: boolean
  /** The own commits of which the base has a copy. */
  commits: ReadonlySet<string>
}

interface Comparison {
  base: string
  forkPoint: string
  head: string
  /** The commits with one parent. */
  ownCommits: readonly string[]
}

const timeLimitMs = 10_000
/** The paths must fit one command line, each with its pathspec magic. */
const maxPathBytes = 12_000
const maxTargetCommits = 2000
const nothing: Equivalence = { whole: false, commits: new Set() }

/** Finds a branch's changes in the base by patch id, which also works after the base changed those lines again. */
export async function findEquivalentCommits(
  lib: GitLibrary,
  cwd: string,
  comparison: Comparison,
  signal: AbortSignal,
): Promise<Equivalence> {
  try {
    return await compare(lib, cwd, comparison, AbortSignal.any([signal, AbortSignal.timeout(timeLimitMs)]))
  } catch {
    // Asks the caller's signal, not the combined one: a cancelled caller gets an error, while
    // running out of the time limit here just means that nothing was found.
    throwIfCancelled(signal)
    return nothing
  }
}

/**
 * Sorted, so that equal sets of paths give equal keys. A path can't contain the NUL that joins
 * them.
 */
const keyOf = (paths: readonly string[] = []): string => paths.toSorted().join('\0')

async function compare(
  lib: GitLibrary,
  cwd: string,
  { base, forkPoint, head, ownCommits }: Comparison,
  signal: AbortSignal,
): Promise<Equivalence> {
  async function readFields(args: string[], stdin?: string): Promise<string[]> {
    const { stdout } = await runGit(lib, cwd, args, { encoding: 'buffer', stdin, signal })
    // Decoding would replace invalid bytes, and two different paths could become the same.
    if (!isUtf8(stdout)) throw new Error('A path is not valid UTF-8')
    // Each field ends with NUL, so the last piece is empty: `a\0b\0` splits into `a`, `b` and an
    // empty string.
    return stdout.toString().split('\0').slice(0, -1)
  }

  /** A commit that changed none of the paths is left out. No path begins with the slash that marks a commit. */
  async function readPathLists(shas: readonly string[], paths: readonly string[] = []): Promise<Map<string, string[]>> {
    const args = [
      'diff-tree',
      '--stdin',
      '--root',
      '-r',
      '-z',
      '--name-only',
      '--no-renames',
      '--format=/%H',
      '--',
      ...paths.map(literalPathspec),
    ]
    const lists = new Map<string, string[]>()
    let current: string[] | undefined
    // Without commits git isn't started. The first path after a commit's mark can carry a line
    // break from git's formatting, which is taken off.
    for (const field of shas.length > 0 ? await readFields(args, `${shas.join('\n')}\n`) : []) {
      if (field.startsWith('/')) lists.set(field.slice(1), (current = []))
      else current?.push(current.length === 0 ? field.replace(/^\n/, '') : field)
    }
    if (!new Set(shas).isSupersetOf(lists)) throw new Error('Git listed a commit that was not asked for')
    return lists
  }

  const [netPaths, ownPaths] = await Promise.all([
    readFields(['diff-tree', '-r', '-z', '--name-only', '--no-renames', forkPoint, head]),
    readPathLists(ownCommits),
  ])
  // A file that the branch changed and then restored is missing from the net paths, but its
  // commits still need it.
  const paths = [...new Set([netPaths, ...ownPaths.values()].flat())]
  if (paths.length === 0 || Buffer.byteLength(paths.join('\0')) >= maxPathBytes) return nothing

  // Full history keeps git from skipping side branches whose result was the same. One commit more
  // than the maximum is asked for, since 2001 lines show that the list was cut, and 2000 that it
  // is complete.
  const listing = [
    'rev-list',
    '--no-merges',
    '--full-history',
    `--max-count=${maxTargetCommits + 1}`,
    `${forkPoint}..${base}`,
    '--',
    ...paths.map(literalPathspec),
  ]
  const touching = (await runGit(lib, cwd, listing, { signal })).stdout.split('\n').filter(Boolean)
  if (touching.length > maxTargetCommits || !touching.every(isFullSha)) return nothing

  const netKey = keyOf(netPaths)
  const wantedKeys = new Set([netKey, ...ownPaths.values().map((list) => keyOf(list))])
  // Lists hold only the branch's paths. If its three commits change `a`, `b` and `c`, a base
  // commit with `a` and `x` counts as `a` and stays, while one with `a` and `b` fits neither a
  // commit nor the whole and goes.
  const candidates = [...(await readPathLists(touching, paths))].filter(([, list]) => wantedKeys.has(keyOf(list)))
  if (candidates.length === 0) return nothing

  const { commits } = lib.forRepo(cwd)
  const options = { paths, verbatim: true }
  // Own commits whose paths no candidate shares can't have a copy, so they are spared the patch
  // id, and so is the whole branch.
  const candidateKeys = new Set(candidates.map(([, list]) => keyOf(list)))
  const [candidateIds, wholeId, ownIds] = await Promise.all([
    commits.getCommitPatchIds(
      candidates.map(([sha]) => sha),
      options,
      signal,
    ),
    candidateKeys.has(netKey) ? commits.getDiffPatchId(forkPoint, head, options, signal) : undefined,
    commits.getCommitPatchIds(
      ownCommits.filter((sha) => candidateKeys.has(keyOf(ownPaths.get(sha)))),
      options,
      signal,
    ),
  ])
  const landedIds = new Set(candidateIds?.values())
  return {
    whole: wholeId !== undefined && landedIds.has(wholeId),
    commits: new Set([...(ownIds ?? [])].filter(([, id]) => landedIds.has(id)).map(([sha]) => sha)),
  }
}
