/*
 * Combines the task, what is remembered of its launch and the current phase into props for
 * `LaunchStagePanel`. The task and the remembered facts may both be missing at first, and the
 * panel is drawn all the same. If the task waits for a sign-in, the agent's step says so and a
 * button opens the sign-in dialog.
 */
import { findAwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import { useAgentNames } from '#ui/agents/agent-names.ts'
import { usePendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import type { OpenLaunchPhase } from '../launch-progress.ts'
import { launchStageFacts } from './launch-stage-facts.ts'
import { LaunchStagePanel, type LaunchSurface } from './launch-stage-panel.tsx'

interface StartingStagePanelProps {
  taskId: string
  /**
   * Without a phase, the facts decide: a worktree counted as missed is taken as one still being
   * made, and the stage is 'creating'. `listLaunchSteps` marks the place as skipped only after
   * that stage, so this keeps it from being written off too soon.
   */
  phase: OpenLaunchPhase | 'refreshing-base' | undefined
  surface?: LaunchSurface
}

/** A task that is there, and whose first session is still starting. */
export function StartingStagePanel({ taskId, phase, surface = 'canvas' }: StartingStagePanelProps) {
  const { data: task } = useTask(taskId)
  const info = usePendingLaunchInfo(taskId)
  const nameOf = useAgentNames()
  const openSignIn = useOpenAttemptDialog()
  const awaited = task ? findAwaitedSignIn(task) : undefined
  // The remembered name wins over the one looked up for the awaited adapter. With neither,
  // undefined lets the step list use its general word for the agent.
  const agentName = info?.agentName ?? (awaited && nameOf(awaited.adapterId))
  const facts = launchStageFacts(task ?? undefined, info)
  // The task can be there before the first word of its launch.
  const isPreparing = phase === 'preparing' || (phase === undefined && facts.worktreeMissed)
  return (
    <LaunchStagePanel
      {...facts}
      stage={isPreparing ? 'creating' : 'starting'}
      refreshingBase={phase === 'refreshing-base'}
      awaitsSignIn={awaited !== undefined}
      onSignIn={
        awaited &&
        openSignIn &&
        ((opener) => {
          const { adapterId, accountId } = awaited
          const prompt = { adapterId, adapterName: nameOf(adapterId), authMethods: [] }
          // The launch goes on by itself.
          openSignIn({ prompt, accountId }, opener)
        })
      }
      agentName={agentName}
      sessionKind={info?.sessionKind}
      surface={surface}
    />
  )
}
