import { TriangleAlert } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Alert, AlertDescription } from '#ui/components/surfaces/cards.tsx'
import styles from './agent.module.css'

/** Why the organisation doesn't allow the chosen mode. */
export const OrgModeBlockedLine = ({ sentence }: { sentence: string }) => (
  <Alert role="status" data-testid="org-mode-blocked" className={styles.warning}>
    <TriangleAlert aria-hidden className={iconClass()} />
    <AlertDescription>{sentence}</AlertDescription>
  </Alert>
)
