import { Square } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useCancelTurn } from '../actions/turns.ts'

interface StopTurnButtonProps {
  sessionId: string
  /** Where the keyboard goes on: the button goes with the turn. */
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
      onClick={({ currentTarget }) => {
        mutate({ sessionId })
        if (currentTarget.matches(':focus-visible')) focusNext()
      }}
    >
      <Square aria-hidden fill="currentColor" />
    </IconButton>
  )
}
