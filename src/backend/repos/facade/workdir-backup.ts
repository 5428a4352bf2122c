import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import type { GitExecPort } from './run-git.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'

/** Files that git could track and doesn't. A nested repository is not one. */
export const listUntrackedFiles = async (
  port: GitExecPort,
  options?: Pick<NonNullable<Parameters<GitExecPort['exec']>[1]>, 'signal' | 'encoding'>,
): Promise<string[]> =>
  splitNul(await port.exec(['ls-files', '--others', '--exclude-standard', '-z'], options)).filter(
    (path) => !path.endsWith('/'),
  )

/** Names for the standard input of git, from a list that was read as Latin-1: not every name is UTF-8. */
export const latinNames = (paths: readonly string[]): Uint8Array =>
  Buffer.from(paths.map((path) => `${path}\0`).join(''), 'latin1')

/** A backup needs no name of the person, who may have told git none. */
export const backupAuthor = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Orvane'],
    [`GIT_${role}_EMAIL`, 'orvane@localhost'],
  ]),
)

/**
 * A stash commit with all changes, untracked files included. Index, working tree and stash list stay as they are. Fails
 * on conflicts, unless they are to be part of it.
 */
export async function createWorkdirBackup(
  port: GitExecPort,
  { signal, withConflicts }: { signal?: AbortSignal; withConflicts?: boolean } = {},
): Promise<string | undefined> {
  const reading = { signal, encoding: 'latin1' } as const
  const listUnstaged = async (filter: 'A' | 'D' | 'MT' | 'U') =>
    splitNul(await port.exec(['diff', '--name-only', `--diff-filter=${filter}`, '--no-renames', '-z'], reading))
  // Git stashes no file that is only announced with `add --intent-to-add`, and keeps one whose place a folder has taken.
  const [announced, deleted] = [await listUnstaged('A'), await listUnstaged('D')]
  // Git writes no tree with conflicts: the files are kept as they stand.
  const conflicted = withConflicts ? await listUnstaged('U') : []
  const untracked = [...(await listUntrackedFiles(port, reading)), ...announced]
  if (untracked.length + deleted.length + conflicted.length === 0)
    return (await port.exec(['stash', 'create'], { signal })).trim() || undefined

  const edited = await listUnstaged('MT')
  const gitDir = (await port.exec(['rev-parse', '--absolute-git-dir'], { signal })).trim()
  const index = join(tmpdir(), `capture-idx-${randomUUID()}`)
  try {
    await copyIndex(join(gitDir, 'index'), index)
    const run = async (args: readonly string[], stdin?: Uint8Array) =>
      (await port.exec(args, { signal, env: { ...backupAuthor, GIT_INDEX_FILE: index }, stdin })).trim()
    const update = (paths: readonly string[], ...how: string[]) =>
      run(['update-index', ...how, '-z', '--stdin'], latinNames(paths))
    // What follows is `stash create`, which fails where a link stands in a tracked folder's place.
    const commit = async (message: string, ...parents: string[]) =>
      run(['commit-tree', await run(['write-tree']), ...parents.flatMap((parent) => ['-p', parent]), '-m', message])
    // With `--remove`, a file that vanished meanwhile doesn't fail the whole backup; with `--replace`, nor does one that
    // stands where a tracked folder was.
    const add = (paths: readonly string[]) => update(paths, '--add', '--remove', '--replace')
    await add(conflicted)
    // Before the deleted files leave the index: what was staged of them is nowhere else.
    const staged = await commit('Index of a backup', 'HEAD')
    await update(deleted, '--force-remove')
    await add(untracked)
    await update(edited, '--remove')
    return await commit('Backup of uncommitted changes', 'HEAD', staged)
  } finally {
    await rm(index, { force: true }).catch(() => {})
  }
}
