import { useEffect, useState } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

const fallbackDelayMs = 400

/** Stands for a settings page whose code is on its way. One that comes quickly shows nothing before it. */
export function SettingsPagePending() {
  const t = useTranslation()
  const [isLate, setIsLate] = useState(false)
  useEffect(() => {
    const delay = getComputedStyle(document.documentElement).getPropertyValue('--delay-pending').trim()
    // The minifier may turn milliseconds into seconds.
    const delayMs = Number.parseFloat(delay) * (delay.endsWith('ms') ? 1 : 1000) || fallbackDelayMs
    const timer = setTimeout(setIsLate, delayMs, true)
    return () => clearTimeout(timer)
  }, [])
  if (!isLate) return null
  return (
    <div data-settings-pending style={{ display: 'grid', placeItems: 'center', height: '100%' }}>
      <LoadingStatus label={t('settings.pagePending')} />
    </div>
  )
}
