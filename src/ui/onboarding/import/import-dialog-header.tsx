import { useEffect, useRef, type ReactNode } from 'react'
import { DialogDescription, DialogHeader, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import styles from './import.module.css'

interface ImportDialogHeaderProps {
  title: string
  description: ReactNode
  /** The heading takes the focus when it is shown. */
  focusHeading?: boolean
}

export function ImportDialogHeader({ title, description, focusHeading = true }: ImportDialogHeaderProps) {
  const heading = useRef<HTMLHeadingElement>(null)
  useEffect(() => {
    if (focusHeading) heading.current?.focus()
  }, [focusHeading])
  return (
    <DialogHeader>
      <DialogTitle ref={heading} tabIndex={-1} className={styles.title}>
        {title}
      </DialogTitle>
      <DialogDescription>{description}</DialogDescription>
    </DialogHeader>
  )
}
