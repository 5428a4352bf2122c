import { X } from 'lucide-react'
import { Children, isValidElement, type ComponentProps, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { IconButton } from '../primitives/button/icon-button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { ChevronDownIcon } from '../primitives/icons/glyphs.tsx'
import { iconClass, type IconComponent } from '../primitives/icons/icon-class.ts'
import styles from './segmented-chip.module.css'

export interface SegmentedChipProps extends ComponentProps<'div'> {
  tone?: 'default' | 'brand' | 'warning' | 'danger'
}

/** `<SegmentedChip><ChipButton chevron>main</ChipButton><ChipRemoveButton onClick={…} /></SegmentedChip>` */
export function SegmentedChip({ tone = 'default', className, children, ...props }: SegmentedChipProps) {
  const elements = Children.toArray(children).filter(isValidElement)
  const secondRow = elements.find(({ type }) => type === ChipSecondRow)
  return (
    <div data-slot="segmented-chip" data-tone={tone} {...props} className={mergeClassNames(styles.chip, className)}>
      <div className={styles.row}>{elements.filter((element) => element !== secondRow)}</div>
      {secondRow}
    </div>
  )
}

/** A direct child of the chip; its segments stand below the others. */
export const ChipSecondRow = ({ children }: { children: ReactNode }) => <div className={styles.row}>{children}</div>

export interface ChipButtonProps extends ComponentProps<'button'> {
  /** For a segment that opens a menu. */
  chevron?: boolean
}

export const ChipButton = ({ chevron = false, className, children, ...props }: ChipButtonProps) => (
  <button
    type="button"
    data-hit-area="block"
    {...props}
    className={mergeClassNames(styles.segment, styles.button, className)}
  >
    <SegmentContent>{children}</SegmentContent>
    {chevron && <ChevronDownIcon size="sm" className={styles.chevron} />}
  </button>
)

/** Says what the chip stands for. */
export const ChipLabel = ({ className, children, ...props }: ComponentProps<'span'>) => (
  <span {...props} className={mergeClassNames(styles.segment, className)}>
    <SegmentContent>{children}</SegmentContent>
  </span>
)

/** Stays reachable, so that its `label` or a tooltip can say why nothing can be chosen. @uncalled */
export const DisabledChip = ({ label, className, children, ...props }: ComponentProps<'span'> & { label: string }) => (
  <span
    role="button"
    tabIndex={0}
    aria-disabled
    aria-label={label}
    {...props}
    className={mergeClassNames(styles.segment, styles.disabled, className)}
  >
    <SegmentContent>{children}</SegmentContent>
  </span>
)

/** Text can only be cut with an ellipsis in an element of its own. */
const SegmentContent = ({ children }: { children: ReactNode }) =>
  Children.map(children, (child) => (typeof child === 'string' ? <span className={styles.text}>{child}</span> : child))

export function ChipRemoveButton({ className, ...props }: Omit<ComponentProps<'button'>, 'children'>) {
  const t = useTranslation()
  return (
    <ChipButton
      aria-label={t('primitives.chip.remove')}
      {...props}
      className={mergeClassNames(styles.remove, className)}
    >
      <X aria-hidden className={iconClass('sm')} />
    </ChipButton>
  )
}

export interface LinkChipActionItem {
  label: string
  icon: IconComponent
  onActivate: () => void
}

/** A button in a chip that is itself a link, or can be dragged: its press is not the chip's. @uncalled */
export const LinkChipAction = ({ action: { label, icon: Icon, onActivate } }: { action: LinkChipActionItem }) => (
  <IconButton
    data-link-chip-action=""
    data-hit-area="block"
    label={label}
    size="xs"
    className={styles.action}
    onPointerDown={(event) => event.stopPropagation()}
    onClick={(event) => {
      event.preventDefault()
      event.stopPropagation()
      onActivate()
    }}
  >
    <Icon className={iconClass('sm')} />
  </IconButton>
)
