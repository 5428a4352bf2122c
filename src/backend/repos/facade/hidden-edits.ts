import { lstatSync } from 'node:fs'
import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import { goOnWithout } from '#backend/git/providers/failed-reads.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from './run-git.ts'

/**
 * Edits to files marked `assume-unchanged` or `skip-worktree` show in no status. An index without the marks shows them. A
 * sparse checkout marks the files that it leaves out, so one that is missing is no edit.
 */
export async function listHiddenEdits(
  lib: GitLibrary,
  { path, staging }: RepositoryHandle,
  marks = 'a-zS',
): Promise<string[]> {
  const { stdout } = await runGit(lib, path, ['ls-files', '-v', '--stage', '-z'])
  const marked = stdout.match(new RegExp(String.raw`(?<=(?:^|\0)[${marks}] )[^\0]+\0`, 'g'))
  if (!marked) return []
  await using index = await staging.createTemporaryIndex('empty')
  const { env } = index
  await runGit(lib, path, ['update-index', '-z', '--index-info'], { env, stdin: marked.join('') })
  const edits = await runGit(lib, path, ['diff', '--name-only', '--diff-filter=d', '--no-renames', '-z'], { env })
  return edits.stdout.split('\0').filter(Boolean)
}

/**
 * For work that resets files. Git then writes a file that is only marked `assume-unchanged` anew, whatever was edited there, and
 * leaves one alone that is marked `skip-worktree`.
 */
export async function sparingHiddenEdits<Result>(
  lib: GitLibrary,
  repo: RepositoryHandle,
  work: () => Promise<Result>,
): Promise<Result> {
  const edits = await listHiddenEdits(lib, repo, 'a-rt-z')
  if (edits.length === 0) return work()
  const stdin = edits.map((path) => `${path}\0`).join('')
  const mark = (how: string) => runGit(lib, repo.path, ['update-index', how, '-z', '--stdin'], { stdin })
  const isSparse = parseGitBoolean(await repo.config.getConfig('core.sparseCheckout'))
  // Git leaves submodules alone.
  const isFile = (path: string) => lstatSync(join(repo.path, path), { throwIfNoEntry: false })?.isDirectory() === false
  const files = edits.filter(isFile)
  const copies = isSparse ? await copyFiles(repo.path, files) : undefined
  await mark('--skip-worktree')
  try {
    return await work()
  } finally {
    await mark('--no-skip-worktree').catch(goOnWithout('the mark of hidden edits'))
    // A sparse checkout leaves out files by its own rules, and takes the mark away from all others.
    if (copies) {
      const left = new Set(await listHiddenEdits(lib, repo, 'a-rt-z'))
      await copies.giveBack(files.filter((path) => !left.has(path)))
    }
  }
}

/** The copies go once they are given back. */
async function copyFiles(root: string, paths: readonly string[]) {
  const folder = await mkdtemp(join(tmpdir(), 'orvane-edits-'))
  const copy = async (from: string, to: string, path: string) => {
    await mkdir(dirname(join(to, path)), { recursive: true })
    await cp(join(from, path), join(to, path), { force: true, verbatimSymlinks: true })
  }
  await Promise.all(paths.map((path) => copy(root, folder, path)))
  return {
    async giveBack(lost: readonly string[]): Promise<void> {
      await Promise.all(lost.map((path) => copy(folder, root, path)))
      await rm(folder, { recursive: true, force: true })
    },
  }
}
