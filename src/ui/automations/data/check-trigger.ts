/*
 * Runs one automation at once and judges the result by comparing readings from before and after. A
 * reading that fails only makes the outcome null, whereas a failure of the run itself reaches the
 * caller.
 */
import type { AiTrigger } from '#common/automations/automation.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** What `lastRunStatus` says of a check that worked. */
export const successStatus = 'success'

export type CheckOutcome = 'skipped' | 'failed' | 'new-activity' | 'nothing-new' | null

/** Has an automation look for work at once, and tells whether it found any. */
export async function checkTriggerNow(
  { aiTriggers }: Pick<BackendClient, 'aiTriggers'>,
  id: string,
): Promise<{ trigger: AiTrigger; outcome: CheckOutcome }> {
  // A value of its own, because null already means that there are no runs yet.
  const unknown = Symbol('unknown')
  const readNewestRun = async () => (await aiTriggers.listTriggerRuns(id, null, 1)).runs[0]?.id ?? null
  const readLastRun = async () => {
    const trigger = (await aiTriggers.listTriggers()).find((each) => each.id === id)
    if (!trigger) throw new Error(`automation ${id} not found`)
    return trigger.lastRun
  }
  const orUnknown = <Value>(reading: Promise<Value>) => reading.catch(() => unknown)
  // Both must be in before the run starts, or they might already show its effects.
  const [newestBefore, lastBefore] = await Promise.all([orUnknown(readNewestRun()), orUnknown(readLastRun())])
  const trigger = await aiTriggers.runTriggerNow(id)
  if (newestBefore === unknown || lastBefore === unknown) return { trigger, outcome: null }
  // Comes before the status, which would still be that of an earlier check.
  if (trigger.lastRun === lastBefore) return { trigger, outcome: 'skipped' }
  if (trigger.lastRunStatus !== successStatus) return { trigger, outcome: 'failed' }
  const newest = await orUnknown(readNewestRun())
  if (newest === unknown) return { trigger, outcome: null }
  return { trigger, outcome: newest !== null && newest !== newestBefore ? 'new-activity' : 'nothing-new' }
}
