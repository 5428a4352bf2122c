import { useEffect, useState } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { readStyleDurationMs } from '#ui/components/primitives/style-duration.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

const fallbackDelayMs = 400

/** Stands for a settings page whose code is on its way. One that comes quickly shows nothing before it. */
export function SettingsPagePending() {
  const t = useTranslation()
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setIsLate, readStyleDurationMs('--delay-pending', fallbackDelayMs), true)
    return () => clearTimeout(timer)
  }, [])
  if (!isLate) return null
  return (
    <div data-settings-pending style={{ display: 'grid', placeItems: 'center', height: '100%' }}>
      <LoadingStatus label={t('settings.pagePending')} />
    </div>
  )
}
