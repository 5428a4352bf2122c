import { LoaderCircle } from 'lucide-react'
import { iconClass, type IconSize } from '../icons/icon-class.ts'
import styles from './status.module.css'

/** Turns what is drawn, unless the person wants no motion. */
export const spinning = styles.spinning

/** A turning ring in the colour of the text around it. It says nothing by itself: name what is awaited beside it. */
export function Spinner({ size, className }: { size?: IconSize; className?: string }) {
  return <LoaderCircle aria-hidden className={iconClass(size, [spinning, className])} />
}

export function LoadingStatus({ label }: { label: string }) {
  return (
    <div role="status" className={styles.loadingStatus}>
      <Spinner size="sm" />
      {label}
    </div>
  )
}
