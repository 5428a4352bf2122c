import { useEffect } from 'react'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { textsOf } from '#common/json/read.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { createStoredValue, type StoredValue } from '#ui/foundation/stored-value.ts'

/** Runs that the person has said something about. The newest is the first. */
interface KeptRuns {
  /** The setting that all windows share. */
  key: string
  /** From the time when each browser kept its own. */
  ofBrowser: StoredValue<string[]>
}

const isPinKey = (text: string) => /^(task|run):./.test(text)

/** The ids of the runs that the person has looked at. */
const clearedRuns: KeptRuns = {
  key: 'automations.clearedRuns',
  ofBrowser: createStoredValue('clearedAutomationRuns', textsOf),
}
/** The pin keys of the runs that the person wants to keep in view. */
const pinnedRuns: KeptRuns = {
  key: 'automations.pinnedRuns',
  ofBrowser: createStoredValue('pinnedAutomationRuns', (stored) => textsOf(stored).filter(isPinKey)),
}

/** More than anybody keeps: a run that is left out goes without a word. */
const mostKept = 500

const joined = (first: readonly string[], others: readonly string[]) => [...new Set([...first, ...others])]

function useKeptRuns({ key, ofBrowser }: KeptRuns) {
  const { loaded, value } = useAppSetting(key)
  const own = usePageValue(ofBrowser)
  return { loaded, own, all: joined(textsOf(value), own) }
}

export const useClearedRunIds = (): readonly string[] => useKeptRuns(clearedRuns).all

export function useClearRuns(): (runIds: readonly string[]) => void {
  const { mutate } = useChangeSharedSetting()
  return (runIds) =>
    mutate({ key: clearedRuns.key, change: (stored) => joined(runIds, textsOf(stored)).slice(0, mostKept) })
}

/** A run that worked on a task is known by it, so that its next run stays pinned. */
const pinKeysOf = ({ runId, taskId }: AutomationRunEntry) => [...(taskId ? [`task:${taskId}`] : []), `run:${runId}`]

export function usePinnedRuns() {
  const { all } = useKeptRuns(pinnedRuns)
  const { mutate } = useChangeSharedSetting()
  return {
    isPinned: (entry: AutomationRunEntry) => pinKeysOf(entry).some((key) => all.includes(key)),
    setPinned(entry: AutomationRunEntry, isPinned: boolean) {
      const keys = pinKeysOf(entry)
      const withoutRun = (known: readonly string[]) => known.filter((key) => !keys.includes(key))
      pinnedRuns.ofBrowser.update(withoutRun)
      mutate({
        key: pinnedRuns.key,
        change(stored) {
          const others = withoutRun(textsOf(stored))
          return isPinned ? [keys[0]!, ...others].slice(0, mostKept) : others
        },
      })
    },
  }
}

/** Gives what this browser has kept to all others. It stays here until that has worked. */
export function useShareRunsOfBrowser(): void {
  useShareOfBrowser(pinnedRuns)
  useShareOfBrowser(clearedRuns)
}

function useShareOfBrowser(runs: KeptRuns): void {
  const { loaded, own } = useKeptRuns(runs)
  const { mutateAsync } = useChangeSharedSetting()
  const isDue = loaded && own.length > 0
  useEffect(() => {
    if (!isDue) return
    const sharing = mutateAsync({ key: runs.key, change: (stored) => joined(textsOf(stored), own) })
    const forget = () => runs.ofBrowser.update((known) => known.filter((key) => !own.includes(key)))
    logFailure('sharing the runs that this browser has kept', sharing.then(forget))
    // oxlint-disable-next-line react/exhaustive-deps -- once, with what is there by then
  }, [isDue])
}
