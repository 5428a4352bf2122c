import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { subagentResult, type SubagentThread } from '#ui/session/transcript/rows/entries/subagent-threads.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { CollapsibleSection } from './collapsible-section.tsx'
import styles from './subagent-details.module.css'

interface SubagentDetailsProps {
  call: ToolCallEntry
  status: SubagentThread['status']
  prompt: string | undefined
  hasSteps: boolean
  /** The search in the conversation has found something in the prompt. */
  isSearchTarget?: boolean
  /** The steps. */
  children?: ReactNode
}

/** What a subagent was asked, what it did, and what it answered. */
export function SubagentDetails({
  call,
  status,
  prompt,
  hasSteps,
  isSearchTarget = false,
  children,
}: SubagentDetailsProps) {
  const t = useTranslation()
  const result = status === 'running' ? undefined : subagentResult(call)
  return (
    <>
      {prompt && (
        <CollapsibleSection label={t('chat.subagent.prompt')} defaultOpen={false} forceOpen={isSearchTarget}>
          <MessageMarkdown source={prompt} />
        </CollapsibleSection>
      )}
      {status === 'running' && !prompt && !hasSteps && (
        <p role="status" className={styles.initializing}>
          {t('chat.subagent.initializing')}
        </p>
      )}
      {children}
      {result && (
        <CollapsibleSection label={t('chat.subagent.result')}>
          {status === 'failed' ? <pre className={styles.failure}>{result}</pre> : <MessageMarkdown source={result} />}
        </CollapsibleSection>
      )}
    </>
  )
}
