import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** What is known of a launch while it is under way, to tell the person how it goes. */
export interface PendingLaunchInfo {
  agentName?: string | undefined
  sessionKind?: string | undefined
  clonedRepo?: string | undefined
  readLink?: string | undefined
  unreadLink?: string | undefined
  /** The issue or pull request that it started from. */
  itemRef?: string | undefined
  stagesWorktree?: boolean | undefined
  prompted?: boolean | undefined
  launchSessionId?: string | undefined
}

/** More launches are never under way at once. */
const maxLaunches = 50

/** By the launch's key, the one that was told of last at the end. */
const launches = createPageValue<ReadonlyMap<string, PendingLaunchInfo>>(new Map())

/** Adds to what is known; what is left out stays. */
export function rememberPendingLaunchInfo(key: string, facts: PendingLaunchInfo): void {
  const next = new Map(launches.read())
  const told = Object.entries(facts).filter(([, fact]) => fact !== undefined)
  const merged = { ...next.get(key), ...(Object.fromEntries(told) as PendingLaunchInfo) }
  next.delete(key)
  next.set(key, merged)
  if (next.size > maxLaunches) next.delete(next.keys().next().value!)
  launches.set(next)
}

export const readPendingLaunchInfo = (key: string): PendingLaunchInfo | undefined => launches.read().get(key)
/** By task. */
export const usePendingLaunchInfos = (): ReadonlyMap<string, PendingLaunchInfo> => usePageValue(launches)
export const usePendingLaunchInfo = (key: string): PendingLaunchInfo | undefined => usePageValue(launches).get(key)
