import styles from '../primitives/text/text.module.css'

/**
 * One of several texts that take turns in a grid's first cell, which keeps the width of the widest:
 * `labels.map(StackedLabel)`.
 */
export const StackedLabel = (text: string) => <p key={text} data-text={text} className={styles.stacked} />
