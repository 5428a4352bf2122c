import { SquareTerminal } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConversationEmptyState } from '#ui/session/transcript/rows/elements/message.tsx'

/** A session whose agent runs as its own program in a terminal. The terminal itself takes this place. */
export function TerminalModeSessionView({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  return (
    <ConversationEmptyState
      icon={<SquareTerminal aria-hidden className={iconClass('md')} />}
      title={t('session.terminalMode.title', { name: session.adapterName })}
      description={t('session.terminalMode.body')}
    />
  )
}
