import type { ReactElement, ReactNode } from 'react'
import { mergeClassNames } from '../class-names.ts'
import styles from './optional-tooltip.module.css'
import { Tooltip, TooltipContent, TooltipTrigger, type TooltipContentProps } from './tooltip.tsx'

export interface OptionalTooltipProps {
  /** Without any, the children stand alone. */
  content?: ReactNode
  size?: TooltipContentProps['size']
  /** The child is a disabled control, which takes neither the focus nor the pointer: a wrapper does it instead. */
  disabled?: boolean
  wrapperClassName?: string
  children: ReactElement
}

export function OptionalTooltip({ content, size, disabled = false, wrapperClassName, children }: OptionalTooltipProps) {
  if (!content) return children
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {disabled ? (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to the tooltip by keyboard
          <span tabIndex={0} className={mergeClassNames(styles.wrapper, wrapperClassName)}>
            {children}
          </span>
        ) : (
          children
        )}
      </TooltipTrigger>
      <TooltipContent size={size}>{content}</TooltipContent>
    </Tooltip>
  )
}
