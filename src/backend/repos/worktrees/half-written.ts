import { basename, join } from 'node:path'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { readLockState } from './listing.ts'
import { exists, findAdminEntry } from './worktree-folder.ts'

const pollMs = 100
const longestWaitMs = 120_000

/** A git outlives the back end that was killed, and removes the folder in the end. Where none can be listed, none is seen. */
async function isBeingWritten(path: string): Promise<boolean> {
  const running = await readProcessTable().catch(() => [])
  return running.some(({ args }) => args.includes('worktree add') && args.includes(basename(path)))
}

/**
 * Whoever made the worktree was killed before git had written all its files, and the others would seem to be deleted. Git
 * locks it meanwhile, and writes its index last.
 */
export async function isHalfWritten(lib: GitLibrary, repo: RepositoryHandle, path: string): Promise<boolean> {
  const lacksIndex = async () => {
    if ((await readLockState(repo, path)).reason !== 'initializing') return false
    const entry = await findAdminEntry(await lib.provider.findCommonGitDir(repo.path), path)
    return entry !== undefined && !(await exists(join(entry, 'index')))
  }
  const until = performance.now() + longestWaitMs
  while (await lacksIndex()) {
    if (!(await isBeingWritten(path))) return lacksIndex()
    if (performance.now() > until) throw commandFailed(`Git is still writing the files of ${path}. Try again later.`)
    await sleep(pollMs)
  }
  return false
}
