import type { TerminalRecord } from '#common/terminal/records.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './terminals.module.css'

/** How the terminal's program ended. */
export function TerminalExitLine({ terminal }: { terminal: TerminalRecord }) {
  const t = useTranslation()
  return terminal.exited ? <span className={styles.status}>{t('terminal.ended')}</span> : null
}
