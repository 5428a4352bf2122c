import styles from './status.module.css'

interface AheadBehindLabelProps {
  /** Such as Pull or Push. */
  verb: string
  ahead: number
  behind: number
}

/** `Push ↑2`. Where there is little room, the counts say enough. */
export function AheadBehindLabel({ verb, ahead, behind }: AheadBehindLabelProps) {
  if (ahead === 0 && behind === 0) return <span className={styles.verbAlone}>{verb}</span>
  return (
    <>
      <span className={styles.verb}>{verb}</span>
      <span className={styles.counts}>
        {behind > 0 && <span>↓{behind}</span>}
        {ahead > 0 && <span>↑{ahead}</span>}
      </span>
    </>
  )
}
