import type { GitExecPort } from '../facade/run-git.ts'

/**
 * The one way in which Orvane changes the refs, the index and the files of a checkout. Somebody may be working there with a
 * git of their own, so they see all of a change or nothing of it:
 *
 *   prepare    the next index and the new files, beside the checkout; nobody waits
 *   lock       git's own index.lock; whoever comes now is told, or waits
 *   compare    index, refs and files are still what the change was prepared for; else prepare anew
 *   swap       files in place, refs all or none, the index last
 *   let go
 *
 * A journal says how far a change has come. `finishChanges` completes or takes back what a crash has cut off.
 */
export interface CheckoutChange {
  /** For the reflogs. */
  reason: string
  /** Each moves only while it is where it was seen. */
  refs: readonly RefMove[]
  /** What is checked out afterwards; undefined for the same branch as before. */
  head: string | undefined
  /** Makes the next index from a copy of the present one. Is called again when another git has written that meanwhile. */
  prepareIndex: (copy: GitExecPort) => Promise<void>
  /** Beside those whose entry in the index changes. */
  files: readonly FileChange[]
}

export interface RefMove {
  ref: string
  from: string | null
  to: string | null
}

/** A file is replaced only while it holds what was seen; a later edit stays, and the change is refused. */
export interface FileChange {
  path: string
  seen: { oid: string; mode: string } | 'absent'
  next: { oid: string; mode: string } | 'absent' | 'trash'
}

export type ChangeOutcome =
  | { is: 'done' }
  /** Nothing was changed. */
  | {
      is: 'refused'
      because: 'index-locked' | 'ref-moved' | 'edited-meanwhile' | 'in-the-way'
      paths: readonly string[]
    }

export interface CheckoutWriter {
  change(worktreePath: string, change: CheckoutChange): Promise<ChangeOutcome>
  /** Before any agent gets a prompt there. */
  finishChanges(worktreePath: string): Promise<void>
}
