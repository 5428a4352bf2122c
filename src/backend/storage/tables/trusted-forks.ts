import type { TableContext } from '../table-context.ts'

export interface TrustedForkStore {
  isForkTrusted(repoId: string, fork: string): boolean
  trustFork(repoId: string, fork: string): void
  /** Forgets the allowed forks of a repository that is no longer trusted. */
  forgetTrustedForks(repoId: string): void
  /**
   * Stores the addresses of a repository's remotes, and answers all that it has ever had, also those that git has
   * forgotten.
   */
  keepRemotes(repoId: string, remotes: readonly KnownRemote[]): KnownRemote[]
  /** Stores commits that came from somebody else, and answers all that are stored. */
  keepFetched(repoId: string, commits: readonly FetchedCommit[]): FetchedCommit[]
}

export interface KnownRemote {
  name: string
  url: string
}

export interface FetchedCommit {
  commit: string
  source: string
}

/** Forks of repositories, and which of them the person has allowed to run code. */
export function createTrustedForkStore({ db }: TableContext): TrustedForkStore {
  const selectOne = db.prepare('SELECT 1 FROM trusted_forks WHERE repo_id = ? AND fork = ?')
  const insert = db.prepare(
    'INSERT INTO trusted_forks (repo_id, fork, added_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  )
  const deleteAll = db.prepare('DELETE FROM trusted_forks WHERE repo_id = ?')
  const selectRemotes = db.prepare<KnownRemote>('SELECT name, url FROM known_remotes WHERE repo_id = ? ORDER BY name')
  const upsertRemote = db.prepare(
    'INSERT INTO known_remotes (repo_id, name, url) VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET url = excluded.url',
  )
  const selectFetched = db.prepare<FetchedCommit>(
    'SELECT commit_sha AS "commit", source FROM fetched_commits WHERE repo_id = ?',
  )
  const upsertFetched = db.prepare(
    'INSERT INTO fetched_commits (repo_id, commit_sha, source) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  )
  return {
    isForkTrusted: (repoId, fork) => selectOne.get(repoId, fork) !== undefined,
    trustFork: (repoId, fork) => void insert.run(repoId, fork, new Date().toISOString()),
    forgetTrustedForks: (repoId) => void deleteAll.run(repoId),
    keepRemotes(repoId, remotes) {
      const known = new Map(selectRemotes.all(repoId).map(({ name, url }) => [name, url]))
      for (const { name, url } of remotes) {
        if (known.get(name) === url) continue
        upsertRemote.run(repoId, name, url)
        known.set(name, url)
      }
      return [...known].map(([name, url]) => ({ name, url }))
    },
    keepFetched(repoId, commits) {
      for (const { commit, source } of commits) upsertFetched.run(repoId, commit, source)
      return selectFetched.all(repoId)
    },
  }
}
