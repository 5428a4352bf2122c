/*
 * Sends stage changes for one or more tasks and tells the person what became of them. Every change
 * goes through one callback, in a fixed order: ask about agents at work, send, stop the agents of
 * tasks that were really set aside, then announce. A single change is announced there in its own
 * words, while the hook for a selection sums up several by their count.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useCallback } from 'react'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { cachedSessions, cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStopSession } from '#ui/session/view/actions/lifecycle.ts'
import { liveWorkOf } from '#ui/session/view/status/session-facts.ts'
import { confirmStopAgents } from '#ui/shell/hosts/stop-agents.host.tsx'
import { useSetTaskStage } from '#ui/work/tasks/task-stages.ts'
import { holdUntilText } from '../rows/attention-reasons.ts'
import { stageRequestFor, type StageRequest, type StageState } from '#ui/work/tasks/stage-request.ts'

const noLabels: ReadonlyMap<string, string> = new Map()

/**
 * The order of the checks matters. A null stage means back to automatic, and on-hold with a null
 * wake is a hold without an end; a wake that is merely absent falls through to the general
 * sentence. What is left has a condition to put into words.
 */
export function stageAnnouncement(
  { stage, wake }: StageRequest,
  title: string,
  tasks: readonly TaskSummary[],
  t: Translator,
): string {
  if (stage === null) return t('dashboard.stage.announceAutomatic', { title })
  if (stage === 'on-hold' && wake === null) return t('dashboard.holdUntil.announceCleared', { title })
  if (stage !== 'on-hold' || !wake) {
    return t('dashboard.stage.announceSet', { title, stage: t(`approvals.stage.${stage}`) })
  }
  const tasksById = new Map(tasks.map((task) => [task.id, task]))
  const { sentence } = holdUntilText(wake, { pullRequestLabels: noLabels, tasksById, now: Date.now() }, t)
  return t('dashboard.holdUntil.announce', { title, sentence })
}

export interface SentStage {
  request: StageRequest
  title: string
}

export interface StageSending {
  /** The changes are on their way: nobody was at work, or the person agreed. */
  onSend?: () => void
  /** False for callers that say themselves what has become of the tasks. */
  announces?: boolean
}

/**
 * Changes how far tasks are, and answers for each whether it was done. Agents still at work on what is kept for later are
 * stopped, once the person agrees.
 */
export function useSendTaskStage(): (
  changes: readonly SentStage[],
  options?: StageSending,
) => Promise<readonly boolean[]> {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { mutateAsync: setStage } = useSetTaskStage()
  const { mutateAsync: stop } = useStopSession()
  return useCallback(
    async (changes, { onSend, announces = true } = {}) => {
      // Only 'later' stops agents; a task put on hold keeps them running.
      const forLater = new Set(changes.flatMap(({ request }) => (request.stage === 'later' ? [request.taskId] : [])))
      const sessions = cachedSessions(queryClient)
      const atWork = sessions.filter((session) => forLater.has(session.taskId ?? '') && liveWorkOf(session) !== null)
      // One question covers all the changes. If the person declines, nothing is sent, not even for
      // tasks without agents, and each change is answered with false.
      if (atWork.length > 0 && !(await confirmStopAgents({ kind: 'stop', count: atWork.length }))) {
        return changes.map(() => false)
      }
      onSend?.()
      // One failure doesn't hold up the others, and the results keep the order of the changes, so
      // that outcomes can be matched by index below.
      const sent = await Promise.allSettled(changes.map(({ request }) => setStage(request)))
      // Whatever failed has been told by then, and its agents go on.
      const outcomes = sent.map(({ status }) => status === 'fulfilled')
      const aside = new Set(changes.filter((_, index) => outcomes[index]).map(({ request }) => request.taskId))
      // Comes after the stages are stored, so that a refused change costs no running agent. A stop
      // that fails doesn't alter the outcomes.
      await Promise.allSettled(
        atWork.filter(({ taskId }) => aside.has(taskId ?? '')).map(({ id }) => stop({ sessionId: id })),
      )
      const [first] = changes
      // Several changes at once are left to the caller to announce, as one sentence for each would
      // be too many.
      if (announces && first && changes.length === 1 && outcomes[0]) {
        const tasks = cachedTasks(queryClient) ?? []
        announceText(stageAnnouncement(first.request, first.title, tasks, t))
      }
      return outcomes
    },
    [t, queryClient, setStage, stop],
  )
}

/** For several tasks at once. What is done isn't set aside. */
export function useApplyStageToSelection(): (selection: readonly StageState[], stage: TaskStage | null) => void {
  const t = useTranslation()
  const send = useSendTaskStage()
  return (selection, stage) => {
    const isAside = stage === 'on-hold' || stage === 'later'
    // With three tasks selected, one of them done, 'later' goes out for two at most. Stages that
    // don't set a task aside apply to done ones too.
    const changes = selection
      .filter(({ effective }) => !isAside || effective !== 'done')
      .flatMap((state) => {
        const request = stageRequestFor(state, stage)
        return request ? [{ request, title: state.task.name }] : []
      })
    if (changes.length === 0) return
    void send(changes).then((outcomes) => {
      // Counts what succeeded, so four changes with one failure are announced as three. A single
      // change has been announced by the sender already.
      const count = outcomes.filter(Boolean).length
      if (count === 0 || changes.length === 1) return
      announceText(
        stage === null
          ? t('dashboard.selection.progressAnnounceAutomatic', { count })
          : t('dashboard.selection.progressAnnounce', { count, stage: t(`approvals.stage.${stage}`) }),
      )
    })
  }
}
