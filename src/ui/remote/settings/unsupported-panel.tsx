/*
 * Renders a fixed notice, an icon with a title and a text, for when there is no remote bridge.
 */
import { MonitorOff } from 'lucide-react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './remote-settings.module.css'

export function UnsupportedPanel() {
  const t = useTranslation()
  return (
    <div className={styles.unsupported}>
      <MonitorOff aria-hidden />
      <h3>{t('remote.panel.unsupportedTitle')}</h3>
      <p>{t('remote.panel.unsupportedBody')}</p>
    </div>
  )
}
