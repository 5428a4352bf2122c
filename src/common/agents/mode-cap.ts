import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'

/** The most that an organisation lets one agent do. */
export interface ModeCap {
  orgName: string
  maxLevel: PermissionLevel
  /** Null: every mode. */
  allowedModes: Record<SessionStrategy, string[] | null>
  /** By option id, the values that would grant more. */
  blockedOptionValues: Record<SessionStrategy, Record<string, string[]>>
}
