import type { transcriptWidths } from '#contract/settings/choices.ts'
import styles from './chat-terminal.module.css'

/** A transcript in small: its lines, and the prompt below them. */
export const TranscriptWidthPicture = ({ width }: { width: (typeof transcriptWidths)[number] }) => (
  <span className={styles.picture}>
    <span className={styles.miniature} data-width={width}>
      <i />
      <i />
      <i />
      <b />
    </span>
  </span>
)
