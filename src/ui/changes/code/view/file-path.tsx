import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import styles from './file-path.module.css'

/** In the head of a file: its name, then the folder as far as there is room. */
export function FilePath({ path }: { path: string }) {
  const split = path.lastIndexOf('/')
  return (
    <TruncationTooltip content={path} measureSelector="bdi">
      <span className={styles.path}>
        <bdi className={styles.name}>{path.slice(split + 1)}</bdi>
        {split > 0 && <bdi className={styles.folder}>{path.slice(0, split)}</bdi>}
      </span>
    </TruncationTooltip>
  )
}
