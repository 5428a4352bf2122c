import { Square } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useCancelTurn } from '../actions/turns.ts'

export function StopTurnButton({ sessionId }: { sessionId: string }) {
  const t = useTranslation()
  const { isPending, mutate } = useCancelTurn()
  return (
    <IconButton
      variant="secondary"
      label={t('chat.stopTurn')}
      loading={isPending}
      onClick={() => mutate({ sessionId })}
    >
      <Square aria-hidden fill="currentColor" />
    </IconButton>
  )
}
