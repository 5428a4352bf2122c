import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { QuotableMessage } from '#ui/session/transcript/quotes/quotable-message.tsx'
import type { OnQuote } from '#ui/session/transcript/quotes/quote-locations.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import styles from './cluster-call-list.module.css'
import { ToolCallRow } from './tool-call-row.tsx'

interface ClusterCallListProps {
  calls: readonly ToolCallEntry[]
  /** The ids of the visible calls. The others stay mounted, so that they keep their state. */
  shown: ReadonlySet<string>
  /** Whether the rows around it have a frame. */
  framed: boolean
  onQuote: OnQuote | undefined
  quoteDisabled?: boolean
}

/** The tool calls of an open cluster. Each can be quoted. */
export const ClusterCallList = ({ calls, shown, framed, onQuote, quoteDisabled = false }: ClusterCallListProps) => (
  <div className={mergeClassNames(styles.calls, !framed && styles.aligned)}>
    {calls.map((call) => (
      <div key={call.id} hidden={!shown.has(call.id)}>
        <QuotableMessage messageId={call.id} onQuote={onQuote} quoteDisabled={quoteDisabled}>
          <ToolCallRow call={call} nested />
        </QuotableMessage>
      </div>
    ))}
  </div>
)
