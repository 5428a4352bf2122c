import type { ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { ChatSending } from './sending/use-chat-sending.ts'

export interface ChatComposerProps {
  session: SessionRecord
  /** Of `useChatSending`, which the view calls once. */
  sending: ChatSending
  /** The view is the one that the person works in: the composer takes the focus when it appears. */
  active?: boolean
  /** The agent is at work: what is sent now waits or joins in. */
  turnActive?: boolean
  /** The agent takes prompts while it works. */
  steering?: boolean
  disabled?: boolean
  placeholder?: string
  /** At the left of the buttons, such as the agent's options. */
  options?: ReactNode
  /** Beside the send button, such as the one that stops the agent. */
  actions?: ReactNode
}

/** Where a person writes to the agent of a chat session. The text stands in `sessionDrafts` as it is typed. */
export function ChatComposer(_props: ChatComposerProps): ReactNode {
  return null
}
