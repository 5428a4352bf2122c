/*
 * Draws a still picture of a session from sample names and the agent's own command, or a bare `$`
 * if it has none. Nothing runs here, and `aria-hidden` keeps the picture from screen readers.
 */
import { Check } from 'lucide-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './get-started.module.css'

const branch = 'fix/cart-total'
const file = 'src/cart.ts'

/** What a session looks like, for who has never seen one. */
export function AgentPreviewTerminal({ agent: { terminal } }: { agent: AgentListEntry }) {
  const t = useTranslation()
  return (
    <pre aria-hidden className={styles.terminal}>
      <span>
        <Check />
        {` ${branch} `}
        <b>{terminal?.command ? `$ ${terminal.command}` : '$'}</b>
      </span>
      <span>{`✻ ${t('onboarding.orv.agents.previewReading', { file })}`}</span>
      <span>
        › <i />
      </span>
    </pre>
  )
}
