import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { currentBranchOf, resolveRef, splitNul, type OpOptions } from './git-port.ts'

export interface WorkspaceCapture {
  headSha: string
  /** Null when detached. */
  headBranch: string | null
  workdirClean: boolean
  /** Of a tree that wasn't clean. Nothing holds the commit but whoever stores its id in a ref. */
  workdirBackupSha?: string
}

export async function captureWorkspace(port: SyncGitPort, { signal }: OpOptions = {}): Promise<WorkspaceCapture> {
  throwIfCancelled(signal)
  const headSha = await resolveRef(port, 'HEAD', { signal })
  const headBranch = await currentBranchOf(port, { signal })
  const workdirClean = await isWorkdirClean(port, { signal })
  const workdirBackupSha = workdirClean ? undefined : await createWorkdirBackup(port, signal)
  return { headSha, headBranch, workdirClean, ...(workdirBackupSha && { workdirBackupSha }) }
}

/** Untracked files count also where the person has git leave them out. */
export const isWorkdirClean = async (port: SyncGitPort, options?: OpOptions): Promise<boolean> =>
  (await port.exec(['status', '--porcelain', '--untracked-files=normal'], options)).trim() === ''

/** Files that git could track and doesn't. A nested repository is not one. */
export const listUntrackedFiles = async (port: SyncGitPort, options?: OpOptions): Promise<string[]> =>
  splitNul(await port.exec(['ls-files', '--others', '--exclude-standard', '-z'], options)).filter(
    (path) => !path.endsWith('/'),
  )

/** A backup needs no name of the person, who may have told git none. */
const backupAuthor = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((role) => [
    [`GIT_${role}_NAME`, 'Orvane'],
    [`GIT_${role}_EMAIL`, 'orvane@localhost'],
  ]),
)

/** A stash commit with all changes, untracked files included. Index, working tree and stash list stay as they are. */
export async function createWorkdirBackup(port: SyncGitPort, signal?: AbortSignal): Promise<string | undefined> {
  const listUnstaged = async (filter: 'A' | 'D' | 'MT') =>
    splitNul(await port.exec(['diff', '--name-only', `--diff-filter=${filter}`, '--no-renames', '-z'], { signal }))
  // Git stashes no file that is only announced with `add --intent-to-add`, and keeps one whose place a folder has taken.
  const [announced, deleted] = [await listUnstaged('A'), await listUnstaged('D')]
  const untracked = [...(await listUntrackedFiles(port, { signal })), ...announced]
  if (untracked.length + deleted.length === 0)
    return (await port.exec(['stash', 'create'], { signal })).trim() || undefined

  const edited = await listUnstaged('MT')
  const gitDir = (await port.exec(['rev-parse', '--absolute-git-dir'], { signal })).trim()
  const index = join(tmpdir(), `capture-idx-${randomUUID()}`)
  try {
    await copyIndex(join(gitDir, 'index'), index)
    const run = async (args: readonly string[], stdin?: string) =>
      (await port.exec(args, { signal, env: { ...backupAuthor, GIT_INDEX_FILE: index }, stdin })).trim()
    const update = (paths: readonly string[], ...how: string[]) =>
      run(['update-index', ...how, '-z', '--stdin'], paths.map((path) => `${path}\0`).join(''))
    await update(deleted, '--force-remove')
    // With `--remove`, a file that vanished meanwhile doesn't fail the whole backup; with `--replace`, nor does one that
    // stands where a tracked folder was.
    await update(untracked, '--add', '--remove', '--replace')
    // What follows is `stash create`, which fails where a link stands in a tracked folder's place.
    const commit = async (message: string, ...parents: string[]) =>
      run(['commit-tree', await run(['write-tree']), ...parents.flatMap((parent) => ['-p', parent]), '-m', message])
    const staged = await commit('Index of a backup', 'HEAD')
    await update(edited, '--remove')
    return await commit('Backup of uncommitted changes', 'HEAD', staged)
  } finally {
    await rm(index, { force: true }).catch(() => {})
  }
}
