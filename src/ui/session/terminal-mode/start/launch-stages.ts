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

/** Draws the progress of a task's launch in place of the terminal that it opens. Null in views outside of a launch. */
export const LaunchStagesContext = createContext<((facts: LaunchStageFacts) => ReactNode) | null>(null)
