/*
 * Takes a conversation that was begun in another program into a task. The hook first finds the
 * place of the task that matches the conversation's working directory, and attaches that folder
 * when none does. Then it asks for the conversation to be continued there and looks at which task
 * the answered session belongs to. One claim on the conversation spans all of these steps, and an
 * error in between is reported here and comes back as false.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { recordOf, textOf } from '#common/json/read.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { cachedTask } from '#ui/foundation/helpers/place-context.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { useContinueConversation } from '#ui/session/data/conversations.ts'
import { claimSessionAction } from '#ui/session/view/actions/action-flight.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { isSamePlace } from '#ui/work/tasks/task-places.ts'
import { useAttachFolderToTask } from '#ui/work/tasks/task-worktrees.ts'
import { conversationIdOf, workingDirectoryOf, type ExternalTarget } from './external-target.ts'

interface WorktreePlace {
  worktreeId: string
  repoId: string
  path: string
}

export interface ContinueInTaskOptions {
  taskId: string
  /** The task's worktrees that are there. */
  liveWorktrees: readonly WorktreePlace[]
  taskFolderPath: string | null
  /** All folders in which the task's conversations are held. */
  folders: readonly string[]
  /** Hears which session has the conversation now. */
  onConverted?: ((sessionId: string) => void) | undefined
}

/** Goes on in the task with a conversation that was begun elsewhere. Its folder becomes a place of the task. */
export function useContinueExternalInTask({
  taskId,
  liveWorktrees,
  taskFolderPath,
  onConverted,
}: ContinueInTaskOptions): { continueInTask: (target: ExternalTarget) => Promise<boolean>; isPending: boolean } {
  const queryClient = useQueryClient()
  const showTask = useShowTask()
  const { mutateAsync: bindDirectory } = useAttachFolderToTask({ failed: null })
  const { mutateAsync: continueConversation } = useContinueConversation()
  const [isPending, setPending] = useState(false)

  // A live worktree gives its ids. The task's own folder gives an empty place, so that the request
  // names neither worktree nor repo. Any other folder is attached to the task first, which changes
  // the task even if continuing fails afterwards.
  async function findPlace(cwd: string): Promise<Partial<WorktreePlace>> {
    const worktree = liveWorktrees.find(({ path }) => isSamePlace(path, cwd))
    if (worktree) return worktree
    if (taskFolderPath !== null && isSamePlace(taskFolderPath, cwd)) return {}
    return bindDirectory({ taskId, cwd })
  }

  /** False when the conversation stays where it is. */
  async function continueInTask(target: ExternalTarget): Promise<boolean> {
    const conversationId = conversationIdOf(target)
    // Without an id there is nothing to claim or to resume. Leaving before the try means that
    // nothing is pending then and nothing has to be released.
    const release = conversationId === undefined ? null : claimSessionAction('resume', conversationId)
    if (!release) return false
    setPending(true)
    try {
      const { worktreeId, repoId } = await findPlace(workingDirectoryOf(target))
      const session = recordOf(
        await continueConversation({
          target:
            target.kind === 'live'
              ? { kind: 'live', sessionId: target.session.id }
              : { kind: 'stored', session: target.discovered },
          taskId,
          ...(worktreeId !== undefined && { worktreeId }),
          ...(repoId !== undefined && { repoId }),
          startedFrom: { surface: 'session-picker', startedIn: 'task-page' },
        }),
      )
      // The answer is read as loose data. When it holds no id in text form, the conversation
      // counts as not continued.
      const sessionId = textOf(session?.id)
      if (sessionId === undefined) return false
      const owner = textOf(session?.taskId)
      if (owner === undefined || owner === taskId) {
        onConverted?.(sessionId)
        return true
      }
      // Another task owns the session, so that task is shown and onConverted is not called. It
      // still counts as continued. The notice needs the task's name and is left out when the cache
      // doesn't have it.
      showTask({ taskId: owner, sessionId })
      const name = cachedTask(queryClient, owner)?.name
      if (name !== undefined) toast.info({ title: translate('taskDetail.rail.sessionInOtherTask', { task: name }) })
      return true
    } catch (err) {
      reportTaskFailure('agent.resumeFailed', err as Error)
      return false
    } finally {
      // Runs on every way out of the try, early returns included. Otherwise the conversation would
      // stay claimed and could not be tried again.
      release()
      setPending(false)
    }
  }
  return { continueInTask, isPending }
}
