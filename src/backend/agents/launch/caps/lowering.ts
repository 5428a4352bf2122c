import type { PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { nameOfValue, valuesOf } from '#common/agents/selection/config-options.ts'
import { isModeAllowed, launchCandidates, rankOfOptionValue } from './levels.ts'
import { capOf, isOptionAllowed, type ActiveOrgPolicy } from './org-policy.ts'

/** What has to change for an agent to be as free as its organisation allows. */
export interface ModeLowering {
  /** What is above the cap: a mode id, or an option id, a colon and a value. */
  from: string
  /** What takes its place; null when nothing that the agent offers is allowed. */
  to: string | null
  level: PermissionLevel
  orgName: string
  names?: { from: string; to: string }
}

export interface OptionLowering {
  optionId: string
  toValue: string | null
  lowering: ModeLowering
}

/** What must change in a chat that runs in `modeId`; undefined when it may stay as it is. */
export function planModeLowering(
  { modeLevels }: AgentAdapter,
  modeId: string | undefined,
  active: ActiveOrgPolicy | null,
): ModeLowering | undefined {
  const cap = capOf(active)
  if (!cap || modeId === undefined || isModeAllowed(modeLevels, modeId, cap.maxLevel)) return undefined
  const allowed = launchCandidates(modeLevels).find((candidate) =>
    isModeAllowed(modeLevels, candidate.modeId, cap.maxLevel),
  )
  return { from: modeId, to: allowed?.modeId ?? null, level: cap.maxLevel, orgName: cap.orgName }
}

export function listPermissionOptionsAboveCap({
  adapter,
  active,
  options,
}: {
  adapter: AgentAdapter
  active: ActiveOrgPolicy | null
  options: readonly SessionConfigOption[]
}): OptionLowering[] {
  const cap = capOf(active)
  if (!cap) return []
  const { modeLevels } = adapter
  return options.flatMap((option) => {
    const { id: optionId } = option
    const allows = (value: string) => isOptionAllowed(adapter, 'acp', [optionId, value], cap.maxLevel)
    if (option.type !== 'select' || !modeLevels?.permissionOptions?.includes(optionId)) return []
    if (allows(option.currentValue)) return []
    const rankOf = (value: string) => rankOfOptionValue(modeLevels, optionId, value)
    const allowed = valuesOf(option).filter(({ value }) => allows(value))
    const to = allowed.toSorted((a, b) => rankOf(b.value) - rankOf(a.value))[0]
    const lowering = {
      from: `${optionId}:${option.currentValue}`,
      to: to ? `${optionId}:${to.value}` : null,
      level: cap.maxLevel,
      orgName: cap.orgName,
      names: { from: nameOfValue(option, option.currentValue), to: to?.name ?? '' },
    }
    return [{ optionId, toValue: to?.value ?? null, lowering }]
  })
}
