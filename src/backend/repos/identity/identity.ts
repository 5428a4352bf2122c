import type { Reading } from '#common/git/reading.ts'

/**
 * Tells whether a repository or a branch is still the one that facts were stored for, and moves all of them together when it
 * has another place or name. Nothing else guesses that from a path or a name.
 */
export interface Identities {
  /** `same`: the file system knows the git folder as the same. `unclear`: only a person can tell it from a copy. */
  recognizeRepository(commonGitDir: string): Promise<Reading<RecognizedRepository>>
  /** A path of the catalog that is gone may be back tomorrow, so a scan adopts nothing that is `unclear`. */
  moveRepository(repoId: string, path: string): Promise<void>
  /** By git's own log of renames, whoever renamed it. */
  followBranch(repoPath: string, name: string): Promise<Reading<{ earlierNames: readonly string[] }>>
}

export type RecognizedRepository =
  | { is: 'new' }
  | { is: 'same'; repoId: string }
  | { is: 'unclear'; repoId: string; because: string }
