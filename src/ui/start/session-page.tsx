import { useParams } from '@tanstack/react-router'
import { ChatSessionView } from '#ui/session/view/chat/chat-session-view.tsx'
import { useSessions } from './start-layout.tsx'

export function SessionPage() {
  const { sessionId } = useParams({ strict: false })
  const session = useSessions().data?.find(({ id }) => id === sessionId)
  return session && <ChatSessionView key={session.id} session={session} active />
}
