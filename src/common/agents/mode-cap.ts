import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionStrategy } from '#common/session/state.ts'

/** The most that an organisation lets one agent do. */
export interface ModeCap {
  orgName: string
  maxLevel: PermissionLevel
  allowedModes: Record<SessionStrategy, string[]>
  /** The values of options that would grant more. */
  blockedOptions: Record<SessionStrategy, { id: string; value: string }[]>
}
