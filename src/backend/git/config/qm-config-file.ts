import { existsSync } from 'node:fs'
import { mkdir, stat, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { removeAbandonedLock, stuckLockMs } from '#backend/foundation/files/lock-files.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { GitError, isPassThroughError } from '../process/errors.ts'
import { commonGitDirOf, readSmallFile } from '../process/git-dir-files.ts'
import type { SubProviderContext } from '../providers/context.ts'
import { parseConfigValues, parsePlainBranches } from './config-output.ts'
import type { GitConfig, GitDirReader, QmConfigMap } from './types.ts'
import { legacyBranchKeys, qmConfigPath } from '../records/qm-keys.ts'

const lockPauseMs = 25

/** Git takes a lock for one write and gives up where it finds one. A power cut leaves it there for good. */
async function waitForLock(file: string): Promise<void> {
  const lock = `${file}.lock`
  const isAbandoned = async () => {
    const facts = await unlessMissing(stat(lock))
    return facts !== undefined && !isRecent(facts.mtimeMs, stuckLockMs)
  }
  while (existsSync(lock)) {
    if (!(await isAbandoned()) || !(await removeAbandonedLock(lock, isAbandoned))) await sleep(lockPauseMs)
    else Logger.warn(`Removed the abandoned lock '${lock}'`)
  }
}

const isLockTaken = (err: unknown) =>
  err instanceof GitError && /could not lock config file .*: File exists/.test(err.stderr ?? '')

/** The qm config file on disk: where it lies, reading it whole, its one writer at a time, and moving old keys into it. */
export function createQmConfigFile({ git, cache }: SubProviderContext, config: GitConfig & GitDirReader) {
  const queue = createKeyedQueue()
  /** The migrations by common path; one that must be tried again leaves. */
  const migrations = new Map<string, Promise<void>>()

  /** One write at a time, also beside those of another back end. `job` fails with git's error. */
  const write = <Answer>(file: string, job: () => Promise<Answer>): Promise<Answer> =>
    queue.run(file, async () => {
      for (;;) {
        await waitForLock(file)
        try {
          return await job()
        } catch (err) {
          if (!isLockTaken(err)) throw err
        }
      }
    })

  /** Nothing outside a repository, where making the folder would leave a `.git` behind. */
  async function locate(path: string): Promise<string | undefined> {
    const gitDir = commonGitDirOf(await config.getGitDir(path))
    return existsSync(gitDir) ? qmConfigPath(gitDir) : undefined
  }

  const prepareFolder = (file: string) =>
    mkdir(dirname(file)).then(
      () => true,
      (err: unknown) => codeOf(err) === 'EEXIST',
    )

  /** Answers whether the repository counts as migrated. */
  async function moveLegacyKeys(path: string): Promise<boolean> {
    const file = await locate(path)
    if (!file) return false
    if (existsSync(file)) return true
    let legacy: Map<string, string>
    try {
      legacy = await config.getConfigRegexCore(path, legacyBranchKeys)
    } catch (err) {
      if (isPassThroughError(err)) return false
      Logger.error(err, 'Failed to read legacy QM config entries')
      return true
    }
    if (!(await prepareFolder(file))) return false
    // Creating it exclusively follows no link that the repository put in its place.
    await writeFile(file, '', { flag: 'wx' }).catch((err: unknown) => {
      if (codeOf(err) !== 'EEXIST') Logger.error(err, `Failed to create '${file}' file`)
    })
    if (legacy.size === 0) return true

    Logger.info(`Migrating ${legacy.size} QM config entries from git config to .git/qm/config`)
    for (const [key, value] of legacy) {
      try {
        await write(file, () => config.setConfigCore(path, key, value, { file, throwOnError: true }))
      } catch (err) {
        Logger.error(err, `Failed to migrate key '${key}' to QM config`)
        continue
      }
      await git
        .run({ cwd: path, runLocally: true }, 'config', '--local', '--unset-all', key)
        .catch((err: unknown) => Logger.error(err, `Failed to remove migrated key '${key}' from git config`))
    }
    cache.clearCaches(path, 'config', 'qmConfig')
    return true
  }

  function migrateQmConfigFromGitConfig(path: string): Promise<void> {
    const commonPath = cache.getCommonPath(path)
    return migrations.getOrInsertComputed(commonPath, async () => {
      let migrated = false
      try {
        migrated = await moveLegacyKeys(commonPath)
      } finally {
        if (!migrated) migrations.delete(commonPath)
      }
    })
  }

  return {
    locate,
    prepareFolder,
    write,
    migrateQmConfigFromGitConfig,

    /** Git itself can't tell a missing file from one that it may not read. */
    async read(path: string, file: string): Promise<QmConfigMap> {
      try {
        git.assertPathTrusted(path)
        if (!(await unlessMissing(stat(file)))?.size) return { values: new Map(), failed: false }
        const plain = await readSmallFile(file).then(parsePlainBranches, () => undefined)
        if (plain) return { values: plain, failed: false }
        const { stdout } = await git.run({ cwd: path }, 'config', '--null', '--list', '-f', file)
        return { values: parseConfigValues(stdout), failed: false }
      } catch (err) {
        if (isPassThroughError(err)) throw err
        return { values: new Map(), failed: true }
      }
    },
  }
}
