import { Settings2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../button/button.tsx'
import styles from './manage-footer.module.css'

export interface PopoverManageFooterProps {
  label: string
  onManage: () => void
  hint?: ReactNode
}

/** Ends a popover that has no padding, and leads to where the things in it are set up. */
export const PopoverManageFooter = ({ label, onManage, hint }: PopoverManageFooterProps) => (
  <div data-slot="popover-manage-footer" className={styles.footer}>
    <Button variant="ghost" size="sm" className={styles.button} onClick={() => onManage()}>
      <Settings2 aria-hidden />
      <span className={styles.label}>{label}</span>
      {hint && <span className={styles.hint}>{hint}</span>}
    </Button>
  </div>
)
