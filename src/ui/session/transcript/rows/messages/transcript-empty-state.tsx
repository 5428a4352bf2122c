import type { ReactNode } from 'react'
import { SparkleMark } from '#ui/components/primitives/icons/sparkle-mark.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '../elements/message.tsx'
import styles from './transcript-empty-state.module.css'

interface TranscriptEmptyStateProps {
  title?: ReactNode
  description?: ReactNode
  /** Stands below the description: where the session comes from. */
  children?: ReactNode
}

/** Before the first prompt. */
export function TranscriptEmptyState({ title, description, children }: TranscriptEmptyStateProps) {
  const t = useTranslation()
  return (
    <ConversationEmptyState
      title={title ?? t('chat.emptyState.title')}
      description={description ?? t('chat.emptyState.description')}
      icon={<SparkleMark className={styles.mark} />}
    >
      {children}
    </ConversationEmptyState>
  )
}
