import { realpath } from 'node:fs/promises'
import type { RepoRemote } from '#common/git/network.ts'
import type { CatalogRemotes } from '#common/repositories/catalog.ts'
import { isSameText } from '#common/text/compare-text.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { findCheckout } from '#backend/repos/catalog/checkout-files.ts'
import { expandHome } from '#backend/repos/catalog/default-roots.ts'
import { findAtPath } from '#backend/repos/worktrees/worktree-entry.ts'
import { readDefaultBase, readRenamedDefaultBase, reportsGoneBranch } from '#backend/tasks/places/base-branches.ts'
import type { AutomationParts } from '../automation-parts.ts'
import { itemRepositoryOf, type ItemRepository } from './event-item.ts'
import type { PlaceOperations } from './place-choice.ts'
import { isRemoteOf, matchTriggerRepo } from './repo-match.ts'
import type { RepoOperations } from './repo-preparation.ts'

/** The git operations for one pass over the events, on the repositories of this machine. */
export function createGitOperations(parts: AutomationParts): RepoOperations & Omit<PlaceOperations, 'mayClone'> {
  const { db, git, catalog, logger } = parts
  let listed: ReturnType<typeof parts.listCatalogRemotes> | undefined

  /**
   * Reads the default branch with a long limit. Nobody waits for it, and on a busy machine the usual limit would fail
   * the run.
   */
  const readLocalDefault = (repoPath: string) => git.getDefaultBranch(repoPath, { scopeTimeoutMs: 60_000 })

  const fetch: RepoOperations['fetch'] = (repoPath, remote, refspec) =>
    git.fetchRemote(repoPath, remote, 'unattended', refspec)

  /**
   * Corrects the names in remotes, which stay the same when a repository is renamed or moved. Mostly either the owner
   * or the name is still right, by which such remotes are found.
   */
  const withPresentNames = (item: ItemRepository, remotes: RepoRemote[]) =>
    Promise.all(
      remotes.map(async (remote) => {
        const mayBeOwn = isSameText(remote.owner, item.repoOwner) || isSameText(remote.repoName, item.repoName)
        if (!item.repoName || !mayBeOwn) return remote
        const request = { providerId: item.providerId, remoteUrl: remote.url }
        const { identity } = await parts.resolveRepositoryIdentity(request)
        return identity?.renamed ? { ...remote, owner: identity.owner, repoName: identity.repo } : remote
      }),
    )

  return {
    defaultReposRoot: () => git.repositoriesGetDefaultRoot(),
    async findTrackedClones(item) {
      const repos = await (listed ??= parts.listCatalogRemotes())
      const isClone = ({ remotes }: CatalogRemotes) => remotes.some((remote) => isRemoteOf(item, remote))
      const withPresentRemotes = async (repo: CatalogRemotes) => ({
        ...repo,
        remotes: await withPresentNames(item, repo.remotes),
      })
      const all = (repos.some(isClone) ? repos : await Promise.all(repos.map(withPresentRemotes))).filter(isClone)
      // While the person's own was out of reach, a second one may have been cloned.
      const trustedIds = new Set(db.getRepos().flatMap(({ id, trusted }) => (trusted ? id : [])))
      const trusted = all.filter(({ repoId }) => trustedIds.has(repoId))
      const clones = trusted.length > 0 ? trusted : all
      const best = matchTriggerRepo(item, clones).repoId
      return clones.toSorted((a, b) => Number(b.repoId === best) - Number(a.repoId === best))
    },
    cloneUrlFor: ({ repoHost, repoOwner, repoName }) =>
      repoHost === 'github.com' ? `https://${repoHost}/${repoOwner}/${repoName}.git` : undefined,
    inspectCloneTarget: (options) => git.inspectCloneTarget(options),
    resolveRootFolder: async (path) => (isFolder(expandHome(path)) ? realpath(expandHome(path)) : undefined),
    resolveRepoRoot: async (path) => (await findCheckout(path))?.repoRoot,
    trackedRepoAt: (path) => findAtPath(db.getRepos(), path),

    clone: (url, parentPath) => git.cloneRepo({ url, parentPath }, 'unattended'),
    registerRepo: (path) => catalog.registerRepo({ path }).finally(() => (listed = undefined)),
    async remoteFor(repoPath, event) {
      const remotes = await git.listRemotes(repoPath)
      const item = itemRepositoryOf(event)
      const isOwn = (remote: RepoRemote) => isRemoteOf(item, remote)
      const own = (remotes.some(isOwn) ? remotes : await withPresentNames(item, remotes)).filter(isOwn)
      // In another repository the number of a pull request would be that of another one.
      const usable = own.length > 0 || event.sourceKind === 'pr' ? own : remotes
      return (usable.find(({ name }) => name === 'origin') ?? usable[0])?.name
    },
    async defaultBranch(repoPath, remote) {
      if (!remote) return readLocalDefault(repoPath)
      const found = (await readDefaultBase(parts, repoPath, remote))?.replace(/^remotes\//, '')
      if (found?.startsWith(`${remote}/`)) return found.slice(remote.length + 1)
      // The git service has looked at the remote's recorded HEAD too.
      const branch = found ?? (await readLocalDefault(repoPath))
      const facts = { remote, branch, from: 'local default' }
      if (branch) logger.warn('found an automation default branch only by falling back', facts)
      return branch
    },
    renamedDefaultBranch: (repoPath, remote) => readRenamedDefaultBase(parts, repoPath, remote, 'unattended'),
    async baseExists(repoPath, remote, branch) {
      try {
        if (remote)
          return await fetch(repoPath, remote, `+refs/heads/${branch}:refs/remotes/${remote}/${branch}`).then(
            () => true,
          )
      } catch (err) {
        if (reportsGoneBranch(err)) return false
        logger.warn('could not fetch an automation base branch', { remote, branch, err })
      }
      const wanted = remote ? `${remote}/${branch}` : branch
      return (await git.branchList(repoPath)).some((each) => each.name === wanted && !each.remote === !remote)
    },
    fetch,
    resolveRef: (repoPath, ref) => git.resolveRef(repoPath, ref),
    warn: (message, facts) => logger.warn(message, facts),
  }
}
