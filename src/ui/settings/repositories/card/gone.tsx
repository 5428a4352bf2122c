import { useEffect, useEffectEvent } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface GoneProps {
  /** Reads the list again, which may not know yet what was just added. */
  look: () => Promise<unknown>
  onBack: () => void
}

/** In the place of what a list doesn't have: leads back, unless a second look finds it. */
export function Gone({ look, onBack }: GoneProps) {
  const t = useTranslation()
  const lookAgain = useEffectEvent(look)
  const leave = useEffectEvent(onBack)
  useEffect(() => {
    let isShown = true
    const leaveIfShown = () => {
      if (isShown) leave()
    }
    // What is found takes this place before the next turn.
    lookAgain().then(() => setTimeout(leaveIfShown), leaveIfShown)
    return () => void (isShown = false)
  }, [])
  return <LoadingStatus label={t('common.loading')} />
}
