/*
 * Wraps the one generic service function in a method for each request, adds the machine's id to
 * what is sent, and turns the untyped answers into triggers, runs and events. It works the same
 * for any `AutomationService`, and a refusal reaches the caller as a rejected promise.
 */
import type { AiTriggerInput } from '#common/automations/automation.ts'
import { textOf } from '#common/json/read.ts'
import type { AutomationRunVerdict } from '#backend/storage/tables/automation-runs.ts'
import { toActionableEvent, toAiTrigger, toAutomationRun } from '../records.ts'
import type { AutomationRequests, AutomationService, RunFailure } from './automation-service.ts'

/** Sends this machine's requests to the automation service. Its callers don't know where the service runs. */
export function createAutomationClient(service: AutomationService, machineId: string) {
  // `machineId` comes last in the spread, so it wins over one that a request might carry.
  const ask = <Name extends keyof AutomationRequests>(name: Name, request: AutomationRequests[Name]) =>
    service(name, { ...request, machineId })
  const asTrigger = (record: unknown) => toAiTrigger(record, machineId)
  const asRun = (record: unknown) => toAutomationRun(record, machineId)
  // An answer that isn't a list counts as an empty one, so callers can map it without a check.
  const listOf = (answer: unknown): unknown[] => (Array.isArray(answer) ? answer : [])

  return {
    listTriggers: async () => listOf(await ask('listTriggers', {})).map(asTrigger),
    createTrigger: (input: AiTriggerInput) => ask('createTrigger', { input }).then(asTrigger),
    updateTrigger: (id: string, input: AiTriggerInput) => ask('updateTrigger', { id, input }).then(asTrigger),
    setEnabled: (id: string, enabled: boolean) => ask('setEnabled', { id, enabled }).then(asTrigger),
    runNow: (id: string) => ask('runNow', { id }).then(asTrigger),
    // Drops the answer, so callers get nothing to rely on.
    deleteTrigger: (id: string) => ask('deleteTrigger', { id }).then(() => {}),
    listRuns: async (page: AutomationRequests['listRuns']) => listOf(await ask('listRuns', page)).map(asRun),
    // An empty answer stands for an unknown run and must not reach the conversion.
    getRun: (runId: string) => ask('getRun', { runId }).then((record) => (record ? asRun(record) : undefined)),
    // `map` also passes the index, which a second parameter of `toActionableEvent` would receive.
    listEvents: async () => listOf(await ask('listEvents', {})).map(toActionableEvent),
    /** Claims a run. Answers `claimed`, or the word for why that failed. */
    claimRun: async (runId: string) => textOf(await ask('claimRun', { runId })) ?? 'unknown',
    reportRun: (runId: string, verdict: AutomationRunVerdict, reason: string | null) =>
      ask('reportRun', { runId, verdict, reason }),
    skipRun: (runId: string, failure: RunFailure) => ask('skipRun', { runId, failure }),
  }
}

export type AutomationClient = ReturnType<typeof createAutomationClient>
