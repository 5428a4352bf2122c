/*
 * A small icon button for use inside a row, with its label as both tooltip and accessible name. It
 * stays out of the tab order.
 */
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'

interface InlineButtonProps {
  label: string
  icon: IconComponent
  /**
   * False leaves aria-disabled out altogether, since `false || undefined` is undefined.
   */
  disabled?: boolean
  onClick: () => void
}

/** In a row, which keeps the focus: the keys reach what it does in another way. */
export const InlineButton = ({ label, icon: Icon, disabled = false, onClick }: InlineButtonProps) => (
  <OptionalTooltip content={label}>
    <Button
      variant="ghost"
      size="xs"
      iconOnly
      tabIndex={-1}
      aria-label={label}
      aria-disabled={disabled || undefined}
      onPointerDown={(event) => event.preventDefault()}
      onClick={(event) => {
        // Keeps the click from also reaching handlers on the elements around the button.
        event.stopPropagation()
        onClick()
      }}
    >
      <Icon aria-hidden />
    </Button>
  </OptionalTooltip>
)
