import styles from './status.module.css'

interface AheadBehindLabelProps {
  /** The action's name, such as Pull or Push. */
  verb: string
  ahead: number
  behind: number
}

/** Writes `Push ↑2`, and only the counts where there is little room. */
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
