import { FolderPlus } from 'lucide-react'
import { useRef, type ComponentProps, type MouseEvent, type ReactNode } from 'react'
import { FitStageScope, fitPart, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './composer-card.module.css'

/** The frame around a prompt's text field. `working` shows that the agent is at work. */
export const ComposerCardFrame = ({
  working = false,
  className,
  children,
  ...props
}: ComponentProps<'div'> & { working?: boolean }) => (
  <div
    data-slot="composer-card"
    {...props}
    className={mergeClassNames(styles.frame, working && styles.working, className)}
  >
    {working && <span aria-hidden className={styles.ring} />}
    {children}
  </div>
)

interface ComposerCardTopRowProps {
  /** The tabs of the composer. */
  children: ReactNode
  afterTabs?: ReactNode
  trailing?: ReactNode
  /** How far the row is reduced for lack of room. Without it, the row measures itself. */
  fitStage?: number
}

export function ComposerCardTopRow({ children, afterTabs, trailing, fitStage }: ComposerCardTopRowProps) {
  const row = useRef<HTMLDivElement>(null)
  const measured = useFitStage(row, 1)
  const stage = fitStage ?? measured
  return (
    <div ref={row} className={styles.row}>
      <FitStageScope stage={stage}>
        <div
          {...fitPart}
          data-slot="composer-tabs"
          className={mergeClassNames(styles.tabs, stage > 0 && styles.wrapping)}
        >
          {children}
          {afterTabs}
        </div>
        {/* An empty group would still take a gap. */}
        {trailing && (
          <div {...fitPart} className={styles.group}>
            {trailing}
          </div>
        )}
      </FitStageScope>
    </div>
  )
}

const mostCompactFooter = 7

interface ComposerCardFooterProps {
  start: ReactNode
  end: ReactNode
  /** How far the row is reduced for lack of room. Without it, the row measures itself. */
  fitStage?: number
}

/**
 * Keeps the focus in the text field when somebody presses beside the buttons. That happens with a double-click, too,
 * when its first click has removed the button.
 */
function keepFocus(event: MouseEvent): void {
  const target = event.target as Element
  const isInMenu = !event.currentTarget.contains(target)
  if (!isInMenu && !target.closest('button')) event.preventDefault()
}

/** The row below the text. `end` comes first for screen readers and the Tab key, because it holds the send button. */
export function ComposerCardFooter({ start, end, fitStage }: ComposerCardFooterProps) {
  const row = useRef<HTMLDivElement>(null)
  const measured = useFitStage(row, mostCompactFooter)
  const stage = fitStage ?? measured
  return (
    <div ref={row} className={styles.row} onMouseDown={keepFocus}>
      <FitStageScope stage={stage}>
        <div {...fitPart} className={mergeClassNames(styles.end, stage === mostCompactFooter && styles.wrapping)}>
          {end}
        </div>
        <div {...fitPart} className={styles.start}>
          {start}
        </div>
      </FitStageScope>
    </div>
  )
}

export const ComposerChipRow = ({ className, ...props }: ComponentProps<'div'>) => (
  <div {...props} className={mergeClassNames(styles.chips, className)} />
)

/** Opens the choice of a repository. */
export function AddRepoTab({ labelled = false, ...props }: Omit<ButtonProps, 'children'> & { labelled?: boolean }) {
  const t = useTranslation()
  const tooltip = t('taskComposer.tab.repoTooltip')
  const icon = <FolderPlus aria-hidden />
  return labelled ? (
    <Button variant="quiet" size="sm" {...props}>
      {icon}
      {t('taskComposer.tab.repo')}
    </Button>
  ) : (
    <IconButton variant="quiet" size="sm" {...props} label={tooltip}>
      {icon}
    </IconButton>
  )
}
