import type { BranchRecord } from '#common/git/branch-record.ts'
import type { RepoRemote } from '#common/git/network.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { _GitRemote } from '#backend/git/records/remote.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { branchRevision } from '../facade/branch-revision.ts'
import { readCurrentHead } from '../facade/current-head.ts'
import { toBranchRecord } from '../facade/records.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import { runGit } from '../facade/run-git.ts'
import { switchBranch } from '../facade/switch-branch.ts'
import type { GitServiceParts } from './parts.ts'

export function toRepoRemote({ name, urls, url: pushUrl, domain, path, provider }: _GitRemote): RepoRemote {
  const address = urls.find(({ type }) => type === 'fetch')?.url ?? pushUrl
  // Of a web address also the user goes: often that is the token.
  const url = address.replace(/^(https?:\/\/)[^/]*@/i, '$1').replace(/^(\w+:\/\/[^/:@]*):[^/]*@/, '$1@')
  if (!domain) return { name, url }
  const segments = path.split('/')
  const { owner, repoName } = provider ?? { repoName: segments.pop(), owner: segments.join('/') }
  return { name, url, host: domain, ...(owner && { owner }), ...(repoName && { repoName }) }
}

/** The lists of branches and remotes, and the plain branch operations that tasks and tools need. */
export const createBranchOperations = ({ lib }: Pick<GitServiceParts, 'lib'>) => ({
  /** The chosen default remote first, then `origin`, `upstream` and the others. */
  listRemotes: repositoryOperation(lib, async (repo) =>
    (await repo.remotes.getRemotes({ sort: true })).map(toRepoRemote),
  ),

  branchList: repositoryOperation(lib, async (repo): Promise<BranchRecord[]> => {
    const [{ values }, remotes] = await Promise.all([
      repo.branches.getBranches({ filter: ({ detached }) => !detached, sort: true }),
      repo.remotes.getRemoteNames(),
    ])
    return values.map((branch) => toBranchRecord(branch, remotes))
  }),

  listLocalBranchNames: repositoryOperation(lib, async (repo) =>
    (await repo.refs.getRefTips({ include: ['heads'] })).map(({ name }) => name),
  ),

  currentBranch: repositoryOperation(lib, async (repo) => (await readCurrentHead(repo)).branch),

  /** The commit, read now. */
  resolveRef: repositoryOperation(lib, async (repo, ref: string) => {
    refuseOptionLike(ref)
    return (await repo.refs.validateReference(ref, { force: true })) ?? null
  }),

  branchCreate: repositoryOperation(
    lib,
    async (repo, name: string, startPoint?: string, options?: { noTrack?: boolean }) => {
      const start = startPoint === undefined ? 'HEAD' : await branchRevision(repo, startPoint)
      await repo.branches.createBranch(name, start, { noTracking: options?.noTrack })
    },
  ),

  branchSwitch: repositoryOperation(lib, (repo, name: string) => switchBranch(lib, repo, name)),

  /** With `expected`, only while its tip is that commit. Without `force`, only when git finds it merged. */
  branchDelete: repositoryOperation(
    lib,
    async (repo, name: string, { force, expected }: { force?: boolean; expected?: string } = {}) => {
      const ref = headsPrefix + name
      if (expected && force) return repo.refs.deleteReference(ref, { expected })
      if (expected && (await repo.refs.validateReference(ref, { force: true })) !== expected)
        throw commandFailed(`'${name}' changed after it was checked`)
      return repo.branches.deleteLocalBranch(name, { force })
    },
  ),

  storeBranchBase: repositoryOperation(lib, (repo, branch: string, base: string) =>
    repo.branches.storeBaseBranchName(branch, base),
  ),

  /** Where the branch is published. A remote that the repository doesn't have changes nothing. */
  storePushRemote: repositoryOperation(lib, async (repo, branch: string, remote: string) => {
    if ((await repo.remotes.getRemoteNames()).includes(remote))
      await runGit(lib, repo.path, ['config', `branch.${branch}.pushRemote`, remote])
  }),

  getLocalDefaultBranch: repositoryOperation(lib, (repo) => repo.branches.getLocalDefaultBranchName()),

  /** Finds the remote's default branch, such as `origin/main`; the remote is not asked. */
  getRemoteDefaultBranch: repositoryOperation(lib, (repo, remote: string) =>
    repo.branches.getDefaultBranchName(remote, { local: true }),
  ),
})
