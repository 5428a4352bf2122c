import { FileQuestion } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '../rows/elements/message.tsx'

/** Shown when only the agent's own record has the conversation, and that can't be read. */
export function UnavailableTranscript() {
  const t = useTranslation()
  return (
    <ConversationEmptyState
      icon={<FileQuestion aria-hidden />}
      title={t('chat.transcript.unavailable.title')}
      description={t('chat.transcript.unavailable.description')}
    />
  )
}
