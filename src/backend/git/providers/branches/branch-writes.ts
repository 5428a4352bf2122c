/*
 * Creates, deletes and renames branches and sets their upstreams by running git, then tells the
 * rest of the program. Names that look like options are refused before anything runs, so a refused
 * call announces nothing. Once git was started, the announcement stands in a finally block,
 * because a failed command may still have changed something. What is kept under a branch's name is
 * cleared or moved before that announcement, so that whoever reacts to it doesn't read the old
 * state.
 */
import { classifyGitOperationFailure } from '#backend/git/errors/classify-failure.ts'
import { BranchError } from '#backend/git/errors/ref-errors.ts'
import { startPointMayTrack } from '#backend/git/process/classify.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SubProviderContext } from '../context.ts'
import type { BranchWrites } from './types.ts'

export function createBranchWrites({ git, cache, hooks, provider }: SubProviderContext): BranchWrites {
  async function runBranch(
    repoPath: string,
    details: { action: string; branch: string; upstream?: string },
    words: string[],
  ) {
    const args = ['branch', ...words]
    await git.run({ cwd: repoPath }, ...args).catch((err: Error) => {
      // These errors keep their own type, so that callers can still recognize them; the others
      // become a BranchError that carries the git command.
      if (isPassThroughError(err)) throw err
      const gitCommand = { repoPath, args }
      throw classifyGitOperationFailure(
        'branch',
        err,
        (reason) => new BranchError({ ...details, reason: reason ?? 'other', gitCommand }, err),
      )
    })
  }

  // Takes short names. The caches are reset first, so that a listener that reads at once doesn't
  // get the old list. withConfig tells that the config sections of these branches may have changed
  // too.
  function announce(repoPath: string, names: readonly string[], withConfig = true) {
    const refs = names.map((name) => headsPrefix + name)
    hooks.cache.onReset(repoPath, 'branches')
    if (withConfig) hooks.repository.onChanged(repoPath, ['config', 'heads'], refs, { configConfinedToRefs: true })
    else hooks.repository.onChanged(repoPath, ['heads'], refs)
  }

  function forgetMemos(repoPath: string, name: string) {
    cache.deleteBaseBranchName(repoPath, name)
    provider.branches.clearBranchActivityStamps(repoPath, name)
    provider.branches.forgetBranchCreatedFrom(repoPath, name)
  }

  /**
   * Clears what was kept of a branch. A new one needs it as well: a branch that was deleted outside of Orvane leaves
   * its section to the next of its name.
   */
  async function forgetDeletedBranch(repoPath: string, name: string) {
    forgetMemos(repoPath, name)
    await provider.config.removeQmConfigBranchSection(repoPath, name)
  }

  /** When git can't tell, none counts as gone. */
  async function findGone(cwd: string, names: readonly string[]) {
    const refs = names.map((name) => headsPrefix + name)
    // A pattern also matches what lies beneath it, as refs/heads/a does refs/heads/a/b, hence the
    // exact comparison below.
    const listing = await git.run({ cwd }, 'for-each-ref', '--format=%(refname)', ...refs).catch(() => undefined)
    // Where git fails, the refs asked for stand in for its answer. An empty listing matches no
    // name, so all of them count as gone.
    const left = new Set(listing?.stdout.split('\n') ?? refs)
    return names.filter((name) => !left.has(headsPrefix + name))
  }

  return {
    forgetDeletedBranch,

    async createBranch(repoPath, name, startPoint, { noTracking } = {}) {
      refuseOptionLike(name, startPoint)
      try {
        await runBranch(repoPath, { action: 'create', branch: name }, [
          name,
          startPoint,
          ...(noTracking ? ['--no-track'] : []),
        ])
        // Only after success: when the name was already taken, the keys belong to the branch that
        // is there.
        await forgetDeletedBranch(repoPath, name)
      } finally {
        // Git writes an upstream into the config only when tracking is allowed and the start point
        // can be tracked.
        announce(repoPath, [name], !noTracking && startPointMayTrack(startPoint))
      }
    },

    async deleteLocalBranch(repoPath, given, { force } = {}) {
      const names = [given].flat()
      refuseOptionLike(...names)
      let gone = names
      try {
        const details = { action: force ? 'force delete' : 'delete', branch: names.join(', ') }
        await runBranch(repoPath, details, [force ? '-D' : '-d', ...names])
      } catch (err) {
        // Git deletes the names it can and fails for the rest. With a merged and b not, a is gone
        // and b stays, so only a may lose its keys.
        gone = await findGone(repoPath, names)
        throw err
      } finally {
        // One after another, as each removes a section from the same config.
        for (const name of gone) await forgetDeletedBranch(repoPath, name)
        if (gone.length > 0) announce(repoPath, gone)
      }
    },

    async deleteRemoteBranch(repoPath, given, remote, runOptions) {
      const names = [given].flat()
      refuseOptionLike(remote, ...names)
      const args = ['push', '-d', remote, ...names]
      try {
        await git.run({ cwd: repoPath, ...runOptions }, ...args)
      } catch (err) {
        if (isPassThroughError(err)) throw err
        throw classifyGitOperationFailure('push', err, (pushReason) => {
          // A branch that the remote doesn't have gets a reason of its own, so that callers can
          // tell it from other failures.
          const reason = pushReason === 'rejectedRefDoesNotExist' ? 'noRemoteReference' : 'other'
          return new BranchError(
            { reason, action: 'delete', branch: names.join(', '), gitCommand: { repoPath, args } },
            err as Error,
          )
        })
      } finally {
        // Sent after a failure as well, since a push of several deletions can succeed for some of
        // them.
        hooks.cache.onReset(repoPath, 'branches')
        hooks.repository.onChanged(repoPath, ['remotes'])
      }
    },

    async renameBranch(repoPath, oldName, newName) {
      refuseOptionLike(oldName, newName)
      try {
        await runBranch(repoPath, { action: 'rename', branch: oldName }, ['-m', oldName, newName])
        // One that was deleted outside of Orvane may have left keys under the new name.
        if (newName !== oldName) await forgetDeletedBranch(repoPath, newName)
        // Runs after the clearing, which would otherwise wipe the keys just moved. It also carries
        // some fields found under the new name over to the branch, so leftovers must be gone by
        // now.
        await provider.branches.moveBranchKeys(repoPath, oldName, newName)
      } finally {
        announce(repoPath, [oldName, newName])
      }
    },

    async setUpstreamBranch(repoPath, branch, upstream) {
      refuseOptionLike(branch, upstream)
      const action = upstream ? `set upstream to '${upstream}' for` : 'unset upstream of'
      try {
        // Without an upstream the current one is removed.
        const words = upstream ? ['--set-upstream-to', upstream, branch] : ['--unset-upstream', branch]
        await runBranch(repoPath, { action, branch, upstream }, words)
      } finally {
        announce(repoPath, [branch])
      }
    },
  }
}
