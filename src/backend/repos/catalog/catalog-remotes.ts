import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { CatalogRemotes, RepoRecord } from '#common/repositories/catalog.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { CatalogParts } from './catalog-parts.ts'
import { createRepoFinder } from './repo-finder.ts'

const concurrentRepos = 4

const catalogFingerprint = (repos: readonly RepoRecord[]) =>
  repos
    .map(({ id, path }) => `${id}\0${path}`)
    .sort()
    .join('\n')

/** The remotes of every repository of the catalog; `catalog-remotes-changed` tells when to list them again. */
export function createCatalogRemotes({ db, git, events }: Pick<CatalogParts, 'db' | 'git' | 'events'>) {
  /** By repository path. `remotes` outlives a failed listing. */
  const listed = new Map<string, { fingerprint: string; remotes: RepoRemote[] | undefined }>()
  const pending = new Set<string>()
  const repoAt = createRepoFinder(db)
  const announce = () => void events.emit('catalog-remotes-changed', {})
  let catalog = catalogFingerprint(db.getRepos())

  /** Answers whether they differ from the last listing. */
  async function relist(path: string): Promise<boolean> {
    const remotes = await git.listRemotes(path).catch(() => undefined)
    const before = listed.get(path)
    const fingerprint = JSON.stringify(remotes ?? 'failed')
    listed.set(path, { fingerprint, remotes: remotes ?? before?.remotes })
    return fingerprint !== before?.fingerprint
  }

  async function refresh() {
    const paths = [...pending].filter((path) => listed.has(path))
    pending.clear()
    const outcomes = await mapSettledWithConcurrency(paths, concurrentRepos, relist)
    if (outcomes.some((outcome) => outcome.status === 'fulfilled' && outcome.value)) announce()
  }

  function noteChanged(paths: readonly string[]): void {
    const wasIdle = pending.size === 0
    for (const repo of paths.flatMap((path) => repoAt(path) ?? [])) pending.add(repo.path)
    if (wasIdle && pending.size > 0) queueMicrotask(() => void refresh())
  }

  const dispose = listen(events, {
    'git-changed': ({ repoPath, repoPaths = [repoPath], scopes }) =>
      (scopes.includes('config') || scopes.includes('all')) && noteChanged(repoPaths),
    'catalog-changed'({ repos }) {
      if (!repos) return
      // A listing that failed for want of trust succeeds once the repository has it.
      noteChanged(repos.flatMap(({ path, trusted }) => (trusted && !listed.get(path)?.remotes ? [path] : [])))
      if (catalog === catalogFingerprint(repos)) return
      catalog = catalogFingerprint(repos)
      announce()
    },
  })

  return {
    dispose,
    async list(): Promise<CatalogRemotes[]> {
      await mapSettledWithConcurrency(db.getRepos(), concurrentRepos, ({ path }) => relist(path))
      const repos = db.getRepos()
      for (const path of listed.keys()) if (!repos.some((repo) => repo.path === path)) listed.delete(path)
      return repos.map(({ id: repoId, path: repoPath }) => {
        const remotes = listed.get(repoPath)?.remotes
        return { repoId, repoPath, remotes: remotes ?? [], failed: !remotes }
      })
    },
  }
}
