import { getRelativePath } from '#backend/git/paths.ts'
import { GitError } from '#backend/git/process/errors.ts'
import type { GitRunOptions } from '#backend/git/process/run-options.ts'
import {
  isUnreadableName,
  pathspecBatches,
  pathspecInput,
  refuseOptionLike,
} from '#backend/git/process/safe-arguments.ts'
import { createTemporaryIndex, type TemporaryIndex } from '#backend/git/process/temporary-index.ts'
import type { SubProviderContext } from '../context.ts'
import { goOnWithout } from '../failed-reads.ts'

interface StagingOptions {
  /** Writes there instead of the worktree's index, and announces nothing. */
  index?: Pick<TemporaryIndex, 'env'>
  cancellation?: AbortSignal
}

/** Paths are literal; `.` is the whole working tree. An empty list does nothing. */
export interface StagingGitSubProvider {
  /** `current` copies the worktree's index; `ref` holds the tree of that revision. */
  createTemporaryIndex(repoPath: string, kind: 'empty' | 'current' | 'ref', ref?: string): Promise<TemporaryIndex>
  /**
   * Stages files, also that one was deleted. `tracked` is for files of the index: git adds none in an ignored folder.
   * Answers the repositories among the files, whose own ones are not staged.
   */
  stageFiles(
    repoPath: string,
    paths: readonly string[],
    options?: StagingOptions & { tracked?: boolean },
  ): Promise<string[]>
  /**
   * Stages single files that git has just listed, of which thousands take no longer than it needs to read them. False
   * when that can't be, as for a file that can't be read: then `stageFiles` stages the others and says why.
   */
  stageListedFiles(
    repoPath: string,
    paths: readonly string[],
    options: Required<Pick<StagingOptions, 'index'>>,
  ): Promise<boolean>
  unstageFiles(repoPath: string, paths: readonly string[], options?: StagingOptions): Promise<void>
  /** From the index and the working tree. */
  removeFiles(repoPath: string, paths: readonly string[], options?: StagingOptions & { force?: boolean }): Promise<void>
}

/** Git stages which commit a nested repository has checked out, and nothing while that has none. */
const nestedRepository =
  /^(?:error: '(.+)\/' does not have a commit checked out|warning: adding embedded git repository: (.+))$/gm

export function createStagingSubProvider({
  git,
  indexRefresher,
  hooks,
  provider,
}: SubProviderContext): StagingGitSubProvider {
  /** The names with one character for each byte. One that is not UTF-8 has lost its own, so git is asked for them. */
  async function findBytes(run: GitRunOptions, names: readonly string[]): Promise<string[]> {
    const encode = (name: string) => Buffer.from(name).toString('latin1')
    if (!names.some(isUnreadableName)) return names.map(encode)
    const list = ['ls-files', '-z', '--cached', '--others', '--exclude-standard']
    const { stdout } = await git.run({ ...run, encoding: 'latin1' }, ...list)
    const listed = Map.groupBy(new Set(stdout.split('\0')), (name) => Buffer.from(name, 'latin1').toString())
    return names.flatMap((name) => (isUnreadableName(name) && listed.get(name)) || encode(name))
  }

  async function writeIndex(
    repoPath: string,
    args: string[],
    paths: readonly string[],
    { index, cancellation }: StagingOptions = {},
  ): Promise<string> {
    if (paths.length === 0) return ''
    git.assertPathTrusted(repoPath)
    const names = paths.map((path) => getRelativePath(path, repoPath) || '.')
    const run = { cwd: repoPath, env: index?.env, cancellation }
    const isPlain = args[0] === 'update-index'
    // Each process reads and writes the whole index.
    const input =
      !isPlain && (await git.supports('git:pathspec-from-file')) && pathspecInput(await findBytes(run, names))
    const write = async () => {
      if (isPlain) {
        const stdin = (await findBytes(run, names)).map((name) => `${name}\0`).join('')
        return (await git.run({ ...run, stdin, stdinEncoding: 'latin1' }, ...args)).stderr
      }
      if (input)
        return (await git.run({ ...run, stdin: input.stdin, stdinEncoding: 'latin1' }, ...args, ...input.args)).stderr
      let output = ''
      for (const batch of pathspecBatches(names, args)) output += (await git.run(run, ...args, '--', ...batch)).stderr
      return output
    }
    if (index) return write()
    try {
      return await indexRefresher.refreshAfter(repoPath, write)
    } finally {
      hooks.cache.onReset(repoPath, 'status')
      hooks.repository.onChanged(repoPath, ['index'])
    }
  }

  /** Merges and agents also write files outside of a sparse checkout, which git would neither stage nor remove then. */
  const alsoOutsideSparse = async () => ((await git.supports('git:add:sparse')) ? ['--sparse'] : [])

  return {
    async createTemporaryIndex(repoPath, kind, ref = 'HEAD') {
      refuseOptionLike(ref)
      if (kind === 'current') return createTemporaryIndex(`${(await provider.config.getGitDir(repoPath)).uri}/index`)
      const index = await createTemporaryIndex()
      try {
        if (kind === 'ref') await git.run({ cwd: repoPath, env: index.env }, 'read-tree', ref)
        return index
      } catch (err) {
        await index.dispose()
        throw err
      }
    },

    async stageFiles(repoPath, paths, options) {
      const how = options?.tracked ? ['--update'] : ['--all', '--ignore-errors']
      const args = ['add', ...how, ...(await alsoOutsideSparse())]
      const output = await writeIndex(repoPath, args, paths, options).catch((err: unknown) => {
        const { stderr = '' } = err instanceof GitError && err.exitCode === 1 ? err : {}
        if (!stderr || /^(?!warning:|hint:|$)/m.test(stderr.replace(nestedRepository, ''))) throw err
        return stderr
      })
      return [...output.matchAll(nestedRepository)].map(([, unborn, linked]) => (unborn ?? linked)!)
    },
    async stageListedFiles(repoPath, paths, options) {
      const args = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin']
      const output = await writeIndex(repoPath, args, paths, options).catch(goOnWithout('staging in one go'))
      return output !== undefined
    },
    async unstageFiles(repoPath, paths, options) {
      await writeIndex(repoPath, ['reset', '--quiet'], paths, options)
    },
    async removeFiles(repoPath, paths, options) {
      const args = ['rm', '--quiet', ...(options?.force ? ['--force'] : []), ...(await alsoOutsideSparse())]
      await writeIndex(repoPath, args, paths, options)
    },
  }
}
