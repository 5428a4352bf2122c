import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** What the page shows of a running launch. */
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

/** The most launches that are remembered; never so many run at once. */
const maxLaunches = 50

/** The running launches by their key, the last updated one at the end. */
const launches = createPageValue<ReadonlyMap<string, PendingLaunchInfo>>(new Map())

/** Adds facts to a launch. Those that are left out stay as they were. */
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
/** The running launches by task id. */
export const usePendingLaunchInfos = (): ReadonlyMap<string, PendingLaunchInfo> => usePageValue(launches)
export const usePendingLaunchInfo = (key: string): PendingLaunchInfo | undefined => usePageValue(launches).get(key)
