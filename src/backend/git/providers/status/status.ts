import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { rejectOnAbort } from '#common/async/cancellation.ts'
import { sequentialize } from '#common/async/sequentialize.ts'
import { parseStatus } from '#backend/git/parsers/status.ts'
import { parseConflictFiles, type GitConflictFile } from '#backend/git/parsers/tree-entries.ts'
import { getRelativePath } from '#backend/git/paths.ts'
import type { GitPriority } from '#backend/git/process/run-options.ts'
import { literalPathspec, pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import { createStatusFile, type GitStatus, type GitStatusFile } from '#backend/git/records/status.ts'
import type { SubProviderContext } from '../context.ts'

export interface StatusOptions {
  /** `normal`, the default, names a wholly untracked folder in place of its files. */
  untracked?: 'no' | 'normal' | 'all'
  /** False leaves out the branch and its upstream, whose counts can take long. */
  branch?: boolean
  /** Starts at once, also beside a read that runs. */
  force?: boolean
  priority?: GitPriority
}

/** Nothing here is cached: no cache learns of a working file that changes unwatched. */
export interface StatusGitSubProvider {
  /** Always read after it was asked for; callers that wait together share one run. */
  getStatus(repoPath: string, options?: StatusOptions, signal?: AbortSignal): Promise<GitStatus>
  /** Starts at once, for callers who act on the answer. With the priority `background` it is `getStatus`. */
  readStatus(repoPath: string, options?: StatusOptions, signal?: AbortSignal): Promise<GitStatus>
  getStatusForFile(repoPath: string, path: string, signal?: AbortSignal): Promise<GitStatusFile | undefined>
  getConflictingFiles(repoPath: string, signal?: AbortSignal): Promise<GitConflictFile[]>
  /** Every untracked file that is not ignored, or those below `paths`. A nested repository ends in a slash. */
  getUntrackedFiles(
    repoPath: string,
    options?: { paths?: readonly string[] },
    signal?: AbortSignal,
  ): Promise<{ path: string }[]>
}

export function createStatusSubProvider({ git }: SubProviderContext): StatusGitSubProvider {
  async function readStatus(repoPath: string, options: StatusOptions = {}, signal?: AbortSignal, path?: string) {
    const { untracked = 'normal', branch = true, priority } = options
    const { stdout } = await git.run(
      { cwd: repoPath, cancellation: signal, priority },
      'status',
      '--porcelain=v2',
      '-z',
      `--untracked-files=${untracked}`,
      '--find-renames',
      ...(branch ? ['--branch', '--ahead-behind'] : []),
      ...(path === undefined ? [] : ['--', literalPathspec(path)]),
    )
    // A clean tree without the branch prints nothing.
    const status = parseStatus(stdout, repoPath, 2) ?? { repoPath, branch: '', sha: '', files: [] }
    if (untracked === 'normal') status.files.push(...(await listReplacingFolders(repoPath, status.files, signal)))
    return status
  }

  /** Git names no untracked folder that has taken the place of a tracked file or link, and nothing in it. */
  async function listReplacingFolders(repoPath: string, files: readonly GitStatusFile[], signal?: AbortSignal) {
    const missing = files.filter((file) => file.workingTreeStatus === 'D' || file.conflicted).map(({ path }) => path)
    const replaced = await findFolders(repoPath, missing)
    if (replaced.length === 0) return []
    const untracked = await getUntrackedFiles(repoPath, { paths: replaced }, signal)
    return replaced
      .map((path) => `${path}/`)
      .filter((folder) => untracked.some(({ path }) => path.startsWith(folder)))
      .map((folder) => createStatusFile(repoPath, '??', folder))
  }

  const getUntrackedFiles: StatusGitSubProvider['getUntrackedFiles'] = async (repoPath, { paths } = {}, signal) => {
    const args = ['ls-files', '-z', '--others', '--exclude-standard', '--']
    const runs = (paths ? pathspecBatches(paths, args) : [[]]).map((batch) =>
      git.run({ cwd: repoPath, cancellation: signal }, ...args, ...batch),
    )
    return (await Promise.all(runs)).flatMap(({ stdout }) => stdout.split('\0').slice(0, -1)).map((path) => ({ path }))
  }

  const readInTurn = sequentialize((repoPath: string, options: StatusOptions) => readStatus(repoPath, options), {
    queueKey: (repoPath, { untracked, branch, priority }) => [repoPath, untracked, branch, priority].join('\0'),
  })

  const readShared = (repoPath: string, options: StatusOptions, signal?: AbortSignal) =>
    rejectOnAbort(readInTurn(repoPath, options), signal)

  return {
    readStatus: (repoPath, options = {}, signal) =>
      options.priority === 'background' ? readShared(repoPath, options, signal) : readStatus(repoPath, options, signal),

    getStatus(repoPath, options = {}, signal) {
      const read = options.force ? readStatus : readShared
      return read(repoPath, options, signal)
    },

    async getStatusForFile(repoPath, path, signal) {
      const relative = getRelativePath(path, repoPath)
      const { files } = await readStatus(repoPath, { branch: false, untracked: 'all' }, signal, relative)
      return files.find((file) => file.path === relative)
    },

    async getConflictingFiles(repoPath, signal) {
      const { stdout } = await git.run({ cwd: repoPath, cancellation: signal }, 'ls-files', '-z', '--unmerged')
      return parseConflictFiles(stdout, repoPath)
    },

    getUntrackedFiles,
  }
}

/** Finds the folders among the paths. Whole folders may have been deleted, so each is read once, and not each file. */
async function findFolders(repoPath: string, paths: readonly string[]): Promise<string[]> {
  const found = [...Map.groupBy(paths, dirname)].map(async ([parent, within]) => {
    const entries = await readdir(join(repoPath, parent), { withFileTypes: true }).catch(() => [])
    const folders = new Set(entries.flatMap((entry) => (entry.isDirectory() ? entry.name : [])))
    return within.filter((path) => folders.has(path.slice(path.lastIndexOf('/') + 1)))
  })
  return (await Promise.all(found)).flat()
}
