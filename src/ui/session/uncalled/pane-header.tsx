/*
 * Renders the title of a pane from its icon, label, detail and actions, and keeps clicks and key
 * presses on the actions from reaching a header around it.
 */
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import type { PaneTitle } from './pane-definition.ts'
import styles from './pane-stack.module.css'

/**
 * Detail and actions are left out only when undefined, so a detail of `0` still shows.
 */
export const PaneHeaderTitle = ({ icon: Icon, label, detail, actions }: PaneTitle) => (
  <span className={styles.title}>
    {Icon && <Icon className={styles.icon} />}
    <TruncationTooltip content={label}>
      <span className={styles.label}>{label}</span>
    </TruncationTooltip>
    {detail !== undefined && <span className={styles.detail}>{detail}</span>}
    {/* What is pressed here must not fold the pane. */}
    {actions !== undefined && (
      <span
        className={styles.actions}
        role="presentation"
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {actions}
      </span>
    )}
  </span>
)
