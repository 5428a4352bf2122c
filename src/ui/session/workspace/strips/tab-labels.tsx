/*
 * Draws the labels of tabs: a name cut off at a maximum width, an optional qualifier, and for
 * drafts a title taken from the stored text. Both parts follow the fit stage around them: the
 * qualifier goes at stage 2, and the name shrinks at the most compact one. A draft's label
 * subscribes to the drafts, so it changes while the text is being written.
 */
import { useSyncExternalStore } from 'react'
import { HideFromStage, useScopeFitStage } from '#ui/components/fit/fit-stage.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './tab-labels.module.css'
import { mostCompactStage } from './use-tab-fit-stage.ts'

const compactWidth = '4.5rem'

interface TruncatedLabelProps {
  text: string
  maxWidth?: string
  className?: string | undefined
}

/** A label on one line, cut off at a tab's maximum width. */
export function TruncatedLabel({ text, maxWidth = '7.5rem', className }: TruncatedLabelProps) {
  // The same widths stand in data-fit-caps, by default as "0:7.5rem 3:4.5rem", so that attribute
  // and the style have to change together.
  const isCompact = useScopeFitStage() >= mostCompactStage
  return (
    <TruncationTooltip content={text}>
      <span
        data-fit-caps={`0:${maxWidth} ${mostCompactStage}:${compactWidth}`}
        className={mergeClassNames(styles.label, className)}
        style={{ maxWidth: isCompact ? compactWidth : maxWidth }}
      >
        {text}
      </span>
    </TruncationTooltip>
  )
}

interface TabLabelProps {
  label: string
  dimmed?: boolean
  emphasis?: boolean
  /** Says what kind of tab this is. It is the first thing that is left out when there is little room. */
  qualifier?: string | undefined
}

export const TabLabel = ({ label, dimmed = false, emphasis = false, qualifier }: TabLabelProps) => (
  <span className={styles.row}>
    <TruncatedLabel text={label} className={mergeClassNames(dimmed && styles.dimmed, emphasis && styles.emphasis)} />
    {qualifier && (
      <HideFromStage at={2}>
        <span className={styles.qualifier}>{qualifier}</span>
      </HideFromStage>
    )}
  </span>
)

/** The beginning of a draft's text, as its title. */
function useDraftTitle(draftKey: string): string {
  // The snapshot is a string and is compared by value, so changes to other drafts don't redraw
  // this label.
  const text = useSyncExternalStore(taskDrafts.local.subscribe, () => taskDrafts.local.read(draftKey)?.text ?? '')
  // Runs from the first visible character to the end of its line, because the dot stops at a line
  // break.
  return /\S.*/.exec(text)?.[0].trimEnd() ?? ''
}

export function DraftTabLabel({ draftKey, fallback }: { draftKey: string; fallback: string }) {
  const t = useTranslation()
  const title = useDraftTitle(draftKey) || fallback
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span className={styles.row}>
          <TabLabel label={title} qualifier={t('chat.tab.draft')} />
        </span>
      </TooltipTrigger>
      <TooltipContent>{title}</TooltipContent>
    </Tooltip>
  )
}
