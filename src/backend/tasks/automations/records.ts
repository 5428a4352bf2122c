/** Reads the answers of the automation service into records that the rest can trust. */
import { automationProviders, type AiTrigger, type AutomationProvider } from '#common/automations/automation.ts'
import {
  expiredCauses,
  runSkipCodes,
  runStatuses,
  type AutomationRun,
  type AutomationSourceKind,
} from '#common/automations/run.ts'
import { isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'

/** A run that waits for a machine, with everything that it needs. */
export interface ActionableEvent {
  /** The id of the run. */
  id: string
  aiTriggerId?: string
  /**
   * `unsupported` stands for a provider that isn't in `automationProviders`. Its original text is
   * then kept in `providerRaw`, if there is any.
   */
  provider: AutomationProvider | 'unsupported'
  providerRaw?: string
  sourceKind: AutomationSourceKind
  sourceRef: string
  sourceUrl?: string
  sourceEventAt: string
  status: string
  actionId?: string
  prompt?: string
  rootFolder?: string
  baseBranch?: string
  machineId?: string
}

/**
 * `toAutomationRun` compares the whole failure reason with this sentence, so a change of wording
 * here stops older runs from being recognised as stopped by the limit.
 */
export const stoppedByLimitReason = 'the item has fired this automation too often today'

const providerOf = (record: JsonRecord) => automationProviders.find((known) => known === record.provider)

/** The named members of a record, without those that hold no text. */
const textsOf = <Name extends string>(record: JsonRecord, ...names: Name[]) =>
  Object.fromEntries(names.filter((name) => textOf(record[name])).map((name) => [name, record[name]])) as {
    /**
     * The cast is needed because `Object.fromEntries` loses the names. Members without text are
     * left out rather than set to undefined, so spreading the result doesn't overwrite a default
     * that stands before it.
     */
    [Member in Name]?: string
  }

/**
 * The provider decides first: a schedule stays a schedule whatever `sourceKind` says. Of the rest,
 * all but `pr` count as issues, also when the kind is missing.
 */
function automationSourceKind({ sourceKind, provider }: JsonRecord): AutomationSourceKind {
  if (provider === 'schedule') return 'schedule'
  return sourceKind === 'pr' ? 'pr' : 'issue'
}

/**
 * Never refuses a value: something that isn't a record gives a disabled automation with empty
 * texts. The order of the spreads matters, because the empty defaults come first and the texts
 * that were found replace them.
 */
export function toAiTrigger(value: unknown, machineId: string): AiTrigger {
  const record = recordOf(value) ?? {}
  const provider = providerOf(record) ?? 'github'
  // An agent's settings count only together with a prompt; without one, `agentConfig` is left out.
  const hasAgent = textOf(record.prompt) !== undefined && isRecord(record.agentConfig)
  return {
    id: '',
    query: '',
    actionId: '',
    createdAt: '',
    updatedAt: '',
    ...textsOf(record, 'id', 'name', 'query', 'actionId', 'prompt', 'rootFolder', 'baseBranch', 'taskGroup', 'domain'),
    ...textsOf(record, 'machineId', 'lastRun', 'lastRunStatus', 'lastRunError', 'createdAt', 'updatedAt'),
    ...(provider === 'schedule' && textsOf(record, 'scheduleRRule', 'scheduleTimezone', 'scheduleStartDate')),
    provider,
    enabled: record.enabled === true,
    ...(record.runOnce === true && { runOnce: true }),
    ...(record.ignoreOwnActivity === false && { ignoreOwnActivity: false }),
    ...(textOf(record.machineId) && { onThisMachine: record.machineId === machineId }),
    ...(hasAgent && { agentConfig: { ...parseAgentSelection(record.agentConfig) } }),
  }
}

/**
 * A failure code is read from the start of the reason: for a known code `x`, the reason `x: some
 * text` on a failed run gives `failureCode` `x`. An expired run must match its cause exactly.
 * Without a `machineId`, no run counts as being on this machine.
 */
export function toAutomationRun(value: unknown, machineId: string | undefined): AutomationRun {
  const record = recordOf(value) ?? {}
  const status = runStatuses.find((known) => known === record.status) ?? 'unknown'
  const reason = textOf(record.failureReason) ?? ''
  const failureCode = status === 'failed' && runSkipCodes.find((code) => reason.startsWith(`${code}: `))
  const expiredCause = status === 'expired' && expiredCauses.find((cause) => cause === reason)
  return {
    runId: textOf(record.id) ?? '',
    sourceRef: '',
    createdAt: '',
    ...textsOf(record, 'triggerId', 'actionId', 'sourceRef', 'sourceUrl', 'failureReason'),
    ...textsOf(record, 'sourceEventAt', 'claimedAt', 'startedAt', 'finishedAt', 'createdAt'),
    status,
    sourceKind: automationSourceKind(record),
    onThisMachine: machineId !== undefined && record.machineId === machineId,
    ...(failureCode && { failureCode }),
    ...(status === 'dismissed' && !record.claimedAt && reason === stoppedByLimitReason && { stoppedByLimit: true }),
    ...(expiredCause && { expiredCause }),
  }
}

/**
 * Unlike `toAiTrigger`, this doesn't fall back to `github` for an unknown provider, so callers can
 * tell such an event apart.
 */
export function toActionableEvent(value: unknown): ActionableEvent {
  const record = recordOf(value) ?? {}
  const provider = providerOf(record)
  const providerRaw = !provider && textOf(record.provider)
  // A branch of nothing but spaces becomes an empty text and is then left out, like a missing one.
  const baseBranch = textOf(record.baseBranch)?.trim()
  return {
    id: '',
    sourceRef: '',
    sourceEventAt: '',
    status: '',
    ...textsOf(record, 'id', 'aiTriggerId', 'sourceRef', 'sourceUrl', 'sourceEventAt', 'status'),
    ...textsOf(record, 'actionId', 'prompt', 'rootFolder', 'machineId'),
    provider: provider ?? 'unsupported',
    sourceKind: automationSourceKind(record),
    ...(providerRaw && { providerRaw }),
    ...(baseBranch && { baseBranch }),
  }
}
