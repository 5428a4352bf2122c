import { createContext, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { PendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'

export interface LaunchStageFacts {
  stage: 'opening'
  raised: true
  sessionKind: 'terminal'
  session: SessionRecord
  launch: PendingLaunchInfo
}

/** Draws how far the launch of a task is, in the place of a terminal that it opens. Null where no task is launched. */
export const LaunchStagesContext = createContext<((facts: LaunchStageFacts) => ReactNode) | null>(null)
