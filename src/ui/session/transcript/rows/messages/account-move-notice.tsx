import { useQuery } from '@tanstack/react-query'
import type { AgentAccount } from '#common/agents/account-switch.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionFacts } from '#ui/session/transcript/requests/session-record.ts'
import type { SystemEntry } from '#ui/session/transcript/stream/entries.ts'
import { accountPlainName, withLabel } from '#ui/work/agents/use-account-data.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { SystemNote } from './system-note.tsx'
import { messageTimeText } from '#ui/work/time/time.ts'

type AccountMove = NonNullable<SystemEntry['accountMove']>

interface AccountMoveNoticeProps {
  move: AccountMove
  movedAt: string | undefined
  sessionId: string
}

/** Says that the session continues with another account, because the earlier one has reached its limit. */
export function AccountMoveNotice({ move, movedAt, sessionId }: AccountMoveNoticeProps) {
  const t = useTranslation()
  const time = messageTimeText(t, movedAt, useNow())
  const agent = useSessionFacts(sessionId, ({ adapterId, adapterName }) => ({ id: adapterId, name: adapterName }))
  // The list of accounts is read elsewhere; this row only follows the cache.
  const { data: accounts = [] } = useQuery<AgentAccount[]>({ queryKey: queryKeys.claudeAccounts(), enabled: false })
  const names =
    agent &&
    accountNames(
      move,
      accounts.filter(({ baseAdapterId }) => baseAdapterId === agent.id),
      agent.name,
    )
  return <SystemNote>{accountMoveText(t, move, time, names)}</SystemNote>
}

interface AccountNames {
  from: string
  to: string
}

/** The names of both accounts; undefined while one of them isn't known. */
export function accountNames(
  { fromAccountId, toAccountId }: Pick<AccountMove, 'fromAccountId' | 'toAccountId'>,
  accounts: readonly AgentAccount[],
  agentName: string,
): AccountNames | undefined {
  // The account of the agent's own program has no id of its own.
  const find = (id: string | null) => accounts.find((account) => (account.isCli ? null : account.id) === id)
  const [from, to] = [find(fromAccountId), find(toAccountId)]
  if (!from || !to) return undefined
  const nameOf = (account: AgentAccount) => accountPlainName(withLabel(account, agentName))
  if (nameOf(from) !== nameOf(to)) return { from: nameOf(from), to: nameOf(to) }
  return { from: from.label || nameOf(from), to: to.label || nameOf(to) }
}

function accountMoveText(
  t: Translator,
  { trigger }: AccountMove,
  time: string | undefined,
  names: AccountNames | undefined,
): string {
  if (trigger !== 'automatic' || !time)
    return names ? t('chat.accountMoved.byUser', { ...names }) : t('chat.accountMovedOther')
  return names ? t('chat.accountMoved.between', { ...names, time }) : t('chat.accountMoved.unnamed', { time })
}
