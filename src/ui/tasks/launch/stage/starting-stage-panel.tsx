import { usePendingLaunchInfo } from '#ui/session/data/launch-facts.ts'
import { useTask } from '#ui/tasks/data/tasks.ts'
import type { OpenLaunchPhase } from '../launch-progress.ts'
import { launchStageFacts } from './launch-stage-facts.ts'
import { LaunchStagePanel, type LaunchSurface } from './launch-stage-panel.tsx'

interface StartingStagePanelProps {
  taskId: string
  phase: OpenLaunchPhase | 'refreshing-base' | undefined
  surface?: LaunchSurface
}

/** A task that is there, and whose first session is still starting. */
export function StartingStagePanel({ taskId, phase, surface = 'canvas' }: StartingStagePanelProps) {
  const { data: task } = useTask(taskId)
  const info = usePendingLaunchInfo(taskId)
  const facts = launchStageFacts(task ?? undefined, info)
  // The task can be there before the first word of its launch.
  const isPreparing = phase === 'preparing' || (phase === undefined && facts.worktreeMissed)
  return (
    <LaunchStagePanel
      {...facts}
      stage={isPreparing ? 'creating' : 'starting'}
      refreshingBase={phase === 'refreshing-base'}
      awaitsSignIn={phase === 'awaiting-sign-in'}
      agentName={info?.agentName}
      sessionKind={info?.sessionKind}
      surface={surface}
    />
  )
}
