import { SquareArrowOutUpRight } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface PopOutContext {
  hostOffersPopOut: boolean
  isPhone: boolean
  presentation: string
  /** The overlay closes as its window opens, so it must be able to ask about unsaved work. */
  closeGuard: unknown
}

export const canPopOutOverlay = ({ hostOffersPopOut, isPhone, presentation, closeGuard }: PopOutContext): boolean =>
  hostOffersPopOut && !isPhone && presentation === 'overlay' && closeGuard != null

export function OverlayPopOutButton({ onPopOut }: { onPopOut: () => void }) {
  const t = useTranslation()
  return (
    <IconButton label={t('task.actions.openInNewWindow')} onClick={() => onPopOut()}>
      <SquareArrowOutUpRight />
    </IconButton>
  )
}
