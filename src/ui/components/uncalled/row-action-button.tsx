import type { Ref } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import type { IconComponent } from '../primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../primitives/tooltip/tooltip.tsx'
import { Button } from '../primitives/button/button.tsx'
import styles from './row-action-button.module.css'

export interface RowActionButtonProps {
  label: string
  /** The name, when it has to say which row it is for. */
  ariaLabel?: string
  icon: IconComponent
  onClick: () => void
  disabled?: boolean
  /** Shows only while the pointer is on the row around it, which is marked `data-action-row`. */
  destructive?: boolean
  ref?: Ref<HTMLButtonElement>
}

/** Its click is not the row's. */
export const RowActionButton = ({
  label,
  ariaLabel,
  icon: Icon,
  onClick,
  destructive,
  ...props
}: RowActionButtonProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <Button
        data-slot="row-action-button"
        {...props}
        variant="ghost"
        size="xs"
        iconOnly
        aria-label={ariaLabel ?? label}
        className={mergeClassNames(destructive && styles.destructive)}
        onClick={(event) => {
          event.stopPropagation()
          onClick()
        }}
      >
        <Icon />
      </Button>
    </TooltipTrigger>
    <TooltipContent>{label}</TooltipContent>
  </Tooltip>
)
