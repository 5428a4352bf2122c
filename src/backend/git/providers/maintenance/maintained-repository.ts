import { normalizeConfigKey, parseConfigValues } from '#backend/git/config/config-output.ts'
import { localize } from '#backend/git/errors/messages.ts'
import { throwOnFailedCompletion } from '#backend/git/process/errors.ts'
import { commonGitDirOf } from '#backend/git/process/git-dir-files.ts'
import type { GitArgument, GitResult, GitRunOptions } from '#backend/git/process/run-options.ts'
import type { SubProviderContext } from '../context.ts'
import { withLockFile } from './marker-lock.ts'
import { maintenanceLockPath, qmConfigPath } from '#backend/git/records/qm-keys.ts'

const noSuchKey = 1
const nothingToUnset = 5

/** One call's view of a repository: the runs, settings and markers that all maintenance is made of. */
export class MaintainedRepository {
  readonly context: SubProviderContext
  readonly path: string
  readonly signal: AbortSignal | undefined

  constructor(context: SubProviderContext, path: string, signal?: AbortSignal) {
    this.context = context
    this.path = path
    this.signal = signal
  }

  /** For undoing: a cancellation must not leave a change half made. */
  get uncancellable(): MaintainedRepository {
    return new MaintainedRepository(this.context, this.path)
  }

  /** Raises git's failure. */
  run(args: readonly GitArgument[], options?: GitRunOptions): Promise<GitResult> {
    const defaults = { cwd: this.path, cancellation: this.signal, selfMaintenance: true }
    return this.context.git.run({ ...defaults, ...options }, ...args)
  }

  /** Raises only when git did not exit by itself. */
  async runQuietly(args: readonly GitArgument[], options?: GitRunOptions): Promise<GitResult & { exitCode: number }> {
    const result = await this.run(args, { ...options, errors: 'ignore' })
    if (result.completion.status !== 'exited') throwOnFailedCompletion(result)
    return { ...result, exitCode: result.exitCode! }
  }

  /** The output of a `git config` read, empty when no key matched. */
  async readConfig(args: readonly string[], describeFailure: (exitCode: number) => string): Promise<string> {
    const { exitCode, stdout } = await this.runQuietly(['config', ...args], { runLocally: true })
    if (exitCode !== 0 && exitCode !== noSuchKey) throw new Error(describeFailure(exitCode))
    return stdout
  }

  async getLocalConfig(key: string): Promise<string | undefined> {
    const normalKey = normalizeConfigKey(key)
    const args = ['--local', '--null', '--get-regexp', `^${normalKey.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}$`]
    const output = await this.readConfig(args, (code) => localize("Unable to read '{0}' (git exited {1})", key, code))
    return parseConfigValues(output).get(normalKey)
  }

  async setLocalConfig(key: string, value: string): Promise<void> {
    await this.run(['config', '--local', '--replace-all', key, value], { runLocally: true })
    this.context.cache.deleteConfig(this.path, key)
  }

  async unsetLocalConfig(key: string): Promise<void> {
    const { exitCode } = await this.runQuietly(['config', '--local', '--unset-all', key], { runLocally: true })
    if (exitCode !== 0 && exitCode !== nothingToUnset)
      throw new Error(localize("Unable to unset '{0}' (git exited {1})", key, exitCode))
    this.context.cache.deleteConfig(this.path, key)
  }

  async findCommonGitDir(): Promise<string> {
    return commonGitDirOf(await this.context.provider.config.getGitDir(this.path))
  }

  /** From the file itself: another process may have written it a moment ago. */
  async readMarker(key: string): Promise<string | undefined> {
    const args = ['--file', qmConfigPath(await this.findCommonGitDir()), '--get', key]
    const describeFailure = (code: number) => localize("Unable to read the '{0}' marker (git exited {1})", key, code)
    return (await this.readConfig(args, describeFailure)).trim() || undefined
  }

  /** Without a value, removes it. */
  writeMarker(key: string, value: string | undefined): Promise<void> {
    return this.context.provider.config.setQmConfig(this.path, key, value, {
      throwOnError: true,
      skipInvalidation: ['branchOverviews', 'baseBranchName'],
    })
  }

  /** One lock for all worktrees of the repository. It is not reentrant. */
  async withMarkerLock<Result>(work: () => Promise<Result>, { waits = true } = {}): Promise<Result> {
    this.context.git.assertPathTrusted(this.path)
    return withLockFile(maintenanceLockPath(await this.findCommonGitDir()), work, { waits, signal: this.signal })
  }
}
