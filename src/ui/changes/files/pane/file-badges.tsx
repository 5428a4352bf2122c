/*
 * Small marks that tell the state of a file: read-only and why, shown as on disk or as of a
 * commit, unsaved, conflicted, loading or failed. They hold no state; what they show comes from
 * their props and the translations. A mark made of an icon or a style also carries text for screen
 * readers, and those with more to say put it in a tooltip that can be reached by keyboard.
 */
import { GitCommitVertical, Lock, RotateCw, TriangleAlert } from 'lucide-react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './pane.module.css'
import type { ReadOnlyReason } from './read-only-reason.ts'

/**
 * Looked up with a `ReadOnlyReason`, so a reason added to that type needs an entry here or the
 * lookup no longer type-checks.
 */
const reasonTexts = {
  commits: 'changesOverlay.readOnlyCommits',
  incoming: 'changesOverlay.readOnlyIncoming',
  symlink: 'changesOverlay.readOnlySymlink',
  encoding: 'changesOverlay.readOnlyEncoding',
  other: 'changesOverlay.readOnlyOther',
} as const

/** `offersWorkingCopy`: the file as it is on disk can be edited instead. */
export const readOnlyReasonText = (t: Translator, reason: ReadOnlyReason, offersWorkingCopy = false): string =>
  t(reason === 'commits' && offersWorkingCopy ? 'changesOverlay.editWorkingCopyTip' : reasonTexts[reason])

interface ReadOnlyBadgeProps {
  reason: ReadOnlyReason
  /**
   * Changes the text only for the reason 'commits'. An incoming change, a symbolic link or an
   * encoding is explained the same way with or without it.
   */
  offersWorkingCopy?: boolean
}

/**
 * The label says only that the file is read-only; the reason itself stands in the tooltip.
 */
export function ReadOnlyBadge({ reason, offersWorkingCopy }: ReadOnlyBadgeProps) {
  const t = useTranslation()
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tooltip by keyboard */}
        <span role="img" tabIndex={0} aria-label={t('changesOverlay.readOnly')} className={styles.mark}>
          <Lock aria-hidden className={iconClass('sm')} />
        </span>
      </TooltipTrigger>
      <TooltipContent>{readOnlyReasonText(t, reason, offersWorkingCopy)}</TooltipContent>
    </Tooltip>
  )
}

/** The file as it is on disk. */
export function WorkingBadge() {
  const t = useTranslation()
  return <TippedBadge label={t('changesOverlay.workingBadge')} tip={t('changesOverlay.workingBadgeTip')} />
}

/** From where on the marks tell of changes. */
export type SincePoint = { kind: 'before-commit'; sha: string } | { kind: 'base'; name: string }

/**
 * Names the point in the label and explains it in the tip. Both are filled from one object, so
 * they can't name different points.
 */
export function SinceChip({ point }: { point: SincePoint }) {
  const t = useTranslation()
  // The return in this branch narrows the type: below it the point must be a commit, and `sha` can
  // be read.
  if (point.kind === 'base') {
    // The name of a base is shown whole, unlike a commit's hash.
    const base = { base: point.name }
    return <TippedBadge label={t('changesOverlay.sinceBase', base)} tip={t('changesOverlay.sinceBaseTip', base)} />
  }
  // The first seven characters: '0123456789ab' is shown as '0123456'. A shorter hash stays as it
  // is.
  const commit = { sha: point.sha.slice(0, 7) }
  return (
    <TippedBadge
      label={t('changesOverlay.sinceBeforeCommit', commit)}
      tip={t('changesOverlay.sinceBeforeCommitTip', commit)}
    />
  )
}

/**
 * Shortens the hash to the same length as `SinceChip`, so one commit reads alike in both.
 */
export function AsOfLabel({ sha }: { sha: string }) {
  const t = useTranslation()
  return (
    <span className={styles.asOf}>
      <GitCommitVertical aria-hidden className={iconClass('sm')} />
      {t('changesOverlay.fileView.asOf', { sha: sha.slice(0, 7) })}
    </span>
  )
}

/**
 * Defined below the components that use it. That works because they read it when they render,
 * after the module has been evaluated.
 */
const TippedBadge = ({ label, tip }: { label: string; tip: string }) => (
  <Tooltip>
    <TooltipTrigger asChild>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tooltip by keyboard */}
      <Badge tabIndex={0}>{label}</Badge>
    </TooltipTrigger>
    <TooltipContent>{tip}</TooltipContent>
  </Tooltip>
)

/**
 * What is seen comes from the style alone, so the hidden text is all that a screen reader gets.
 */
export function UnsavedMark() {
  const t = useTranslation()
  return (
    <span className={styles.unsaved}>
      <VisuallyHidden>{t('changesOverlay.unsavedStatus')}</VisuallyHidden>
    </span>
  )
}

/**
 * The exclamation mark is kept from screen readers, which would read out a bare sign; the hidden
 * text says what it means.
 */
export function ConflictedMark() {
  const t = useTranslation()
  return (
    <span className={styles.conflicted}>
      <span aria-hidden>!</span>
      <VisuallyHidden>{t('changesOverlay.rowConflicted')}</VisuallyHidden>
    </span>
  )
}

/**
 * Also stands in for `FailedReadMark` while a retry runs.
 */
export function LoadingMark() {
  const t = useTranslation()
  return (
    <span role="img" aria-label={t('fileViewer.loading')} className={styles.mark}>
      <Spinner size="sm" />
    </span>
  )
}

interface FailedReadMarkProps {
  path: string
  /**
   * True while the file is being read again after a failure.
   */
  isReading: boolean
  onRetry: () => void
}

/**
 * Returns two siblings without a wrapper, the warning and the retry button, so the parent's layout
 * places them.
 */
export function FailedReadMark({ path, isReading, onRetry }: FailedReadMarkProps) {
  // Must come before the early return: hooks have to run in the same order on each render, and
  // `isReading` changes between renders.
  const t = useTranslation()
  // Replaces the button along with the warning, so a second retry can't be started from here while
  // one is running.
  if (isReading) return <LoadingMark />
  // Used as the icon's accessible name and as the tooltip, so both name the path that failed.
  const label = t('changesOverlay.fileLoadFailed', { path })
  return (
    <>
      <Tooltip>
        <TooltipTrigger asChild>
          {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tooltip by keyboard */}
          <span role="img" tabIndex={0} aria-label={label} className={styles.failed}>
            <TriangleAlert aria-hidden className={iconClass('sm')} />
          </span>
        </TooltipTrigger>
        <TooltipContent>{label}</TooltipContent>
      </Tooltip>
      <IconButton size="xs" label={t('changesOverlay.fileRetryLabel', { path })} onClick={onRetry}>
        <RotateCw aria-hidden />
      </IconButton>
    </>
  )
}
