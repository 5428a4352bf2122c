/**
 * Whose code a place holds. A person who trusts a repository has trusted those who write to it, and nobody else: a worktree
 * made from a fork holds a stranger's settings, hooks and servers, which agent programs run as soon as they start.
 */
export type Provenance =
  | { is: 'own' }
  | { is: 'foreign'; owner: string; trusted: boolean }
  /** Never treated as trusted. */
  | { is: 'unknown'; reason: string }

/** What would run there before anybody was asked: for the question to the person. */
export interface WouldRun {
  file: string
  what: string
}

export interface PlaceTrust {
  provenanceOf(worktreePath: string): Promise<Provenance>
  listWhatWouldRun(worktreePath: string): Promise<readonly WouldRun[]>
  /** For all that comes from this owner's fork of the repository, now and later. */
  trustOwner(repoId: string, owner: string): void
}
