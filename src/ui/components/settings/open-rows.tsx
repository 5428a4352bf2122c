import { ChevronRight } from 'lucide-react'
import { useEffect, useRef, type ReactNode } from 'react'
import styles from './open-rows.module.css'

/** The rows of a settings card, each of which opens a view of its own. */
export const OpenRows = ({ label, children }: { label: string; children: ReactNode }) => (
  <ul aria-label={label} className={styles.list}>
    {children}
  </ul>
)

interface OpenRowProps {
  /** What it opens, for the focus to come back to. */
  id: string
  icon?: ReactNode
  name: string
  detail?: ReactNode
  /** At the end, such as a badge. */
  aside?: ReactNode
  onOpen: () => void
}

export const OpenRow = ({ id, icon, name, detail, aside, onOpen }: OpenRowProps) => (
  <li>
    <button type="button" data-open-row={id} className={styles.row} onClick={onOpen}>
      {icon}
      <span className={styles.words}>
        <span>{name}</span>
        {detail && <small>{detail}</small>}
      </span>
      <span className={styles.aside}>{aside}</span>
      <ChevronRight aria-hidden />
    </button>
  </li>
)

export const EmptyRow = ({ children }: { children: ReactNode }) => <p className={styles.empty}>{children}</p>

/** When the view of a row has closed, the focus goes back to that row; if it is gone, to the element of `fallbackOf`. */
export function useRowFocus(opened: string | undefined, fallbackOf: (id: string) => HTMLElement | null): void {
  const last = useRef(opened)
  useEffect(() => {
    const closed = last.current
    last.current = opened
    if (closed === undefined || opened !== undefined) return
    const row = document.querySelector<HTMLElement>(`[data-open-row="${CSS.escape(closed)}"]`)
    ;(row ?? fallbackOf(closed))?.focus()
  }, [opened, fallbackOf])
}
