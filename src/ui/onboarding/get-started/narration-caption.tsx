/*
 * Shows a spoken line in a polite live region and a detail below it, outside that region, each
 * with its full text in a tooltip.
 */
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import styles from './get-started.module.css'

interface NarrationCaptionProps {
  /**
   * With null the status paragraph stays mounted but empty, so a later line arrives as a change to
   * it.
   */
  line: string | null
  detail: string | null
}

/** What the narrator says. Tips come by themselves, so nobody is interrupted by them. */
export const NarrationCaption = ({ line, detail }: NarrationCaptionProps) => (
  <div className={styles.caption}>
    <p role="status" aria-live="polite" className={styles.said}>
      {line && (
        <TruncationTooltip content={line}>
          <span key={line}>{line}</span>
        </TruncationTooltip>
      )}
    </p>
    {detail && (
      <TruncationTooltip content={detail}>
        <p key={detail} className={styles.tip}>
          {detail}
        </p>
      </TruncationTooltip>
    )}
  </div>
)
