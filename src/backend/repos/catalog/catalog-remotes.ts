/*
 * Keeps the last known remotes of each repository by path and tells listeners when they may have
 * changed. `list()` runs git for the whole catalog and fills `listed`; afterwards, git and catalog
 * events put paths into `pending`, and `refresh` lists just those again. The event it emits
 * carries no data, so a listener has to call `list()` for the new remotes. Where no listing has
 * ever succeeded, the remotes come from the repository's configuration file instead.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { CatalogRemotes, RepoRecord } from '#common/repositories/catalog.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { builtInRemoteProviders, matchRemoteProvider } from '#backend/git/providers/remotes/provider-matchers.ts'
import { parseRemotes } from '#backend/git/providers/remotes/remotes.ts'
import { toRepoRemote } from '../service/branches.ts'
import type { CatalogParts } from './catalog-parts.ts'
import { readCheckout, readRemoteUrls } from './checkout-files.ts'
import { createRepoFinder } from './repo-finder.ts'

const concurrentRepos = 4

/**
 * Sorted, so that a mere change of order is no change. Only ids and paths count: a repository that
 * becomes trusted leaves the fingerprint as it was.
 */
const catalogFingerprint = (repos: readonly RepoRecord[]) =>
  repos
    .map(({ id, path }) => `${id}\0${path}`)
    .sort()
    .join('\n')

/** No git runs in a repository that is not trusted. Links must find it all the same: it would be cloned a second time. */
async function readRemotesFromFiles(repoPath: string): Promise<RepoRemote[]> {
  const checkout = await readCheckout(repoPath)
  const urls = checkout ? await readRemoteUrls(checkout) : []
  // Written like the output of `git remote -v`, so that the parser for git's own listing can read
  // it.
  const listing = Array.from(urls, ([name, url]) => `${name}\t${url} (fetch)`).join('\n')
  const findProvider = matchRemoteProvider.bind(null, builtInRemoteProviders)
  return parseRemotes(listing, repoPath, findProvider, undefined).map(toRepoRemote)
}

/** The remotes of every repository of the catalog; `catalog-remotes-changed` tells when to list them again. */
export function createCatalogRemotes({ db, git, events }: Pick<CatalogParts, 'db' | 'git' | 'events'>) {
  /** The remotes of each repository, by its path. `remotes` outlives a failed listing. */
  const listed = new Map<string, { fingerprint: string; remotes: RepoRemote[] | undefined }>()
  const pending = new Set<string>()
  const repoAt = createRepoFinder(db)
  const announce = () => void events.emit('catalog-remotes-changed', {})
  let catalog = catalogFingerprint(db.getRepos())

  /** Answers whether they differ from the last listing. */
  async function relist(path: string): Promise<boolean> {
    // A failure becomes undefined, with the fingerprint `"failed"`, which no array of remotes can
    // have. Failing twice in a row is thus no difference, but failing after a success is one,
    // although the old remotes are kept.
    const remotes = await git.listRemotes(path).catch(() => undefined)
    const before = listed.get(path)
    const fingerprint = JSON.stringify(remotes ?? 'failed')
    listed.set(path, { fingerprint, remotes: remotes ?? before?.remotes })
    return fingerprint !== before?.fingerprint
  }

  async function refresh() {
    // Before the first `list()` nothing is in `listed`, so nothing is read for remotes that were
    // never asked for.
    const paths = [...pending].filter((path) => listed.has(path))
    // Emptied before the first await, so that a change during the listing finds the set idle and
    // starts a round of its own.
    pending.clear()
    const outcomes = await mapSettledWithConcurrency(paths, concurrentRepos, relist)
    if (outcomes.some((outcome) => outcome.status === 'fulfilled' && outcome.value)) announce()
  }

  function noteChanged(paths: readonly string[]): void {
    const wasIdle = pending.size === 0
    // A path that belongs to no repository of the catalog is dropped here.
    for (const repo of paths.flatMap((path) => repoAt(path) ?? [])) pending.add(repo.path)
    // Changes noted before the microtask runs share one refresh, and so one announcement.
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
      // Read again, as the catalog may have changed while git ran. A repository added meanwhile
      // has no listing yet and is read from its files, with `failed` set.
      const repos = db.getRepos()
      for (const path of listed.keys()) if (!repos.some((repo) => repo.path === path)) listed.delete(path)
      return Promise.all(
        repos.map(async ({ id: repoId, path: repoPath }) => {
          const remotes = listed.get(repoPath)?.remotes
          return { repoId, repoPath, remotes: remotes ?? (await readRemotesFromFiles(repoPath)), failed: !remotes }
        }),
      )
    },
  }
}
