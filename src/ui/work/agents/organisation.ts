/*
 * Words an organisation's limits on agents, modes and options for the person, in two ways: from
 * the error of a refused request, and by checking the picks of a launch against the cap itself.
 * Both ways share the title for a blocked mode and the names of permission levels.
 */
import type { ModeCap } from '#common/agents/mode-cap.ts'
import { textOf, type JsonRecord } from '#common/json/read.ts'
import { parsePermissionLevel, type PermissionLevel } from '#common/records/permission-level.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { failureData } from './error-kinds.ts'

/** Says what the person's organisation doesn't allow; null for any other error. */
export function orgBlockedTitles(t: Translator, error: unknown): string | null {
  // Undefined also when the refusal carries no record as its data; the function then ends in null,
  // as for an unrelated error.
  const agent = failureData(error, 'agentBlockedByOrg')
  if (agent)
    return t('agent.error.blockedByOrgTitle', { name: text(agent, 'adapterName'), org: text(agent, 'orgName') })
  const mode = failureData(error, 'modeBlockedByOrg')
  if (!mode) return null
  const org = text(mode, 'orgName')
  const level = levelName(t, parsePermissionLevel(mode.maxLevel))
  const modeId = textOf(mode.modeId)
  // Without a mode id, the title is about the strategy as a whole. Any strategy other than
  // 'terminal' is worded as chat.
  if (modeId === undefined) {
    const runAs = t(
      mode.strategy === 'terminal' ? 'settings.agents.mode.terminalTitle' : 'settings.agents.mode.chatTitle',
    )
    return t('agent.error.strategyBlockedByOrgTitle', { org, level, agent: text(mode, 'adapterName'), runAs })
  }
  const name = textOf(mode.modeName) ?? modeId
  return t('agent.error.modeBlockedByOrgTitle', { mode: name, org, allowed: level })
}

/**
 * A missing member becomes empty text, so incomplete error data still gives a title.
 */
const text = (data: JsonRecord, member: string) => textOf(data[member]) ?? ''

const levelName = (t: Translator, level: PermissionLevel | null) => (level ? t(`session.permissionLevel.${level}`) : '')

export interface LaunchSelection {
  overrides?: Pick<LaunchOverrides, 'modeId' | 'configOverrides'>
  configOptions?: readonly Pick<SessionConfigOption, 'id' | 'name' | 'category'>[]
  availableModes?: readonly AgentMode[]
  strategy?: SessionStrategy
}

/** Names the first choice of a launch that the organisation doesn't allow; null when all are allowed. */
export function orgCapViolation(
  t: Translator,
  { orgModeCap: cap }: { orgModeCap?: ModeCap | null | undefined },
  { overrides = {}, configOptions = [], availableModes = [], strategy = 'acp' }: LaunchSelection,
): string | null {
  if (!cap) return null
  const { maxLevel, orgName: org } = cap
  const { configOverrides = {} } = overrides

  // A mode can also be picked through a config option. With `modeId` null, an option 'm' of
  // category 'mode' and `configOverrides` { m: 'plan' }, the mode checked is 'plan'. With neither,
  // the mode check is skipped.
  const modeOption = configOptions.find(({ category }) => category === 'mode')
  const modeId = overrides.modeId ?? textOf(modeOption && configOverrides[modeOption.id])
  if (modeId !== undefined && !cap.allowedModes[strategy].includes(modeId)) {
    const mode = availableModes.find(({ id }) => id === modeId)?.name ?? modeId
    return t('agent.error.modeBlockedByOrgTitle', { mode, org, allowed: levelName(t, maxLevel) })
  }
  // Blocked values are compared as text, so a picked boolean true matches 'true'. When several
  // picks are blocked, the cap's order decides which one is named.
  const blocked = cap.blockedOptions[strategy].find(({ id, value }) => String(configOverrides[id]) === value)
  if (!blocked) return null
  const option = configOptions.find(({ id }) => id === blocked.id)?.name ?? blocked.id
  return t('agent.error.optionBlockedByOrgTitle', { option, org })
}
