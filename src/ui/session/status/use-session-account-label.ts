import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { accountPlainName, useAccountRows } from '#ui/work/agents/use-account-data.ts'
import { isAccountUsedUp } from '#ui/session/view/limit/limit-facts.ts'

/** The account with which a session's agent works. `limited`: it has used up its limit. */
export function useSessionAccountLabel(
  session: SessionRecord,
  fallback: ListedAgentAccount | undefined,
): { limited: boolean; name: string | undefined } {
  const rows = useAccountRows(session)
  const account = rows?.find(({ state }) => state === 'current')?.account ?? fallback
  const name = account && `${session.adapterName} · ${accountPlainName(account)}`
  return { limited: isAccountUsedUp(session), name }
}
