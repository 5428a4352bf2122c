import styles from './empty-state.module.css'

/** Points at what stands above it. */
export const GuidedRepoHint = ({ label }: { label: string }) => (
  <p className={styles.repoHint}>
    <svg aria-hidden viewBox="0 0 64 40">
      <path d="M60 31C50 38 38 28 30 31S16 22 14 3M10.3 12.3L14 3L19.6 11.3" />
    </svg>
    <i>{label}</i>
  </p>
)
