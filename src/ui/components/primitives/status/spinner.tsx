import { LoaderCircle } from 'lucide-react'
import { mergeClassNames } from '../class-names.ts'
import { iconClass, type IconSize } from '../icons/icon-class.ts'
import styles from './status.module.css'

/** A turning ring in the colour of the text around it. It says nothing by itself: name what is awaited beside it. */
export function Spinner({ size, className }: { size?: IconSize; className?: string }) {
  return <LoaderCircle aria-hidden className={iconClass(size, mergeClassNames(styles.spinning, className))} />
}

export function LoadingStatus({ label }: { label: string }) {
  return (
    <div role="status" className={styles.loadingStatus}>
      <Spinner size="sm" />
      {label}
    </div>
  )
}
