import type { RowMark } from './line-rows.ts'
import styles from './run-mark.module.css'

/** Joins the rows of a run at their left edge. The row around it is positioned. */
export function RunMark({ mark }: { mark: RowMark }) {
  if (mark === 'none' || mark === 'check') return null
  return <span aria-hidden data-run-mark={mark} className={styles.mark} />
}
