/*
 * Draws the transcript row of an artifact tool call in one of three forms: publishing, done or
 * failed. `ArtifactToolRow` reads the call's input and status, and the denied calls of the
 * transcript scope, then takes the first form that fits. The wording comes from
 * `artifact-text.ts`, while the row components here only lay out what they are given.
 */
import { CircleAlert, Globe, LoaderCircle } from 'lucide-react'
import type { ReactNode } from 'react'
import type { PublishAction } from '#common/agents/artifact-input.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { CheckIcon } from '#ui/components/primitives/icons/glyphs.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SegmentAttributes } from '#ui/session/transcript/rows/section-open-state.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { isRunning } from '#ui/session/transcript/stream/tool-call-index.ts'
import { ArtifactPreviewButton } from './artifact-preview-button.tsx'
import styles from './artifact-rows.module.css'
import { artifactRejectionText, artifactRowText, publishedName } from './artifact-text.ts'

/** The row of a tool call that publishes, deletes or reads a page. */
export function ArtifactToolRow({ call }: { call: ToolCallEntry }) {
  const t = useTranslation()
  const { permissions } = useTranscriptScope()
  // A call without artifact data is treated as an unknown action, so it still gets a row with
  // general wording.
  const input = call.artifact?.input ?? { action: 'unknown' }
  // Each of the row forms spreads this on its outer element, so the call's id is in the page
  // whichever form is drawn.
  const segment = { 'data-chat-search-segment': call.id }
  const isDenied = permissions.deniedByToolCallId.has(call.toolCallId)
  // This is null for a denied call whose action needs no approval, such as a read; that call goes
  // on to the checks below. A rejection is tested before the status, so it wins over both the
  // publishing and the failed row.
  const rejection = isDenied ? artifactRejectionText(t, input) : null
  if (rejection) return <ArtifactFailedRow text={rejection} segment={segment} />
  if (input.action === 'publish' && isRunning(call.status))
    return <ArtifactPublishingRow input={input} segment={segment} />
  const text = artifactRowText(t, call)
  if (call.status !== 'failed') {
    // For other actions this is `false`, which React draws as nothing.
    const preview = input.action === 'publish' && <ArtifactPreviewButton call={call} name={publishedName(t, input)} />
    return <ArtifactDoneRow text={text} segment={segment} action={preview} />
  }
  // The detail can be missing, and the filter drops it so that no separator is left with nothing
  // between.
  const failure = [text.verb, text.detail, t('aiElements.tool.status.failed')].filter(Boolean).join(' · ')
  return <ArtifactFailedRow text={failure} segment={segment} />
}

interface ApprovalIconBadgeProps {
  tone?: 'default' | 'danger' | 'warning'
  spinning?: boolean
  icon: IconComponent
}

export const ApprovalIconBadge = ({ tone = 'default', spinning: isSpinning = false, icon }: ApprovalIconBadgeProps) => {
  // The loader takes the place of `icon` while the badge spins, so the globe of the publishing row
  // isn't drawn.
  const Icon = isSpinning ? LoaderCircle : icon
  return (
    <span aria-hidden className={mergeClassNames(styles.badge, styles[tone])}>
      <Icon className={iconClass(undefined, isSpinning && spinning)} />
    </span>
  )
}

export function ArtifactPublishingRow({ input, segment }: { input: PublishAction; segment: SegmentAttributes }) {
  const t = useTranslation()
  return (
    <div {...segment} className={styles.publishing}>
      <ApprovalIconBadge spinning icon={Globe} />
      {t('chat.artifact.publishing', { name: publishedName(t, input) })}
    </div>
  )
}

export const ArtifactDoneRow = ({
  text: { verb, detail },
  segment,
  action,
}: {
  text: { verb: string; detail?: string }
  segment: SegmentAttributes
  action?: ReactNode
}) => (
  <div {...segment} className={styles.row}>
    <CheckIcon className={styles.done} />
    <span className={styles.verb}>{verb}</span>
    {detail && <span className={styles.detail}>{detail}</span>}
    {action}
  </div>
)

export const ArtifactFailedRow = ({ text, segment }: { text: string; segment: SegmentAttributes }) => (
  <div {...segment} className={styles.row}>
    <CircleAlert aria-hidden className={iconClass(undefined, styles.failed)} />
    <span>{text}</span>
  </div>
)
