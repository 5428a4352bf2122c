import { useRef, useState, type DragEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './composer.module.css'

/** Covers a composer while files are dragged over it. */
export function DropToAttachOverlay({ inset = 'calc(var(--spacing) * 1)' }: { inset?: string }) {
  const t = useTranslation()
  return (
    <div className={styles.dropOverlay} style={{ inset }}>
      {t('composer.dropToAttach')}
    </div>
  )
}

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** Handles files that are dropped anywhere on an element, before the editor inside it would. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const [isDragging, setDragging] = useState(false)
  /**
   * How many nested elements the drag is in. The browser reports a child's `dragenter` before its parent's `dragleave`.
   */
  const depth = useRef(0)
  const leave = (levels: number) => {
    depth.current = Math.max(0, depth.current - levels)
    if (depth.current === 0) setDragging(false)
  }
  return {
    isDragging,
    dropTarget: {
      onDragEnterCapture(event: DragEvent) {
        if (!hasFiles(event)) return
        depth.current++
        setDragging(true)
      },
      onDragOverCapture(event: DragEvent) {
        if (hasFiles(event)) event.preventDefault()
      },
      onDragLeaveCapture(event: DragEvent) {
        if (hasFiles(event)) leave(1)
      },
      onDropCapture(event: DragEvent) {
        if (!hasFiles(event)) return
        event.preventDefault()
        event.stopPropagation()
        leave(Infinity)
        onFiles([...event.dataTransfer.files])
      },
    },
  }
}
