/*
 * Turns a fetch target into remote names, drops those already tried and has the branches provider
 * set a missing `HEAD` for the rest, one by one. The set of tried remotes lives as long as the
 * returned function.
 */
import { parseGitBoolean } from '#backend/git/config/config-output.ts'
import type { SubProviderContext } from '../context.ts'

export type FollowTarget = 'all' | 'default' | { remote: string }

/** Makes what sets a fetched remote's `HEAD` once, as newer gits do by themselves. It never fails. */
export function createRemoteHeadFollower({ git, cache, provider }: SubProviderContext) {
  const followedRemoteHeads = new Set<string>()

  async function remotesOf(repoPath: string, target: FollowTarget): Promise<string[]> {
    if (typeof target === 'object') return [target.remote]
    // Git reports variable names in lower case, hence `skipfetchall`.
    const settings = await provider.config.getConfigRegex(
      repoPath,
      String.raw`^(fetch\.all|remote\..+\.skipfetchall|branch\..+\.remote)$`,
    )
    const names = (await provider.remotes.getRemotes(repoPath)).map(({ name }) => name)
    if (
      target === 'all' ||
      (parseGitBoolean(settings.get('fetch.all')) && (await git.supports('git:fetch:all-config')))
    )
      return names.filter((name) => !parseGitBoolean(settings.get(`remote.${name}.skipfetchall`)))

    // Git's default: the branch's own remote, else the only one, else `origin`.
    const branch = await provider.branches.getBranch(repoPath)
    const chosen = settings.get(`branch.${branch?.name}.remote`) ?? (names.length === 1 ? names[0] : 'origin')
    // With remotes `a` and `b` and no remote configured for the branch, `origin` matches neither,
    // so the list is empty.
    return names.filter((name) => name === chosen)
  }

  async function follow(repoPath: string, target: FollowTarget): Promise<void> {
    if (await git.supports('git:fetch:follow-remote-head')) return
    const keyOf = (remote: string) => `${cache.getCommonPath(repoPath)}\0${remote}`
    const remotes = (await remotesOf(repoPath, target)).filter((remote) => !followedRemoteHeads.has(keyOf(remote)))
    // Marked before the first await, so overlapping calls don't repeat the work; a remote whose
    // attempt fails stays marked and is not tried again.
    for (const remote of remotes) followedRemoteHeads.add(keyOf(remote))
    for (const remote of remotes) await provider.branches.setRemoteHeadIfMissing(repoPath, remote).catch(() => {})
  }

  return (repoPath: string, target: FollowTarget): Promise<void> => follow(repoPath, target).catch(() => {})
}
