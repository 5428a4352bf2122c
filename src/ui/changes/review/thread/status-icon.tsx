/*
 * Draws one icon for the state of a comment: the mark of the agent if its session is known, else
 * the icon for the kind of state.
 */
import { CircleCheck, CircleDashed, CircleDot, Send } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import type { CommentStatus } from '../comments/comment-status.ts'

const icons = { unsent: CircleDashed, attached: CircleDot, sent: Send, resolved: CircleCheck } as const

/** The agent that a comment is with, or how far it has come. */
export function StatusIcon({ status }: { status: CommentStatus }) {
  // An attached or sent comment without a session falls through to the icon of its kind.
  if ((status.kind === 'attached' || status.kind === 'sent') && status.session) {
    return <AgentMark adapterId={status.session.adapterId} size={14} />
  }
  const Icon = icons[status.kind]
  return <Icon aria-hidden className={iconClass('sm')} />
}
