/*
 * Checks what a page sends about automations and passes it on to the `aiTriggers` service.
 * Creating and updating share one schema, so an update must bring the name and the provider again,
 * even if neither changes.
 */
import { z } from 'zod'
import { automationProviders } from '#common/automations/automation.ts'
import type { BackendServices } from '../services.ts'
import { checked, id, optional, optionalText, orNull } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/**
 * Makes a schema for optional text of at most `most` characters; longer text is refused, not cut.
 */
const text = (most: number) => optional(z.string().max(most))
const switched = optional(z.boolean())

/**
 * The values in `agentConfig` pass unchecked, whatever their type.
 */
const triggerInput = z.object({
  name: z.string().max(200),
  provider: z.enum(automationProviders),
  query: text(8_000),
  actionId: text(200),
  prompt: text(100_000),
  agentConfig: optional(z.record(z.string(), z.unknown())),
  rootFolder: text(4096),
  baseBranch: text(255),
  taskGroup: text(100),
  domain: text(2048),
  machineId: text(200),
  scheduleRRule: text(200),
  scheduleTimezone: text(100),
  scheduleStartDate: text(10),
  enabled: switched,
  runOnce: switched,
  ignoreOwnActivity: switched,
  runHere: switched,
})

/**
 * Takes text as well as numbers, as a query string holds only text. Nothing given, or the number
 * 0, becomes 100 and `'25'` becomes 25. The text `'0'` isn't falsy, so it becomes 0 and is
 * refused, like `'abc'`, 2.5 or 1001.
 */
const limit = z
  .union([z.number(), z.string()])
  .nullish()
  .transform((given) => Number(given || 100))
  .pipe(z.int().min(1).max(1000))

/**
 * Waiting tasks come as one text that is split at its commas: `'a,b'` gives two ids, and no text
 * gives an empty list.
 */
export const createAutomationHandlers = ({ aiTriggers }: Pick<BackendServices, 'aiTriggers'>) =>
  ({
    listTriggers: () => aiTriggers.list(),
    createTrigger: checked([triggerInput], (input) => aiTriggers.create(input)),
    updateTrigger: checked([id, triggerInput], (triggerId, input) => aiTriggers.update(triggerId, input)),
    enableTrigger: checked([id], (triggerId) => aiTriggers.enable(triggerId)),
    disableTrigger: checked([id], (triggerId) => aiTriggers.disable(triggerId)),
    runTriggerNow: checked([id], (triggerId) => aiTriggers.runNow(triggerId)),
    deleteTrigger: checked([id], (triggerId) => aiTriggers.remove(triggerId)),
    listTriggerRuns: checked([id, orNull(z.string()), limit], (triggerId, before, most) =>
      aiTriggers.listRuns(triggerId, before || null, most),
    ),
    listAutomationRuns: checked([limit, optionalText], (most, waitingTaskIds) =>
      aiTriggers.listAutomationRuns(most, waitingTaskIds?.split(',') ?? []),
    ),
    stopRun: checked([id], (runId) => aiTriggers.stopRun(runId)),
    listLaunchedTasks: () => aiTriggers.listLaunchedTasks(),
  }) satisfies HandlerSet<'aiTriggers'>
