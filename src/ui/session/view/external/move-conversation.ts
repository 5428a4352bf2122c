/*
 * Moves an external conversation into a task, either by continuing it here or by forking it. A
 * move claims the session, settles the folder, adopts the conversation, and then announces the
 * result and reports the session's id. Once claimed, the session is released and the busy flag
 * cleared on success and failure alike, and a failure ends in a toast instead of a rejected
 * promise.
 */
import { useState } from 'react'
import type { AccountChoice } from '#common/agents/account-switch.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ExternalSessionMove } from '#common/agents/discovered-conversation.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { claimSessionAction } from '../actions/action-flight.ts'
import { useAdoptExternalSession } from '../actions/external.ts'
import { isFailure } from '#ui/work/agents/error-kinds.ts'

interface Place {
  worktreeId: string
  repoId: string
}

/** The task and folder to which a conversation is moved. */
export interface TaskScope extends Place {
  taskId: string
  /** Makes the folder first, when it doesn't exist yet. */
  resolve?: () => Promise<Place>
  openSession: (sessionId: string) => void
}

interface MoveOptions {
  session: SessionRecord
  /** Without a task, the conversation keeps its folder. */
  taskScope?: TaskScope | undefined
  /** Called with the id of the session that has the conversation now. */
  onAdopted?: ((sessionId: string) => void) | undefined
  onContinueHereChange: (isMoving: boolean) => void
}

/** Takes over a conversation that runs in an agent program, or a copy of it. */
export function useMoveExternalConversation({ session, taskScope, onAdopted, onContinueHereChange }: MoveOptions) {
  const [isBusy, setBusy] = useState(false)
  const { mutateAsync: adopt } = useAdoptExternalSession()

  async function move(mode: ExternalSessionMove['mode'], row?: AccountChoice): Promise<void> {
    if (!taskScope || isBusy) return
    // The value of isBusy comes from a render, so two calls before the next one both see false.
    // The claim is taken before anything is awaited, and without it the move ends with no state
    // changed.
    const release = claimSessionAction('adopt', session.id)
    if (!release) return
    setBusy(true)
    const isHere = mode === 'continue-here'
    if (isHere) onContinueHereChange(true)
    try {
      // Stands inside the try, so a folder that can't be made is reported like a failed adoption.
      // With no resolve, the ids of the task scope itself are used.
      const { worktreeId, repoId } = (await taskScope.resolve?.()) ?? taskScope
      const adopted = await adopt({
        worktreePath: session.worktreePath,
        move: {
          sessionId: session.id,
          taskId: taskScope.taskId,
          worktreeId,
          repoId,
          mode,
          whileActive: session.state === 'running',
          ...(row && row.state !== 'current' && { accountId: row.accountId }),
        },
      })
      announceText(translate(isHere ? 'agent.externalView.continuedHere' : 'agent.externalView.forked'))
      if (!isHere) taskScope.openSession(adopted.id)
      // Continuing here reports the session's own id; a fork reports the id that adopt returned,
      // and has been opened before this call.
      onAdopted?.(isHere ? session.id : adopted.id)
    } catch (err) {
      if (isHere) onContinueHereChange(false)
      const message = isFailure(err, 'accountNotEligible')
        ? translate('session.continueAs.error.notEligible')
        : undefined
      toast.error({ title: translate('agent.externalView.moveFailed'), message, cause: err })
    } finally {
      release()
      setBusy(false)
    }
  }
  return { move, isBusy, canMove: taskScope !== undefined && !isBusy }
}
