/*
 * Reads and writes git's configuration by running `git config`. Single keys and patterns are
 * cached per path, `getConfigRegexAll` filters one full listing that worktrees share, and
 * `getConfigRegexCore` goes past the cache. The ignore and signing settings are built on these
 * reads. Writes go through `setConfigCore`, which drops the cached key unless a separate file was
 * named.
 */
import { CancellationError } from '#common/async/cancellation.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { normalizePath } from '../paths.ts'
import { isPassThroughError } from '../process/errors.ts'
import type { GitResult } from '../process/run-options.ts'
import { refuseOptionLike } from '../process/safe-arguments.ts'
import type { SubProviderContext } from '../providers/context.ts'
import {
  lastValues,
  normalizeConfigKey,
  parseConfigListing,
  parseConfigValues,
  parseGitBoolean,
} from './config-output.ts'
import type { GitConfig } from './types.ts'

/**
 * The last two alternatives are not ignore settings: `readSharedIgnoreConfig` needs them to see
 * whether a worktree may have values of its own.
 */
const ignoreKeys = String.raw`^(core\.excludesfile|core\.ignorecase|includeif\..*|extensions\.worktreeconfig)$`
/**
 * Must name the same keys as `signingKeys`, in lower case. A key missing here is never fetched,
 * and its setting reads as unset.
 */
const signingKeysPattern = String.raw`^(commit\.gpgsign|gpg\.format|user\.signingkey|gpg\.program|gpg\.ssh\.program|gpg\.ssh\.allowedsignersfile)$`
const signingKeys = {
  enabled: 'commit.gpgsign',
  format: 'gpg.format',
  signingKey: 'user.signingkey',
  gpgProgram: 'gpg.program',
  sshProgram: 'gpg.ssh.program',
  allowedSignersFile: 'gpg.ssh.allowedSignersFile',
} as const
/** The exit code of `git config --unset` for a key that is not there. */
const noSuchKeyExitCode = 5

/** Exit code 1 says that no key matched. */
export const isConfigAnswer = ({ exitCode }: GitResult): boolean => exitCode === 0 || exitCode === 1

