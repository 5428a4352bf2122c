/*
 * Keeps the worktree inventory fresh in two ways: a forced refresh that writes its answer into the
 * query cache, and a background inspection of entries whose last one is too old. The inspection
 * runs from an effect that either starts the due batches or sets a timer for the next due time.
 * Views share the set of worktrees under inspection, so they don't ask for the same one twice. The
 * idle-days setting is read and written here too.
 */
import { mutationOptions, useMutation, type QueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useState } from 'react'
import type { WorktreeInventory, WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import { settings } from '#contract/settings/values.ts'
import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useSetSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'

/** Reads the inventory afresh. An older read that is under way can't replace the new answer. */
export function worktreeInventoryRefreshOptions(
  git: Pick<BackendClient['git'], 'listWorktreeInventory'>,
  queryClient: QueryClient,
) {
  const queryKey = queryKeys.worktreeInventory()
  return mutationOptions({
    mutationFn: () => git.listWorktreeInventory({ forceRefresh: true }),
    async onMutate() {
      // Without data yet, the first read is left to run, as it may be the only one to fill the
      // cache.
      if (queryClient.getQueryData(queryKey) !== undefined) await cancelRead(queryClient, queryKey)
    },
    async onSuccess(inventory: WorktreeInventory) {
      // Another read may have begun while the refresh ran, and would overwrite this answer if it
      // ended later.
      await cancelRead(queryClient, queryKey)
      queryClient.setQueryData(queryKey, inventory)
    },
    // `onMutate` may have cancelled a read, so a failed refresh has the inventory read again.
    onError: () => queryClient.invalidateQueries({ queryKey, exact: true }),
  })
}

const inspectionFreshMs = 10 * 60_000
const inspectionBatch = 8
const inspectionRetryMs = 60_000
/** Worktrees that some view of the page inspects right now. */
const inspecting = createPageValue<ReadonlySet<string>>(new Set())

/**
 * Never inspected counts as due since 0, so at once; inspected at 12:00 is due at 12:10.
 */
const dueAt = ({ inspectedAt }: WorktreeInventoryEntry) =>
  inspectedAt === null ? 0 : Date.parse(inspectedAt) + inspectionFreshMs

/**
 * Finds out what would be lost with each of these worktrees, a few at a time and only while the page is seen. Answers
 * whether one of them is being inspected.
 */
export function useWorktreeInventoryInspection(entries: readonly WorktreeInventoryEntry[]): boolean {
  const { git } = useBackendClient()
  const { mutateAsync: inspect, isPending } = useMutation({
    mutationFn: (worktreeIds: string[]) => git.inspectWorktreeInventory(worktreeIds),
  })
  const busy = usePageValue(inspecting)
  const [round, setRound] = useState(0)
  const lookAgain = () => setRound((count) => count + 1)

  /** Answers whether some of it failed. */
  const inspectDue = useEffectEvent(async (isCurrent: () => boolean): Promise<boolean> => {
    let hasFailed = false
    const now = Date.now()
    const due = entries.filter((entry) => dueAt(entry) <= now && !inspecting.read().has(entry.worktreeId))
    for (let start = 0; start < due.length; start += inspectionBatch) {
      // Asked before each batch: a batch that has begun is finished, but no further one starts
      // once the effect is cleaned up or the page hidden.
      if (!isCurrent() || !pageVisibility.isVisible()) break
      const ids = due.slice(start, start + inspectionBatch).map(({ worktreeId }) => worktreeId)
      inspecting.set(new Set([...inspecting.read(), ...ids]))
      try {
        await inspect(ids)
      } catch (err) {
        // A failed batch doesn't stop the ones after it; the caller plans one retry for the whole
        // run.
        hasFailed = true
        pageLog('page', 'inspecting worktrees failed', { err }, 'warn')
      } finally {
        // Takes only its own ids out of the current set, since other views may have changed it
        // during the wait.
        inspecting.set(inspecting.read().difference(new Set(ids)))
      }
    }
    return hasFailed
  })

  // A string of what matters in the entries, so that a new array with the same content doesn't
  // restart the effect.
  const names = JSON.stringify(entries.map(({ worktreeId, inspectedAt }) => [worktreeId, inspectedAt]))
  // Without entries this is Infinity, which leads to neither a timer nor an inspection below.
  const findNextDue = useEffectEvent(() => Math.min(...entries.map(dueAt)))
  useEffect(() => {
    let isCurrent = true
    const next = findNextDue()
    const wait = next - Date.now()
    let timer = Number.isFinite(wait) && wait > 0 ? setTimeout(lookAgain, wait) : undefined
    if (wait <= 0) {
      void inspectDue(() => isCurrent).then((hasFailed) => {
        if (hasFailed && isCurrent) timer = setTimeout(lookAgain, inspectionRetryMs)
      })
    }
    // Takes up what a hidden page left undone, by a new round that runs the effect again.
    const stop = pageVisibility.onVisible(lookAgain)
    return () => {
      isCurrent = false
      clearTimeout(timer)
      stop()
    }
  }, [names, round])

  return isPending || entries.some(({ worktreeId }) => busy.has(worktreeId))
}

const idleDaysSetting = settings['repositories.worktree-idle-days']

export function parseIdleDays(text: string | undefined): number {
  const days = Number.parseInt(text ?? '', 10)
  // NaN fails the comparison too, so an absent text, "abc", "0" and "-3" all give the default,
  // while "14 days" gives 14.
  return days > 0 ? days : idleDaysSetting.defaultValue
}

/** After so many days without a change, a worktree counts as idle. */
export function useWorktreeIdleDays() {
  const { raw } = useSettingWithLocal(idleDaysSetting.key)
  const { mutate, isPending } = useSetSetting()
  return {
    value: parseIdleDays(raw),
    set: (days: number) => mutate({ key: idleDaysSetting.key, value: String(days) }),
    isPending,
  }
}
