import { Mic } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './status.module.css'

/** Shows the live text of a dictation into a terminal. Of a long sentence it shows the end. */
export function DictationStrip({ text }: { text: string }) {
  const t = useTranslation()
  return (
    <div role="group" aria-label={t('chat.terminalMode.dictation.label')} className={styles.bar}>
      <Mic aria-hidden className={iconClass('sm', styles.mic)} />
      {text === '' ? (
        <span role="status" className={styles.hint}>
          {t('chat.terminalMode.dictation.listening')}
        </span>
      ) : (
        <span className={styles.heard}>
          <bdi>{text}</bdi>
        </span>
      )}
    </div>
  )
}
