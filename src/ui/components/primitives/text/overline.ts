import styles from './overline.module.css'

/** The class of a small upper-case label above a group. */
export const overlineLabel = styles.overline
