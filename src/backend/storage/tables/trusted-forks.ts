import type { TableContext } from '../table-context.ts'

export interface TrustedForkStore {
  isForkTrusted(repoId: string, fork: string): boolean
  trustFork(repoId: string, fork: string): void
  /** Whoever no longer trusts a repository trusts nobody's copy of it either. */
  forgetTrustedForks(repoId: string): void
}

/** Whose copies of a repository the person has allowed to run code. */
export function createTrustedForkStore({ db }: TableContext): TrustedForkStore {
  const selectOne = db.prepare('SELECT 1 FROM trusted_forks WHERE repo_id = ? AND fork = ?')
  const insert = db.prepare(
    'INSERT INTO trusted_forks (repo_id, fork, added_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  )
  const deleteAll = db.prepare('DELETE FROM trusted_forks WHERE repo_id = ?')
  return {
    isForkTrusted: (repoId, fork) => selectOne.get(repoId, fork) !== undefined,
    trustFork: (repoId, fork) => void insert.run(repoId, fork, new Date().toISOString()),
    forgetTrustedForks: (repoId) => void deleteAll.run(repoId),
  }
}
