import { useRef, useState, type ReactElement, type ReactNode, type SyntheticEvent } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip.tsx'

export interface TruncationTooltipProps {
  /** One element that takes a ref. */
  children: ReactElement
  content: ReactNode
  /** The elements inside the trigger that may be cut off; without one, or without a match, the trigger itself. */
  measureSelector?: string
  forceOpen?: boolean
  /** The tooltip was open because of `forceOpen`, and shall close. */
  onForceClose?: () => void
}

/** Shows a text in full, and only where it is cut off. */
export function TruncationTooltip({
  children,
  content,
  measureSelector,
  forceOpen = false,
  onForceClose,
}: TruncationTooltipProps) {
  const [isOpen, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)
  const hoverAnswer = useRef<boolean>(undefined)

  const isCut = () => {
    const { current } = trigger
    if (!current) return false
    const measured = measureSelector ? [...current.querySelectorAll(measureSelector)] : []
    return (measured.length > 0 ? measured : [current]).some(isTruncated)
  }
  /** Every movement of the pointer asks; measuring once for the whole hover is enough. */
  const willOpen = (event: SyntheticEvent) => {
    if (event.type !== 'pointermove') return isCut()
    hoverAnswer.current ??= isCut()
    return hoverAnswer.current
  }
  const forgetHover = () => {
    hoverAnswer.current = undefined
  }

  return (
    <Tooltip
      open={isOpen || forceOpen}
      onOpenChange={(next) => {
        if (next && !isCut()) return
        setOpen(next)
        if (!next && forceOpen) onForceClose?.()
      }}
    >
      <TooltipTrigger
        asChild
        ref={trigger}
        willOpen={willOpen}
        onPointerEnter={forgetHover}
        onPointerLeave={forgetHover}
      >
        {children}
      </TooltipTrigger>
      <TooltipContent>{content}</TooltipContent>
    </Tooltip>
  )
}

function isTruncated(element: Element): boolean {
  if (element.scrollWidth > element.clientWidth) return true
  return getComputedStyle(element).webkitLineClamp !== 'none' && element.scrollHeight > element.clientHeight
}
