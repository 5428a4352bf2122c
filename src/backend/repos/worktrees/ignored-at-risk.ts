import { createHash } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { degradeTo } from '#backend/git/providers/degrade.ts'
import { runGit } from '../facade/run-git.ts'
import { splitNul } from '../facade/untracked-in-the-way.ts'
import { findRepositoriesWithin } from '../files/repositories-within.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { exists } from './worktree-folder.ts'

/** Larger files come from a build or a download. */
const maxWrittenBytes = 1024 * 1024
/** Programs keep their own settings and caches there. */
const dotFolder = /(?:^|\/)\.[^/]+\//
/** Text that programs write, and write again when it is gone. */
const rewritten = /\.(?:log|tsbuildinfo|map|pid|d|aux|toc|out)\b|[-.]lock\b|cache|coverage/i

/**
 * Git deletes what it ignores unasked. That may be a repository that somebody has cloned into an ignored folder, or a file
 * that somebody wrote, such as local settings.
 */
export async function listIgnoredAtRisk(
  lib: GitLibrary,
  repo: RepositoryHandle,
  path: string,
): Promise<{ repositories: string[]; files: string[] } | undefined> {
  try {
    const list = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z']
    const ignored = splitNul((await runGit(lib, path, list)).stdout)
    const folders = ignored.filter((entry) => entry.endsWith('/') && basename(entry) !== 'node_modules')
    const found = await Promise.all(folders.map((folder) => findRepositoriesWithin(join(path, folder))))
    const repositories: string[] = []
    for (const repository of found.flat()) if (await holdsOwnWork(lib, repository)) repositories.push(repository)

    const main = lib.provider.cache.getCommonPath(repo.path)
    const files: string[] = []
    for (const file of ignored) if (await isWrittenOnlyHere(lib, path, main, file)) files.push(file)
    return { repositories, files }
  } catch (err) {
    return degradeTo(undefined, 'listIgnoredAtRisk')(err)
  }
}

async function isWrittenOnlyHere(lib: GitLibrary, path: string, main: string, file: string): Promise<boolean> {
  if (file.endsWith('/') || dotFolder.test(file) || rewritten.test(basename(file))) return false
  const read = (folder: string) =>
    readOutsideFile(join(folder, file), { maxBytes: maxWrittenBytes }).catch(() => undefined)
  const content = await read(path)
  if (!content?.length || content.includes(0)) return false
  const isCompiled = /\.jsx?$/.test(file) && (await exists(join(path, file.replace(/\.js(x?)$/, '.ts$1'))))
  if (isCompiled || (await read(main))?.equals(content)) return false
  // Also a copy of a committed file, as of an example of the settings.
  const blob = createHash('sha1').update(`blob ${content.length}\0`).update(content).digest('hex')
  return (
    (await runGit(lib, path, ['cat-file', '-e', blob], { errors: 'ignore', env: { GIT_NO_LAZY_FETCH: '1' } }))
      .exitCode !== 0
  )
}

async function holdsOwnWork(lib: GitLibrary, repository: string): Promise<boolean> {
  // Named, because git would take the repository above for one that it can't read.
  const read = async (...args: string[]) =>
    (await runGit(lib, repository, ['--git-dir=.git', '--work-tree=.', ...args])).stdout !== ''
  // A worktree leaves its commits where they are, unless they are on no branch.
  const isWorktree = (await lstat(join(repository, '.git'))).isFile()
  const elsewhere = isWorktree ? ['HEAD', '--not', '--branches'] : ['--all', '--not']
  return (
    (await read('status', '--porcelain', '--untracked-files=normal')) ||
    (await read('rev-list', '-n1', ...elsewhere, '--remotes', '--tags'))
  )
}
