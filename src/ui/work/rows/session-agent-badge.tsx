import type { ComponentProps } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { SessionAgentLabel } from '../agents/session-agent.ts'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import styles from './rows.module.css'

interface SessionAgentBadgeProps extends ComponentProps<'span'> {
  identity: SessionAgentLabel
  /** The badge's size in pixels. */
  size?: number
  iconClassName?: string
}

/** The icon of a session's agent, in the colour of its account. An account without a name shows its number. */
export function SessionAgentBadge(props: SessionAgentBadgeProps) {
  const { identity, size = 16, iconClassName, className, style, ...rest } = props
  const { accountColor, accountLabel, accountOrdinal, provider } = identity
  return (
    <span {...rest} className={mergeClassNames(styles.badge, className)} style={{ ...style, color: accountColor }}>
      <AgentMark adapterId={provider} size={size} className={iconClassName} />
      {accountOrdinal !== undefined && !accountLabel && <span className={styles.ordinal}>{accountOrdinal}</span>}
    </span>
  )
}
