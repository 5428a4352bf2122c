import { lstat, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { LargeRemains } from '#common/git/deletion-guard.ts'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { runGit } from '../facade/run-git.ts'
import { findRepositoriesWithin } from '../files/repositories-within.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { CheckoutFiles } from './checkout-files.ts'
import { markFiles } from './file-marks.ts'
import { isMadeFile, isMadeFolder } from './removed/surely-reproducible.ts'

/** Smaller remains are not worth a decision. */
const largeBytes = 200 * 1024 * 1024
const measuringMs = 300

export interface IgnoredFiles {
  /** Repositories that somebody has cloned into an ignored folder, with the work that only they hold. */
  repositories: Map<string, string>
  /** Paths that can't be read. They may hold anything, whether git ignores them or they are only new. */
  unreadable: string[]
  /** What nobody can surely have again. The names of folders end with a slash. */
  onlyHere: string[]
}

/** What git ignores, and so would delete unasked. */
export async function sortIgnoredFiles(
  lib: GitLibrary,
  path: string,
  { ignored, unreadable: unopened }: Pick<CheckoutFiles, 'ignored' | 'unreadable'>,
): Promise<IgnoredFiles> {
  const unreadable = [...unopened]
  const folders = ignored.filter((entry) => entry.endsWith('/') && basename(entry) !== 'node_modules')
  const found = await Promise.all(
    folders.map((folder) =>
      findRepositoriesWithin(join(path, folder)).catch(() => {
        unreadable.push(folder)
        return []
      }),
    ),
  )
  const repositories = new Map<string, string>()
  for (const repository of found.flat()) {
    const work = await readOwnWork(lib, repository)
    if (work) repositories.set(repository, work)
  }
  return { repositories, unreadable, onlyHere: await withoutMade(path, ignored) }
}

async function withoutMade(path: string, ignored: readonly string[]): Promise<string[]> {
  const kept = await Promise.all(
    ignored.map(async (entry) => {
      if (!entry.endsWith('/')) return isMadeFile(basename(entry)) ? [] : [entry]
      const within = await readdir(join(path, entry)).catch(() => undefined)
      return within && (within.length === 0 || isMadeFolder(basename(entry), within)) ? [] : [entry]
    }),
  )
  return kept.flat()
}

/**
 * Measures the files that would take up much space for as long as they are kept, such as data sets and models. Reads no
 * content.
 */
export async function measureLarge(path: string, entries: readonly string[]): Promise<LargeRemains | undefined> {
  const until = performance.now() + measuringMs
  let skipped = 0
  async function measure(place: string): Promise<number> {
    if (performance.now() > until) {
      skipped++
      return 0
    }
    const stats = await lstat(place).catch(() => undefined)
    if (!stats?.isDirectory()) return stats?.size ?? 0
    const within = await readdir(place).catch((): string[] => [])
    if (isMadeFolder(basename(place), within)) return 0
    let bytes = 0
    for (const name of within) bytes += await measure(join(place, name))
    return bytes
  }
  const sizes: { name: string; bytes: number }[] = []
  for (const name of entries) sizes.push({ name, bytes: await measure(join(path, name)) })
  const bytes = sizes.reduce((sum, each) => sum + each.bytes, 0)
  if (bytes < largeBytes) return undefined
  const largest = sizes.toSorted((one, other) => other.bytes - one.bytes)
  return {
    names: largest.filter((each) => each.bytes >= bytes / 10).map(({ name }) => name),
    bytes,
    ...(skipped > 0 && { isAtLeast: true }),
  }
}

/** Describes what a repository that goes with the worktree around it holds alone. Empty when that is nothing. */
export async function readOwnWork(lib: GitLibrary, repository: string): Promise<string> {
  // Named, because git would take the repository above for one that it can't read.
  const read = async (...args: string[]) =>
    (await runGit(lib, repository, ['--git-dir=.git', '--work-tree=.', ...args], { encoding: 'latin1' })).stdout
  // A worktree leaves its commits where they are, unless they are on no branch.
  const isWorktree = (await resolveGitDirUris(repository))?.commonUri !== undefined
  const elsewhere = isWorktree ? ['HEAD', '--not', '--branches'] : ['--all', '--not']
  const changed = await read('status', '--porcelain', '-z', '--no-renames', '--untracked-files=all')
  const commit = await read('rev-list', '-n1', ...elsewhere, '--remotes', '--tags')
  if (!changed) return commit
  const files = new Map(splitNul(changed).map((line) => [line.slice(3), undefined]))
  return JSON.stringify([commit, await markFiles(repository, files, 20)])
}