export function createGitConfig({ git, cache, hooks }: SubProviderContext): GitConfig {
  /**
   * The matches of each pattern in each listing. Every branch asks, and there may be thousands, each with keys of its
   * own.
   */
  const matches = new WeakMap<ReadonlyMap<string, string[]>, Map<string, ReadonlyMap<string, string[]>>>()

  // A file wins over `global`, and without a path only the global scope is left. An empty list
  // lets a read cover all scopes, while `setConfigCore` turns it into `--local`.
  const scopeOf = (path: string | undefined, { file, global }: { file?: string; global?: boolean }) =>
    file ? ['-f', file] : global || !path ? ['--global'] : []

  async function readListing(path: string | undefined, regex: string, scope: string[] = []): Promise<string> {
    refuseOptionLike(regex)
    const result = await git.run({ cwd: path, errors: 'ignore' }, 'config', '--null', ...scope, '--get-regexp', regex)
    // With errors ignored, a cancelled run comes back as a result. Throwing here keeps its output
    // from being parsed and cached as an answer.
    if (result.completion.status === 'cancelled') throw new CancellationError(result.completion.error)
    if (!isConfigAnswer(result)) {
      const cause = result.completion.status === 'failed' ? result.completion.error : undefined
      throw new Error(`Unable to read the config keys matching '${regex}'`, { cause })
    }
    return result.stdout
  }

  async function readSharedIgnoreConfig(path: string) {
    const values = await config.getConfigRegexAll(path, ignoreKeys).catch((err: unknown) => {
      if (isPassThroughError(err)) throw err
    })
    if (!values) return undefined
    const mayDiffer = values.keys().some((key) => key.startsWith('includeif.') || key === 'extensions.worktreeconfig')
    // In a linked worktree, a conditional include or a worktree config may give other values than
    // the common path has. Undefined then sends `getIgnoreConfig` to read the path itself.
    return mayDiffer && cache.getCommonPath(path) !== normalizePath(path) ? undefined : lastValues(values)
  }

  const config: GitConfig = {
    getConfig(path, key) {
      const read = async () => {
        refuseOptionLike(key)
        const options = { cwd: path, expectedExitCodes: [1] }
        const { exitCode, stdout } = await git.run(options, 'config', '--null', '--get', key)
        // Exit code 1 means that the key is not set. Only the closing NUL is cut, so line breaks
        // within a value survive.
        return exitCode === 0 ? stdout.replace(/\0$/, '') : undefined
      }
      return cache.configKeys.getOrCreate(path, normalizeConfigKey(key), read)
    },

    async getConfigRegex(path, regex) {
      const read = async () => parseConfigListing(await readListing(path, regex))
      const listing = await cache.configPatterns.getOrCreate(path, regex, read)
      return lastValues(listing)
    },

    async getConfigRegexAll(path, regex) {
      // One process serves all patterns.
      const listing = await cache.getConfigListing(path, (at) => readListing(at, '.').then(parseConfigListing))
      // Keyed by the listing object, so the matches can be collected together with a listing that
      // the cache has dropped. Callers share the resulting map and must not change it.
      return matches
        .getOrInsertComputed(listing, () => new Map())
        .getOrInsertComputed(regex, () => {
          // Here the pattern is a JavaScript expression, while `getConfigRegex` hands it to git.
          // One used with both, as `ignoreKeys` is, must mean the same in both.
          const pattern = new RegExp(regex)
          return new Map([...listing].filter(([key]) => pattern.test(key)))
        })
    },

    getConfigRegexCore: (path, regex, options = {}) =>
      readListing(path, regex, scopeOf(path, options)).then(parseConfigValues),

    async setConfigCore(path, key, value, options = {}) {
      refuseOptionLike(key)
      // For a file, `scopeOf` gives `-f` and the file, which land in `scope` and `file`. For a
      // plain path it gives nothing, so `scope` is `--local` and `file` stays undefined.
      const [scope = '--local', file] = scopeOf(path, options)
      // Unsetting a key that is absent counts as success, because its exit code 5 is expected.
      const run = {
        cwd: path,
        runLocally: true,
        errors: options.throwOnError ? 'throw' : 'ignore',
        expectedExitCodes: value === undefined ? [noSuchKeyExitCode] : [],
      } as const
      // Orvane's own file may hold a key twice; in the person's, several values of one key have a meaning.
      const all = file ? '-all' : ''
      // With a file, a removal becomes `--unset-all key` and a write `--replace-all key value`.
      // Without one, they are `--unset key` and plain `key value`.
      const words = value === undefined ? [`--unset${all}`, key] : [...(file ? ['--replace-all'] : []), key, value]
      try {
        await git.run(run, 'config', scope, file, ...words)
      } finally {
        // Runs after a failed write too, so the next read asks git again. For a separate file the
        // caller must drop its own cached state, as `write` in the qm config does.
        if (!file) cache.deleteConfig(scope === '--global' ? undefined : path, key)
      }
    },

    async getIgnoreConfig(path) {
      const values =
        (await readSharedIgnoreConfig(path)) ??
        (await config.getConfigRegex(path, ignoreKeys).catch(() => new Map<string, string>()))
      return {
        excludesFile: values.get('core.excludesfile')?.trim() || undefined,
        ignoreCase: values.get('core.ignorecase')?.trim(),
      }
    },

    async getSigningConfig(path) {
      const values = await config.getConfigRegex(path, signingKeysPattern).catch((err: unknown) => {
        if (isPassThroughError(err)) throw err
        Logger.error(err)
        return new Map<string, string>()
      })
      // Listed keys have their last part in lower case, so `gpg.ssh.allowedSignersFile` has to be
      // looked up as `gpg.ssh.allowedsignersfile`.
      const read = (field: keyof typeof signingKeys) => values.get(signingKeys[field].toLowerCase())
      return {
        enabled: parseGitBoolean(read('enabled')) ?? false,
        format: read('format') || 'gpg',
        signingKey: read('signingKey'),
        gpgProgram: read('gpgProgram'),
        sshProgram: read('sshProgram'),
        allowedSignersFile: read('allowedSignersFile'),
      }
    },

    async setSigningConfig(path, signing, { global } = {}) {
      let written = false
      try {
        for (const [field, key] of Object.entries(signingKeys)) {
          const value = signing[field as keyof typeof signingKeys]
          // An undefined field is left as it is, so this method can't unset a key. `enabled:
          // false` is written as the text `false`.
          if (value === undefined) continue
          await config.setConfigCore(path, key, String(value), { global, throwOnError: true })
          written = true
        }
      } catch (err) {
        Logger.error(err)
        throw err
      } finally {
        // If the third key fails, the first two are already in the file, so the change is
        // announced even though the error goes on to the caller.
        if (written && !global) hooks.repository.onChanged(path, ['config'])
      }
    },
  }
  return config
}
