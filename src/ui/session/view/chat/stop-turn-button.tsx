import { Square } from 'lucide-react'
import { isUsingTouch } from '#ui/components/menus/keyboard-mode.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useCancelTurn } from '../actions/turns.ts'

interface StopTurnButtonProps {
  sessionId: string
  /** Moves the focus to the composer, because the button disappears with the turn. */
  focusNext: () => void
}

export function StopTurnButton({ sessionId, focusNext }: StopTurnButtonProps) {
  const t = useTranslation()
  const { isPending, mutate } = useCancelTurn()
  return (
    <IconButton
      variant="secondary"
      label={t('chat.stopTurn')}
      loading={isPending}
      onClick={() => {
        mutate({ sessionId })
        // A phone's keyboard would cover what the agent has said.
        if (!isUsingTouch()) focusNext()
      }}
    >
      <Square aria-hidden fill="currentColor" />
    </IconButton>
  )
}
