import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { chunkByStringLength } from '#common/collections/iterators.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { isUnreadableName, pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import { GitCommandError } from '../errors/git-command-error.ts'
import { untrackedInTheWay } from '../errors/reason-mappings.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { createGitExecPort } from './run-git.ts'

export const splitNul = (output: string) => output.split('\0').filter(Boolean)

/** For a name that git's output doesn't tell in full. Other names fit it too. */
const toPattern = (path: string) => `:(glob)${path.replace(/[\\*?[]/g, String.raw`\$&`).replace(/\uFFFD+/g, '*')}`
const patternsLength = 20_000

/**
 * Git overwrites an ignored file, such as one with local settings, where a commit brings a file of its name. Answers the
 * first untracked file that stands where one of `added` is to come, or the repository that it lies in. The person has
 * given up those in `given`.
 */
export async function findUntrackedInTheWay(
  exec: (args: readonly string[]) => Promise<string>,
  added: readonly string[],
  given: ReadonlySet<string> = new Set(),
): Promise<string | undefined> {
  if (added.length === 0) return undefined
  const root = (await exec(['rev-parse', '--show-toplevel'])).trim()
  const above = new Set(added.flatMap((path) => [...ancestorsOf(path)])).difference(new Set(added))
  const statsOf = (...path: string[]) => lstat(join(root, ...path)).catch(() => undefined)
  const found = await Promise.all([
    ...added.map(async (path) => ((await statsOf(path)) ? [path] : [])),
    ...[...above].map(async (path) => ((await statsOf(path))?.isDirectory() === false ? [path] : [])),
  ])
  // Of a repository within this one, git lists the folder, and only where no file of it is asked for beside.
  const repositories = await Promise.all([...above].map(async (path) => ((await statsOf(path, '.git')) ? [path] : [])))
  const listOthers = async (pathspecs: readonly string[]) =>
    splitNul(await exec(['ls-files', '--others', '-z', '--', ...pathspecs]))
  for (const pathspecs of [found, repositories].flatMap((each) => pathspecBatches(each.flat()))) {
    const inTheWay = (await listOthers(pathspecs)).find((path) => !given.has(path))
    if (inTheWay !== undefined) return inTheWay
  }
  const unreadable = new Set(added.filter((path) => isUnreadableName(path) && !given.has(path)))
  for (const pathspecs of chunkByStringLength([...unreadable].map(toPattern), patternsLength)) {
    const inTheWay = (await listOthers(pathspecs)).find((path) => unreadable.has(path))
    if (inTheWay !== undefined) return inTheWay
  }
  return undefined
}

/** A merge brings only what the other side has changed since the histories parted; the others, all that it has. */
export async function assertSparesUntracked(
  lib: GitLibrary,
  repo: RepositoryHandle,
  ref: string,
  how: 'merge' | 'rebase' | 'checkout',
  /** Commits that a rebase replays beside the branch's own. */
  replayed: readonly string[] = [],
): Promise<void> {
  const port = createGitExecPort(lib, repo.path)
  // Histories that can't be compared are refused by git itself, which says why.
  const exec = (...args: string[]) => port.exec(args).catch(() => '')
  const list = async (filter: string, range: string, command = ['diff']) =>
    splitNul(await exec(...command, '--name-only', '--no-renames', `--diff-filter=${filter}`, '-z', range, '--'))
  let added = await list('A', `HEAD..${ref}`)
  if (how === 'merge') {
    const changed = new Set(await list('d', `HEAD...${ref}`))
    added = added.filter((path) => changed.has(path))
  }
  if (how === 'rebase') {
    // Each of the branch's commits is replayed into the folder, also with a file that a later one no longer tracks.
    const log = ['log', '--no-show-signature', '--format=']
    const listOwn = async (filter: string) => new Set(await list(filter, `${ref}..HEAD`, log))
    added.push(...(await listOwn('D')).intersection(await listOwn('d')))
    for (const commit of replayed) added.push(...(await list('A', `${commit}^!`)))
  }
  if (added.length === 0) return
  // Git touches no file when all commits lie on top of the ref already, one after another.
  const isInPlace = async () =>
    !(await exec('rev-list', '-n1', `HEAD..${ref}`, '--')) &&
    !(await exec('rev-list', '-n1', '--merges', `${ref}..HEAD`, '--'))
  if (how === 'rebase' && (await isInPlace())) return
  const path = await findUntrackedInTheWay((args) => port.exec(args), added)
  if (path !== undefined) throw new GitCommandError('LOCAL_CHANGES', untrackedInTheWay(path))
}
