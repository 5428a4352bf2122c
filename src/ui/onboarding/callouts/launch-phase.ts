import type { SessionRecord } from '#common/session/record.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { usePendingLaunchInfos, type PendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { gaveUpMs } from '#ui/session/view/prompts/use-launch-phase.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'

/** How far a task's first session is: its agent starts, works on its first answer, or needs nobody's attention any more. */
export type OnboardingLaunchPhase = 'opening' | 'firstTurn' | 'settled'

type Session = Pick<
  SessionRecord,
  'id' | 'taskId' | 'state' | 'createdAt' | 'lastSentAt' | 'lastReceivedAt' | 'lastStateChangeAt'
>
type Launch = Pick<PendingLaunchInfo, 'launchSessionId' | 'prompted'>

/** Whoever waits longer for a first answer has turned to something else. */
const firstTurnMs = 300_000

function sessionLaunchPhase({ state, lastSentAt, lastReceivedAt }: Session, launch: Launch): OnboardingLaunchPhase {
  if (state === 'spawning') return 'opening'
  if (state === 'running') return lastReceivedAt === undefined ? 'firstTurn' : 'settled'
  const isResting = state === 'initialized' || state === 'idle'
  return isResting && launch.prompted && lastSentAt === undefined ? 'opening' : 'settled'
}

interface LaunchContext {
  sessions: readonly Session[]
  /** The ids of the tasks whose launch starts a session that isn't there yet. */
  tasksAwaitingSession: ReadonlySet<string>
  /** Milliseconds. */
  now: number
}

export function onboardingLaunchPhase(
  taskId: string,
  launch: Launch,
  { sessions, tasksAwaitingSession, now }: LaunchContext,
): OnboardingLaunchPhase {
  const { launchSessionId } = launch
  const [session] = sessions
    .filter((each) => (launchSessionId === undefined ? each.taskId === taskId : each.id === launchSessionId))
    .toSorted((one, other) => (one.createdAt < other.createdAt ? -1 : 1))
  if (!session) return launchSessionId === undefined && tasksAwaitingSession.has(taskId) ? 'opening' : 'settled'
  const phase = sessionLaunchPhase(session, launch)
  // Once it is up, an agent that doesn't go on isn't waited for.
  const patienceMs = phase === 'firstTurn' ? firstTurnMs : session.state === 'spawning' ? Infinity : gaveUpMs
  return now - (session.lastStateChangeAt ?? now) >= patienceMs ? 'settled' : phase
}

const none: readonly Session[] = []

/** The phases of the tasks that were started from this page. */
export function useOnboardingLaunchPhases() {
  const pending = usePendingLaunches()
  const launches = usePendingLaunchInfos()
  const { data: tasks = [] } = useTasks()
  const { data: sessions = none, isSuccess } = useAgentSessions((all): readonly Session[] =>
    all.filter(({ taskId }) => taskId !== undefined && launches.has(taskId)),
  )
  const upSince = sessions.flatMap(({ lastStateChangeAt }) => lastStateChangeAt ?? [])
  const now = useNextDeadlineNow(upSince.flatMap((at) => [at + gaveUpMs, at + firstTurnMs]))
  const tasksAwaitingSession = new Set(tasks.filter(({ hasLaunchSession }) => hasLaunchSession).map(({ id }) => id))
  const phases = [...launches].map(([taskId, launch]) =>
    onboardingLaunchPhase(taskId, launch, { sessions, tasksAwaitingSession, now }),
  )
  return {
    isKnown: isSuccess,
    opening: phases.includes('opening') || pending.some(({ launch }) => launch.phase.kind !== 'failed'),
    firstTurnRunning: phases.includes('firstTurn'),
  }
}
