/*
 * Controls around the panel of conversations that can be continued: a pill that switches to it and
 * back, a badge with the number of live ones, and the panel's header. None of them holds state;
 * whether the panel is open and how many are live come in as props, and presses go out through
 * callbacks.
 */
import { History, MessagesSquare, PenLine, X } from 'lucide-react'
import { HideFromStage } from '#ui/components/fit/fit-stage.tsx'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './continue-external.module.css'

/**
 * The button's own `onToggle` is left out because the pill declares one without arguments.
 */
interface ContinueExternalPillProps extends Omit<ButtonProps, 'onToggle'> {
  open: boolean
  onToggle: () => void
  /** The button stands among tabs. */
  tab?: boolean
}

/** Switches between a new task's composer and the conversations that can be continued. */
export function ContinueExternalPill({ open, onToggle, tab = false, className, ...props }: ContinueExternalPillProps) {
  const t = useTranslation()
  const Icon = open ? PenLine : History
  // Icon and label name where a press leads, not what is showing: while the panel is open they
  // offer the composer. The label also serves as `aria-label`, so the button keeps its name when
  // the visible text is hidden.
  const label = t(open ? 'continueExternal.pill.compose' : 'continueExternal.pill.sessions')
  return (
    <Button
      size="sm"
      {...props}
      aria-expanded={open}
      aria-label={label}
      className={mergeClassNames(!tab && styles.pill, className)}
      onClick={onToggle}
    >
      <Icon aria-hidden />
      <HideFromStage at={1}>{label}</HideFromStage>
    </Button>
  )
}

export function LiveSessionsBadge({ count }: { count: number }) {
  const t = useTranslation()
  return (
    <span className={styles.live}>
      <span aria-hidden className={styles.dot} />
      {t('continueExternal.live', { count })}
    </span>
  )
}

interface ContinueExternalHeaderProps {
  /** The id of the panel's title. */
  titleId: string
  live: number
  backLabel: string
  onBack: () => void
}

/**
 * With `live` at 0 the badge is left out, so the header doesn't announce zero.
 */
export function ContinueExternalHeader({ titleId, live, backLabel, onBack }: ContinueExternalHeaderProps) {
  const t = useTranslation()
  return (
    <header className={styles.header}>
      <MessagesSquare aria-hidden className={styles.icon} />
      <h2 id={titleId}>{t('continueExternal.title')}</h2>
      {live > 0 && <LiveSessionsBadge count={live} />}
      <span className={styles.spacer} />
      <IconButton label={backLabel} onClick={onBack}>
        <X />
      </IconButton>
    </header>
  )
}
