/*
 * Draws a small ghost button, and wraps it in a tooltip if there is a text for one.
 */
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'

export interface ComposerToolButtonProps extends ButtonProps {
  tooltip?: string
}

/** A small button in a composer's foot. */
export function ComposerToolButton({ tooltip, ...props }: ComposerToolButtonProps) {
  // The props come last, so a caller can replace the variant and the size.
  const button = <Button variant="ghost" size="sm" {...props} />
  if (!tooltip) return button
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent>{tooltip}</TooltipContent>
    </Tooltip>
  )
}
