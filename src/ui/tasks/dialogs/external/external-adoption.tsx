/*
 * Takes over a session that another program runs, as a copy or by moving it here. A fork starts at
 * once, while continuing here first only remembers the session's id. The confirm dialog is open as
 * long as that id is set, and confirming it starts the move. Both ways meet in one function that
 * looks the session up, claims it and sends the move.
 */
import { useState } from 'react'
import type { ExternalSessionMove } from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { claimSessionAction } from '#ui/session/view/actions/action-flight.ts'
import { useAdoptExternalSession } from '#ui/session/view/actions/external.ts'
import { isTurnActive } from '#ui/session/view/status/session-facts.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'

export interface ExternalAdoption {
  /** Goes on with a copy. */
  fork: (sessionId: string) => void
  /** Asks first: the program that holds the conversation loses it. */
  continueHere: (sessionId: string) => void
  /**
   * The id of the session that waits for a confirmation; null while the dialog is closed.
   */
  continueHereTarget: string | null
  continueHereTargetActive: boolean
  cancelContinueHere: () => void
  confirmContinueHere: () => void
  isPending: boolean
}

/** Nothing for a session whose place in the task isn't known. */
function moveInput(
  session: SessionRecord | undefined,
  mode: ExternalSessionMove['mode'],
): ExternalSessionMove | undefined {
  // An empty id is turned away like a missing one.
  if (!session?.taskId || !session.worktreeId || !session.repoId) return undefined
  const { id: sessionId, taskId, worktreeId, repoId } = session
  // Whether a turn is active is read when the move is built, not when the dialog opened, so a turn
  // that began or ended in between is taken into account.
  return { sessionId, taskId, worktreeId, repoId, whileActive: isTurnActive(session), mode }
}

/** Takes conversations over that an agent program runs by itself in a worktree of the task. */
export function useExternalAdoption(sessions: readonly SessionRecord[]): ExternalAdoption {
  const [target, setTarget] = useState<string | null>(null)
  const { mutateAsync: adoptSession, isPending } = useAdoptExternalSession()
  const find = (sessionId: string | null) => sessions.find(({ id }) => id === sessionId)

  async function adopt(sessionId: string, mode: ExternalSessionMove['mode']): Promise<void> {
    const session = find(sessionId)
    const move = moveInput(session, mode)
    // Both modes share one claim for a session: a fork asked for while the same session is being
    // taken over is dropped without a message. Without a move no claim is made.
    const release = move && claimSessionAction('adopt', sessionId)
    if (!release) return
    try {
      // The session is surely there, because moveInput builds a move only from one that was found.
      await adoptSession({ move, worktreePath: session!.worktreePath })
    } catch (err) {
      reportTaskFailure('agent.externalView.moveFailed', err as Error)
    } finally {
      release()
    }
  }

  // Looked up on each render, so the wording of an open dialog follows the session's state. A
  // session that has left the list counts as not active.
  const targetSession = find(target)
  return {
    isPending,
    fork: (sessionId) => void adopt(sessionId, 'fork'),
    continueHere: setTarget,
    continueHereTarget: target,
    continueHereTargetActive: targetSession !== undefined && isTurnActive(targetSession),
    cancelContinueHere: () => setTarget(null),
    // The dialog closes without waiting for the move, so a failure shows up as a report and not in
    // the dialog.
    confirmContinueHere() {
      if (target !== null) void adopt(target, 'continue-here')
      setTarget(null)
    },
  }
}

export function ContinueHereConfirm({ adoption }: { adoption: ExternalAdoption }) {
  const t = useTranslation()
  const { continueHereTarget, continueHereTargetActive: isActive, cancelContinueHere, confirmContinueHere } = adoption
  return (
    <ConfirmDialog
      open={continueHereTarget !== null}
      title={t('agent.externalView.confirmContinueHere.title')}
      description={t(`agent.externalView.confirmContinueHere.${isActive ? 'bodyActive' : 'body'}`)}
      confirmLabel={t('agent.externalView.confirmContinueHere.confirm')}
      onConfirm={confirmContinueHere}
      onClose={cancelContinueHere}
    />
  )
}
