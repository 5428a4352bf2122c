import type { AutomationRunEntry } from '#common/automations/run.ts'
import { textsOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** Runs that the person has looked at, and those that they want to keep in view. */
const clearedRuns = createStoredValue('clearedAutomationRuns', textsOf)
const pinnedRuns = createStoredValue('pinnedAutomationRuns', textsOf)

const mostCleared = 500
const mostPinned = 50

export const useClearedRunIds = (): readonly string[] => usePageValue(clearedRuns)

export const clearRuns = (runIds: readonly string[]): void =>
  clearedRuns.update((known) => [...new Set([...runIds, ...known])].slice(0, mostCleared))

/** A run that worked on a task is known by it, so that its next run stays pinned. */
const pinKeysOf = ({ runId, taskId }: AutomationRunEntry) => [...(taskId ? [`task:${taskId}`] : []), `run:${runId}`]

export function usePinnedRuns() {
  const pinned = usePageValue(pinnedRuns)
  return {
    isPinned: (entry: AutomationRunEntry) => pinKeysOf(entry).some((key) => pinned.includes(key)),
    setPinned(entry: AutomationRunEntry, isPinned: boolean) {
      const keys = pinKeysOf(entry)
      pinnedRuns.update((known) => {
        const others = known.filter((key) => !keys.includes(key))
        return isPinned ? [keys[0]!, ...others].slice(0, mostPinned) : others
      })
    },
  }
}
