import * as Toolkit from '@radix-ui/react-tooltip'
import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '../class-names.ts'
import styles from './tooltip.module.css'

export interface TooltipProps {
  /** The tooltip's own timing. */
  provider?: { delayDuration?: number }
  defaultOpen?: boolean
  open?: boolean
  onOpenChange?: (open: boolean) => void
  disableHoverableContent?: boolean
  children: ReactNode
}

export function Tooltip({ provider, ...props }: TooltipProps) {
  return (
    <Toolkit.Provider delayDuration={provider?.delayDuration ?? 500}>
      <Toolkit.Root {...props} />
    </Toolkit.Provider>
  )
}

export const TooltipTrigger = Toolkit.Trigger

export interface TooltipContentProps extends ComponentProps<typeof Toolkit.Content> {
  /** Roomier, for whole sentences and small layouts. */
  size?: 'card'
}

export function TooltipContent({ size, sideOffset = 6, className, ...props }: TooltipContentProps) {
  return (
    <Toolkit.Portal>
      <Toolkit.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={mergeClassNames(styles.tooltip, size && styles[size], className)}
        {...props}
      />
    </Toolkit.Portal>
  )
}
