import type { GitLibrary } from '../library/git-library.ts'
import type { HookProbes } from './session-git-hooks.ts'

const probeHook = ['-c', 'hook.orvane-probe.event=post-checkout', '-c', 'hook.orvane-probe.command=true']

export function createHookProbes({ provider: { git } }: GitLibrary): HookProbes {
  return {
    // As a path, so that git expands a leading `~`.
    readOriginalHooksPath: async (cwd) =>
      (await git.run({ cwd, errors: 'ignore' }, 'config', '--type=path', '--get', 'core.hooksPath')).stdout.trim() ||
      undefined,

    // Tried instead of told by the version: a git that ignored the entries would silently leave no breadcrumbs.
    supportsConfigHooks: async (cwd) =>
      (
        await git.run({ cwd, configs: probeHook, errors: 'ignore', runLocally: true }, 'hook', 'list', 'post-checkout')
      ).stdout.includes('orvane-probe'),
  }
}
