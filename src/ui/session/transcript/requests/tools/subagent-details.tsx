/*
 * Lays out the opened body of a subagent's row: prompt, then steps, then result. SubagentRow
 * derives the status and prompt and passes the rendered steps as children, while the result is
 * read here from the call. The prompt and result sections carry segment ids made from the call's
 * id, and each is forced open when its own segment is the target.
 */
import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { subagentResult, type SubagentThread } from '#ui/session/transcript/rows/entries/subagent-threads.ts'
import { useIsTarget } from '#ui/session/transcript/rows/section-open-state.tsx'
import { promptSegment, resultSegment } from '#ui/session/transcript/search/segment-ids.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { CollapsibleSection } from './collapsible-section.tsx'
import styles from './subagent-details.module.css'

interface SubagentDetailsProps {
  call: ToolCallEntry
  status: SubagentThread['status']
  prompt: string | undefined
  /**
   * Told separately, because the children are an opaque node from which this component can't tell
   * whether there is a step.
   */
  hasSteps: boolean
  /** The subagent's steps. */
  children?: ReactNode
}

/** Shows a subagent's prompt, its steps and its answer. */
export function SubagentDetails({ call, status, prompt, hasSteps, children }: SubagentDetailsProps) {
  const t = useTranslation()
  const promptId = promptSegment(call.id)
  const resultId = resultSegment(call.id)
  const isPromptTarget = useIsTarget(promptId)
  const isResultTarget = useIsTarget(resultId)
  // Held back while the subagent runs, so no result section appears before the end. A failed
  // subagent's result is drawn as preformatted text, not as Markdown.
  const result = status === 'running' ? undefined : subagentResult(call)
  // The initializing line needs all three conditions: as soon as a prompt or a step exists, that
  // content takes its place.
  return (
    <>
      {prompt && (
        <CollapsibleSection
          label={t('chat.subagent.prompt')}
          defaultOpen={false}
          forceOpen={isPromptTarget}
          segmentId={promptId}
        >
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
        <CollapsibleSection label={t('chat.subagent.result')} forceOpen={isResultTarget} segmentId={resultId}>
          {status === 'failed' ? <pre className={styles.failure}>{result}</pre> : <MessageMarkdown source={result} />}
        </CollapsibleSection>
      )}
    </>
  )
}
