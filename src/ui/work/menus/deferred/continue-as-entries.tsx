/*
 * Gathers the account rows of a session and the abilities of its agent, and hands both to the
 * shared list of accounts, which reports the choice through `onPick`.
 */
import { ContinueAsAccountItems } from '#ui/work/agents/account-items.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAccountRows, useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import type { DeferredContent } from '../menu-section.ts'

interface ContinueAsEntriesProps {
  content: Omit<Extract<DeferredContent, { kind: 'continue-as' }>, 'kind'>
  parts: MenuParts
}

/** The accounts with which a session can go on. */
export function ContinueAsEntries({ content: { session, onPick }, parts }: ContinueAsEntriesProps) {
  const t = useTranslation()
  const rows = useAccountRows(session)
  const { agents } = useAgentAccounts()
  // Without rows the submenu stays empty; the hooks above have already run, so their order stays
  // the same.
  if (!rows) return null
  const { adapterId } = session
  // An agent missing from the list counts as keeping the conversation, so the title about a
  // restart shows only when the agent is known not to.
  const keepsConversation = agents.find(({ id }) => id === adapterId)?.supportsSharedHistory ?? true
  return (
    <ContinueAsAccountItems
      session={session}
      rows={rows}
      parts={parts}
      {...(!keepsConversation && { title: t('session.continueAs.restartsConversation') })}
      onPick={onPick}
    />
  )
}
