import { headsPrefix, remotesPrefix } from '#backend/git/records/ref-names.ts'
import { runGit } from '../facade/run-git.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/**
 * Has fetches bring the branch along, for git knows no upstream that they leave out. Only a clone that was made shallow or
 * of a single branch lacks that.
 */
export async function trackRemoteBranch(
  lib: GitLibrary,
  repo: RepositoryHandle,
  remote: string,
  branch: string,
): Promise<void> {
  const key = `remote.${remote}.fetch`
  const refspecs = (await repo.config.getConfigRegexAll(String.raw`^remote\..+\.fetch$`)).get(key) ?? []
  const ref = headsPrefix + branch
  if (refspecs.some((refspec) => fetches(refspec, ref))) return
  // Without the star, every fetch would fail once the branch is gone from the remote.
  await runGit(lib, repo.path, ['config', '--add', key, `+${ref}*:${remotesPrefix}${remote}/${branch}*`])
}

function fetches(refspec: string, ref: string): boolean {
  const [source = '', destination] = refspec.replace(/^\+/, '').split(':')
  const [start = '', end] = source.split('*')
  if (!destination) return false
  return end === undefined
    ? source === ref
    : ref.length >= start.length + end.length && ref.startsWith(start) && ref.endsWith(end)
}
