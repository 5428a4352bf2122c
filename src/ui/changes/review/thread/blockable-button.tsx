import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'

interface BlockableButtonProps extends ButtonProps {
  /** Why it does nothing now. */
  blocked?: string | undefined
  tip?: string | undefined
}

/** Stays reachable while it is blocked, so that its tooltip can say why. */
export const BlockableButton = ({ blocked, tip, ...props }: BlockableButtonProps) => (
  <OptionalTooltip content={blocked ?? tip}>
    <Button size="xs" {...props} aria-disabled={blocked !== undefined || undefined} />
  </OptionalTooltip>
)
