import { useEffect } from 'react'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { textsOf } from '#common/json/read.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** Runs that the person has looked at. */
const clearedRuns = createStoredValue('clearedAutomationRuns', textsOf)
/** Runs that the person wants to keep in view, by their keys. The newest pin is the first. */
const pinnedRunsKey = 'automations.pinnedRuns'
/** From the time when each browser kept its own pins. */
const pinsOfBrowser = createStoredValue('pinnedAutomationRuns', textsOf)

/** More than anybody pins: a run that is left out goes without a word. */
const mostKept = 500

export const useClearedRunIds = (): readonly string[] => usePageValue(clearedRuns)

export const clearRuns = (runIds: readonly string[]): void =>
  clearedRuns.update((known) => [...new Set([...runIds, ...known])].slice(0, mostKept))

/** A run that worked on a task is known by it, so that its next run stays pinned. */
const pinKeysOf = ({ runId, taskId }: AutomationRunEntry) => [...(taskId ? [`task:${taskId}`] : []), `run:${runId}`]
const isPinKey = (text: string) => /^(task|run):./.test(text)

const joinPins = (stored: unknown, others: readonly string[]) =>
  [...new Set([...textsOf(stored), ...others])].filter(isPinKey)

function usePinKeys() {
  const { loaded, value } = useAppSetting(pinnedRunsKey)
  const ofBrowser = usePageValue(pinsOfBrowser)
  return { loaded, ofBrowser, pinned: joinPins(value, ofBrowser) }
}

export function usePinnedRuns() {
  const { pinned } = usePinKeys()
  const { mutate } = useChangeSharedSetting()
  return {
    isPinned: (entry: AutomationRunEntry) => pinKeysOf(entry).some((key) => pinned.includes(key)),
    setPinned(entry: AutomationRunEntry, isPinned: boolean) {
      const keys = pinKeysOf(entry)
      const withoutRun = (known: readonly string[]) => known.filter((key) => !keys.includes(key))
      pinsOfBrowser.update(withoutRun)
      mutate({
        key: pinnedRunsKey,
        change(stored) {
          const others = withoutRun(textsOf(stored))
          return isPinned ? [keys[0]!, ...others].slice(0, mostKept) : others
        },
      })
    },
  }
}

/** Gives the pins of this browser to all others. They stay here until that has worked. */
export function useSharePinsOfBrowser(): void {
  const { loaded, ofBrowser } = usePinKeys()
  const { mutateAsync } = useChangeSharedSetting()
  const isDue = loaded && ofBrowser.length > 0
  useEffect(() => {
    if (!isDue) return
    const sharing = mutateAsync({ key: pinnedRunsKey, change: (stored) => joinPins(stored, ofBrowser) })
    const forget = () => pinsOfBrowser.update((known) => known.filter((key) => !ofBrowser.includes(key)))
    logFailure('sharing the pins of this browser', sharing.then(forget))
    // oxlint-disable-next-line react/exhaustive-deps -- once, with what is there by then
  }, [isDue])
}
