/*
 * Chooses the view for a session from its record and keeps what has to outlast a change of view.
 * `sessionViewModeOf` gives the mode, ModeView draws the view for it, and the host compares id and
 * mode with those of the last render. When a watched conversation becomes one of Orvane's own, it
 * announces that to screen readers, worded by whether the person asked for it here; ModeView
 * reports that through `onContinueHereChange`.
 */
import { useState } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import { KeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNoteShownSession } from '#ui/foundation/shown-sessions.ts'
import { useReadLastReplyCommand } from '#ui/session/read-aloud/use-read-aloud.ts'
import { ArchivedTerminalSession } from '#ui/session/resume/archived-session.tsx'
import { TerminalModeSessionView } from '#ui/session/terminal-mode/terminal-mode-session-view.tsx'
import { TaskLinksScope } from '#ui/session/transcript/rows/content/task-links.tsx'
import { ChatSessionView, type ChatSessionViewProps } from './chat/chat-session-view.tsx'
import { ExternalSessionView } from './external/external-session-view.tsx'
import type { TaskScope } from './external/move-conversation.ts'
import { sessionViewModeOf, type SessionViewMode } from './session-view-mode.ts'

export interface SessionViewHostProps extends ChatSessionViewProps {
  taskScope: TaskScope | undefined
}

/**
 * Id and mode as last drawn, kept to notice a change during the next render.
 */
interface Shown {
  id: string
  mode: SessionViewMode
  /** The announcement of the last change, for screen readers. */
  announcement: PlainMessageKey | null
}

/** Shows a session in the view for its agent: a chat, a terminal, or a watched conversation. */
export function SessionViewHost({ taskScope, ...props }: SessionViewHostProps) {
  const t = useTranslation()
  const { session, active = false, collapsed = false, onAdopted } = props
  const { id } = session
  const mode = sessionViewModeOf(session)
  useReadLastReplyCommand(id, active && !collapsed)
  // The hook stands first in the condition on purpose: behind `!collapsed` it would be skipped in
  // some renders, and React needs the same hooks in the same order.
  useNoteShownSession(id, !useIsHidden() && !collapsed)
  const [shown, setShown] = useState<Shown>({ id, mode, announcement: null })
  /** The id of the session that the person has just taken over. */
  const [continuedHere, setContinuedHere] = useState<string | null>(null)
  // Sets state while rendering, so React renders again before anything is painted. `setShown`
  // stores the current id and mode, which makes this condition false the next time and ends the
  // loop.
  if (shown.id !== id || shown.mode !== mode) {
    const isArrival = shown.id === id && shown.mode === 'external' && active
    const arrival = continuedHere === id ? 'agent.externalView.continuedHere' : 'agent.externalView.readyHere'
    setShown({ id, mode, announcement: isArrival ? arrival : null })
    setContinuedHere(null)
  }
  // The key gives another session a fresh view without the state of the former one. The status
  // region stands outside ModeView, so it stays mounted while the view changes and its new text
  // can be read out.
  return (
    <>
      <ModeView
        key={id}
        {...props}
        mode={mode}
        taskScope={taskScope}
        collapsed={collapsed}
        active={active}
        onAdopted={onAdopted}
        onContinueHereChange={(isMoving) => setContinuedHere(isMoving ? id : null)}
      />
      <VisuallyHidden role="status">{shown.announcement && t(shown.announcement)}</VisuallyHidden>
    </>
  )
}

interface ModeViewProps extends ChatSessionViewProps {
  mode: SessionViewMode
  taskScope: TaskScope | undefined
  onContinueHereChange: (isMoving: boolean) => void
}

function ModeView({ mode, taskScope, onContinueHereChange, ...props }: ModeViewProps) {
  const { session, active = false, collapsed = false, onAdopted, onAuthRecoveryRequired, onOpenSession } = props
  // Must come before the next check, which would open a live terminal for an archived session too.
  // Archived chats go on to ChatSessionView.
  if (mode === 'terminal' && session.archived) return <ArchivedTerminalSession session={session} />
  if (mode === 'terminal') {
    return <TerminalModeSessionView {...{ session, active, collapsed, onAuthRecoveryRequired, onOpenSession }} />
  }
  return (
    <KeyboardZone name="chat">
      <TaskLinksScope taskId={session.taskId} repoId={session.repoId}>
        {mode === 'external' ? (
          <ExternalSessionView {...{ session, active, taskScope, onAdopted, onContinueHereChange }} />
        ) : (
          <ChatSessionView {...props} />
        )}
      </TaskLinksScope>
    </KeyboardZone>
  )
}
