/*
 * Translates between a stored automation and the flat form the editor works with. `formOfTrigger`
 * fills gaps with defaults so that fields have a value to show, and `buildTriggerInput` goes the
 * other way, sending only what fits the chosen provider. Changing an automation needs both the
 * form and the saved record, because the form says how it is bound to a machine but not to which
 * one.
 */
import type { AiTrigger, AiTriggerInput, AutomationProvider } from '#common/automations/automation.ts'
import { recordOf } from '#common/json/read.ts'

/**
 * "any" has no machine, "here" means this one, and "bound" a machine that isn't this one.
 */
export type RunOn = 'any' | 'here' | 'bound'

/** What the form of an automation holds. */
export interface TriggerForm {
  name: string
  provider: AutomationProvider
  query: string
  /** The Jira site. */
  domain?: string | undefined
  /** Empty when a saved Action runs instead. */
  prompt: string
  /**
   * Not checked until the input is built, where anything `recordOf` finds no record in becomes an
   * empty object.
   */
  agentConfig?: unknown
  actionId: string
  rootFolder: string
  baseBranch: string
  runOnce: boolean
  ignoreOwnActivity: boolean
  runOn: RunOn
  taskGroup: string
  schedule?: { rule: string; timezone: string; startDate: string } | undefined
}

/** The fields that make sense only together. */
export const triggerFormParts: readonly (readonly (keyof TriggerForm)[])[] = [
  ['provider', 'query', 'domain', 'schedule'],
  ['prompt', 'actionId'],
  ['rootFolder', 'baseBranch'],
]

/** `saved` is the automation that is being changed. */
export function buildTriggerInput(form: TriggerForm, saved?: AiTrigger): AiTriggerInput {
  const { provider, runOn, domain, schedule } = form
  // The trimmed prompt decides what runs: if any text is left, it is sent with the agent settings,
  // otherwise the action id is sent. Spaces alone count as no prompt.
  const prompt = form.prompt.trim()
  const taskGroup = form.taskGroup.trim()
  const isBoundHere = saved?.onThisMachine === true
  // An existing binding is kept by sending its id back. "here" on an automation not bound to this
  // machine sends `runHere` instead, and "any" sends an empty `machineId`.
  const staysBound = runOn === 'bound' || (runOn === 'here' && isBoundHere)
  return {
    name: form.name.trim(),
    provider,
    query: form.query,
    rootFolder: form.rootFolder,
    baseBranch: form.baseBranch.trim(),
    ...(prompt ? { prompt, agentConfig: recordOf(form.agentConfig) ?? {} } : { actionId: form.actionId }),
    ...(provider !== 'schedule' && { runOnce: form.runOnce }),
    ...(provider === 'github' && { ignoreOwnActivity: form.ignoreOwnActivity }),
    ...(runOn === 'here' && !isBoundHere
      ? { runHere: true }
      : { machineId: staysBound ? (saved?.machineId ?? '') : '' }),
    ...(taskGroup && { taskGroup }),
    ...(provider === 'jira' && domain && { domain }),
    ...(provider === 'schedule' &&
      schedule && {
        scheduleRRule: schedule.rule,
        scheduleTimezone: schedule.timezone,
        scheduleStartDate: schedule.startDate,
      }),
  }
}

/**
 * The inverse of `buildTriggerInput`, except that the machine's id is reduced to a `RunOn`; hence
 * `saved` is needed on the way back.
 */
export function formOfTrigger(trigger: AiTrigger): TriggerForm {
  const { name, provider, query, prompt, agentConfig, actionId, rootFolder, baseBranch, taskGroup, domain } = trigger
  // Without a rule the form gets no `schedule` at all, even if a zone or start date is stored.
  const { scheduleRRule: rule, scheduleTimezone, scheduleStartDate } = trigger
  return {
    name: name ?? '',
    provider,
    query,
    domain,
    prompt: prompt ?? '',
    agentConfig,
    actionId,
    rootFolder: rootFolder ?? '',
    baseBranch: baseBranch ?? '',
    runOnce: trigger.runOnce ?? false,
    ignoreOwnActivity: trigger.ignoreOwnActivity ?? true,
    runOn: trigger.machineId === undefined ? 'any' : trigger.onThisMachine ? 'here' : 'bound',
    taskGroup: taskGroup ?? '',
    ...(rule && { schedule: { rule, timezone: scheduleTimezone ?? '', startDate: scheduleStartDate ?? '' } }),
  }
}

/** Makes the input for the same automation in another folder. */
export const triggerInputFromSaved = (saved: AiTrigger, rootFolder: string): AiTriggerInput =>
  buildTriggerInput({ ...formOfTrigger(saved), rootFolder }, saved)
