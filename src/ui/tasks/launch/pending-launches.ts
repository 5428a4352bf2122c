import { useMemo } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { PendingLaunch, PendingLaunchPhase } from './pending-launch.ts'

interface LaunchEntry {
  launch: PendingLaunch
  cancel: AbortController
}

/** The launches of this page that have not become tasks yet, by task id. */
const entries = createPageValue<ReadonlyMap<string, LaunchEntry>>(new Map())
/** How many views show a launch now. They also tell of its failure. */
const views = new Map<string, number>()
/** Launches to whose view the person is being led. */
const expectedViews = new Set<string>()

const keep = (taskId: string, entry: LaunchEntry) => entries.set(new Map(entries.read()).set(taskId, entry))

export const pendingLaunchStore = {
  register(launch: PendingLaunch): void {
    keep(launch.taskId, { launch, cancel: new AbortController() })
  },

  get: (taskId: string): PendingLaunch | undefined => entries.read().get(taskId)?.launch,

  setPhase(taskId: string, phase: PendingLaunchPhase): void {
    const entry = entries.read().get(taskId)
    if (entry) keep(taskId, { ...entry, launch: { ...entry.launch, phase } })
  },

  /** A launch that failed runs again, and nobody has cancelled it yet. */
  restart(taskId: string): void {
    const entry = entries.read().get(taskId)
    if (!entry) return
    keep(taskId, { launch: { ...entry.launch, phase: { kind: 'preparing' } }, cancel: new AbortController() })
  },

  remove(taskId: string): void {
    if (!entries.read().has(taskId)) return
    expectedViews.delete(taskId)
    const left = new Map(entries.read())
    left.delete(taskId)
    entries.set(left)
  },

  /** The launch ends at its next step, and what it reads at once. */
  cancel(taskId: string): void {
    const entry = entries.read().get(taskId)
    if (!entry || entry.cancel.signal.aborted) return
    entry.cancel.abort()
    keep(taskId, { ...entry })
  },

  isCancelled: (taskId: string): boolean => entries.read().get(taskId)?.cancel.signal.aborted ?? false,
  /** Fires when the person cancels the launch. */
  signalOf: (taskId: string): AbortSignal | undefined => entries.read().get(taskId)?.cancel.signal,

  /** For whoever leads the person to the launch's view next. A failure may come before that is there. */
  expectView: (taskId: string): void => void expectedViews.add(taskId),

  /** Answers the release. */
  registerView(taskId: string): () => void {
    expectedViews.delete(taskId)
    views.set(taskId, (views.get(taskId) ?? 0) + 1)
    return () => {
      const left = (views.get(taskId) ?? 1) - 1
      if (left > 0) views.set(taskId, left)
      else views.delete(taskId)
    }
  },
  isShown: (taskId: string): boolean => views.has(taskId) || expectedViews.has(taskId),
}

export interface ShownLaunch {
  launch: PendingLaunch
  cancelRequested: boolean
}

const toShown = ({ launch, cancel }: LaunchEntry): ShownLaunch => ({ launch, cancelRequested: cancel.signal.aborted })

/** Nothing once the task is there, or the launch was given up. */
export function usePendingLaunch(taskId: string): ShownLaunch | undefined {
  const entry = usePageValue(entries).get(taskId)
  return entry && toShown(entry)
}

/** In the order in which they were started. */
export function usePendingLaunches(): readonly ShownLaunch[] {
  const known = usePageValue(entries)
  // Lists of thousands of tasks are made anew for another array.
  return useMemo(() => [...known.values()].map(toShown), [known])
}
