/*
 * Draws nothing and works through two effects while it is mounted in the main window. One starts
 * the launches that the launcher hands over, and then recovers those that an earlier page left
 * behind. The other listens for agents that could not start for want of a sign-in and opens the
 * dialog for it.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import type { TaskSpawnFailedEvent } from '#common/tasks/launch.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getLauncherBridge } from '#ui/foundation/launcher/launcher-bridge.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { readPendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { keepInLauncher } from '../composer/new-task/composition.ts'
import { parseHandOff } from './hand-off.ts'
import { recoverKeptLaunches } from './kept-launches.ts'
import { useStartLaunch } from './use-start-launch.ts'

/** Starts and shows what the launcher window hands over, and gives back what a page that is gone was launching. */
function useHandedLaunches(): void {
  const router = useRouter()
  const { app } = useBackendClient()
  const startLaunch = useStartLaunch()
  useEffect(() => {
    const bridge = getLauncherBridge()
    function leaveTask(taskId: string): void {
      // Somebody who has moved on to another page is left where they are.
      const isShown = router.latestLocation.pathname === `/task-detail/${encodeURIComponent(taskId)}`
      if (isShown) void router.navigate({ to: '/dashboard' })
    }
    async function consume() {
      // One after another, so the last task handed over is the one that stays in view. A bridge
      // that has nothing to consume counts as an empty list.
      for (const handOff of (await bridge.consumePending?.()) ?? []) {
        const launch = parseHandOff(handOff)
        // Started before its task is shown. A hand-over that holds no launch still has its task
        // opened.
        if (launch) startLaunch(launch)
        await showTask(router, { taskId: handOff.taskId })
      }
    }
    // After that: a launch that was handed over is no lost one.
    const recover = () => recoverKeptLaunches({ app, keepSeed: keepInLauncher, onRecovered: leaveTask })
    logFailure('taking over launches', consume().then(recover))
    // Later hand-overs are only consumed. Recovery runs once each time the effect is set up.
    return bridge.onNavigate?.(() => logFailure('taking over launches', consume()))
  }, [app, router, startLaunch])
}

/** A launch of this page whose agent wants a sign-in asks for it, and goes on by itself afterwards. */
function useSignInForLaunches(): void {
  const { events } = useBackendClient()
  const openSignIn = useOpenAttemptDialog()
  useEffect(() => {
    // With no dialog to open there is nothing to listen for. The effect runs again once there is
    // one.
    if (!openSignIn) return
    function ask({ taskId, adapterId, accountId, error, awaitingSignIn }: TaskSpawnFailedEvent) {
      const info = readPendingLaunchInfo(taskId)
      // Without launch info this page did not start the task, so it does not ask.
      if (!awaitingSignIn || !info) return
      // The error's data has no fixed shape, so it is read field by field instead of being cast.
      const agentMessage = textOf(recordOf(error.data)?.agentMessage)
      const adapterName = info.agentName ?? adapterId
      openSignIn?.({ prompt: { adapterId, adapterName, authMethods: [], agentMessage }, accountId })
    }
    return events.onTaskSessionSpawnFailed(ask)
  }, [events, openSignIn])
}

function Launches() {
  useHandedLaunches()
  useSignInForLaunches()
  return null
}

export default { windows: ['main'], gates: 'inside', Component: Launches } satisfies HostSlot
