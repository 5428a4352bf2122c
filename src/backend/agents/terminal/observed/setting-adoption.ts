import { isDeepStrictEqual } from 'node:util'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { agentDefaultValue, isLaunchTimeOption } from '#common/agents/selection/config-options.ts'

export type CliSetting = 'mode' | 'effort'

/** What the program last said of each setting. */
export type LaunchReports = Partial<Record<CliSetting, string>>

export type CliSettingAdoption =
  | { kind: 'none' }
  /**
   * What was reported changes no setting. `baseline`: it is the program's first word on the setting.
   * `indistinguishable`: no launch could repeat the change. `dropped`: Orvane doesn't know the value.
   */
  | { kind: 'baseline' | 'indistinguishable' | 'dropped'; reports: LaunchReports }
  | { kind: 'adopted'; reports: LaunchReports; applied: LaunchOverrides; overrides: LaunchOverrides; persist: boolean }

export interface CliSettingChange {
  setting: CliSetting
  value: string | undefined
  effortOption: SessionConfigOption | undefined
  reports: LaunchReports
  /** `overrides` are the choices for the session, `applied` those that the running program has. */
  overrides: LaunchOverrides
  applied: LaunchOverrides
  sanitize: (overrides: LaunchOverrides) => LaunchOverrides
  modeArgs: ((modeId: string) => string[]) | undefined
}

/** Whether what the person changed inside the program is to hold for the session's next launches too. */
export function decideCliSettingAdoption(change: CliSettingChange): CliSettingAdoption {
  const { setting, value, overrides, sanitize, modeArgs } = change
  const accessor = accessorOf(change)
  const before = change.reports[setting]
  const isReserved = setting === 'effort' && value === agentDefaultValue
  if (!value || isReserved || !accessor || value === before) return { kind: 'none' }
  const reports = { ...change.reports, [setting]: value }
  if (before === undefined) return { kind: 'baseline', reports }

  const mode = change.applied.modeId ?? before
  if (setting === 'mode' && modeArgs && mode !== value && isDeepStrictEqual(modeArgs(mode), modeArgs(value))) {
    return { kind: 'indistinguishable', reports }
  }
  const applied = sanitize(accessor.patch(change.applied, value))
  if (accessor.read(applied) !== value) return { kind: 'dropped', reports }
  const isChoicePending = accessor.read(overrides) !== accessor.read(change.applied)
  const patched = sanitize(accessor.patch(overrides, value))
  const persist = !isChoicePending && accessor.read(patched) === value
  return { kind: 'adopted', reports, applied, overrides: persist ? patched : overrides, persist }
}

interface Accessor {
  read(overrides: LaunchOverrides): unknown
  patch(overrides: LaunchOverrides, value: string): LaunchOverrides
}

function accessorOf({ setting, effortOption }: CliSettingChange): Accessor | undefined {
  if (setting === 'mode')
    return { read: ({ modeId }) => modeId, patch: (overrides, modeId) => ({ ...overrides, modeId }) }
  if (!effortOption) return undefined
  const { id } = effortOption
  const picks = isLaunchTimeOption(effortOption) ? 'launchConfigOverrides' : 'configOverrides'
  return {
    read: (overrides) => overrides[picks]?.[id],
    patch: (overrides, value) => ({ ...overrides, [picks]: { ...overrides[picks], [id]: value } }),
  }
}
