/**
 * How a branch's base was chosen: named by the caller, saved by the person, detected and stored, the base of its pull
 * request, recorded or read from where it was created, the default branch, or, for the default branch, its upstream.
 */
export type BaseTier = 'preferred' | 'user' | 'detected' | 'pr' | 'recorded' | 'default' | 'upstream'

export interface MeasuredBase {
  /** The base as it was named: `main`, `origin/main` or a full ref. */
  ref: string
  /** Commits of the branch that the base lacks. */
  ahead: number
  /** The base's tip when it was measured. */
  sha?: string
  /** The commit where the branch left the base. */
  forkPoint?: string
  tier: BaseTier
}

/** `self`: the base would be the branch itself, or the default branch is in step with its upstream or has none. */
export type NoBaseReason = 'none' | 'unborn' | 'self'

interface BaseInputs {
  /** The full refs whose appearing, moving or going can change the answer. */
  dependsOn: string[]
  /** The local default branch, where the answer was worked out from it. */
  defaultBranch?: string
  /** An input could not be read reliably, so the answer holds only until the next read. */
  unpinned?: true
}

export type AheadOfBaseResult = BaseInputs &
  (
    | {
        base: MeasuredBase
        /** The commit that was measured, when not `HEAD`. */ measuredFrom?: string
        reason?: never
      }
    | { base?: never; measuredFrom?: never; reason: NoBaseReason }
  )
