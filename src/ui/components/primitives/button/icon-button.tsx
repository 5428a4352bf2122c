import { Tooltip, TooltipContent, TooltipTrigger } from '../tooltip/tooltip.tsx'
import { Button, type ButtonProps } from './button.tsx'

export interface IconButtonProps extends Omit<ButtonProps, 'iconOnly' | 'aria-label'> {
  /** The button's name, and the text of its tooltip. */
  label: string
}

/** `<IconButton label={t('common.close')} onClick={close}><X /></IconButton>` */
export function IconButton({ label, variant = 'ghost', size = 'sm', ...props }: IconButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button {...props} variant={variant} size={size} iconOnly aria-label={label} />
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
