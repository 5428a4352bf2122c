import type { StartRole } from '#common/records/session-origin.ts'

const instructions: Record<StartRole, string> = {
  delegate:
    ' as its delegate. When you finish or get stuck, report with session_send to:"parent" and a status (done, blocked with blockedOn, or failed), once per change; put interim updates in a task note.',
  reviewer: ` as its reviewer: check its work and report findings, and don't change files. Report with session_send to:"parent" and a status.`,
  handoff: ` to take over its work. You own it now, and it won't continue it.`,
}
const plainInstruction =
  '. When you finish or get stuck, report with session_send to:"parent" and a status, once per change; put interim updates in a task note.'

/** Tells a started session what it is for. `lead` says who started it and for which work, without a full stop. */
export function roleInstruction(role: StartRole | null | undefined, lead: string): string {
  return lead + (role ? instructions[role] : plainInstruction)
}
