import type { GuardedPlace } from '../deletion-guard.ts'

/**
 * The one way in which a worktree leaves the disk. Its folder goes aside by one rename; what can surely be had again is
 * deleted in the background, and what lay only there stays for 30 days, readable for its owner alone.
 */
export interface RemovedWorktrees {
  /** Fails where the folder can't be moved aside, and has changed nothing then. */
  remove(place: GuardedPlace): Promise<void>
  /** Never over what is there by now: that stays, and so does what was kept. */
  putBack(place: { repoId: string; path: string; branch: string }): Promise<{ files: string[]; inTheWay: string[] }>
  /** Finishes what a crash has cut off, and lets go of what is older than 30 days. */
  sweep(): Promise<void>
}
