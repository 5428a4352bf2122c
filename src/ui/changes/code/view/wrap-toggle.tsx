/*
 * Draws the button that turns line wrapping on and off; it keeps no state, so the caller must
 * store what `onChange` gets and pass it back as `wrap`.
 */
import { WrapText } from 'lucide-react'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface WrapToggleProps {
  wrap: boolean
  onChange: (wrap: boolean) => void
  disabled?: boolean
}

export function WrapToggle({ wrap, onChange, disabled = false }: WrapToggleProps) {
  const t = useTranslation()
  return (
    <IconToggleButton label={t('git.wrapLines')} pressed={wrap} disabled={disabled} onClick={() => onChange(!wrap)}>
      <WrapText aria-hidden />
    </IconToggleButton>
  )
}
