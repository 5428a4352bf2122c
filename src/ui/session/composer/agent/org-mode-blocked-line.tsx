import { TriangleAlert } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import styles from './agent.module.css'

/** Why the organisation doesn't allow the chosen mode. */
export const OrgModeBlockedLine = ({ sentence }: { sentence: string }) => (
  <div role="status" data-testid="org-mode-blocked" className={styles.warning}>
    <TriangleAlert aria-hidden className={iconClass()} />
    {sentence}
  </div>
)
