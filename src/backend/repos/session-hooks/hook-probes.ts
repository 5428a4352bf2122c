import { resolve } from 'node:path'
import type { GitLibrary } from '../library/git-library.ts'
import type { HookProbes } from './session-git-hooks.ts'

/** How git refuses a subcommand that it doesn't know. */
const usageExitCode = 129
const probeHook = ['-c', 'hook.orvane-probe.event=post-checkout', '-c', 'hook.orvane-probe.command=true']

export function createHookProbes({ provider: { git } }: GitLibrary): HookProbes {
  /** Whether git can run the hooks of its configuration: one git is used until the back end ends. */
  let hasConfigHooks: boolean | undefined

  return {
    // As a path, so that git expands a leading `~`.
    readOriginalHooksPath: async (cwd) =>
      (await git.run({ cwd, errors: 'ignore' }, 'config', '--type=path', '--get', 'core.hooksPath')).stdout.trim() ||
      undefined,

    findHooksFolder: async (cwd) =>
      resolve(cwd, (await git.run({ cwd, errors: 'ignore' }, 'rev-parse', '--git-path', 'hooks')).stdout.trim()),

    // Tried instead of told by the version: a git that ignored the entries would silently leave no breadcrumbs.
    async supportsConfigHooks(cwd) {
      if (hasConfigHooks !== undefined) return hasConfigHooks
      const options = { cwd, configs: probeHook, errors: 'ignore', runLocally: true } as const
      const { stdout, exitCode } = await git.run(options, 'hook', 'list', 'post-checkout')
      const isListed = stdout.includes('orvane-probe')
      // Another failure is one of the folder, not of git's abilities.
      if (exitCode === 0 || exitCode === usageExitCode) hasConfigHooks = isListed
      return isListed
    },
  }
}
