/*
 * Labels a session's agent from the session's record and, where given, the list of accounts. Only
 * accounts of the same agent are counted and searched.
 */
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'

/** Which agent a session runs, and under which of its accounts. */
export interface SessionAgentLabel {
  /** The agent's id. */
  provider: string
  harnessName: string
  accountCount: number
  /** The account's number, from 1; only when the agent has several accounts. */
  accountOrdinal?: number
  accountLabel?: string
  accountColor?: string
  accountMissing?: true
}

export function describeSessionAgent(
  { adapterId: provider, adapterName, accountId }: Pick<SessionRecord, 'adapterId' | 'adapterName' | 'accountId'>,
  accounts?: readonly ListedAgentAccount[],
): SessionAgentLabel {
  const candidates = accounts?.filter(({ baseAdapterId }) => baseAdapterId === provider) ?? []
  // A null account id stands for the `isCli` account. The index follows the order of the given
  // list: a match at index 1 of three gives ordinal 2.
  const index = candidates.findIndex(({ id, isCli }) => (accountId === null ? isCli : id === accountId))
  const agent = { provider, harnessName: adapterName.trim() || provider, accountCount: candidates.length }
  const account = candidates[index]
  // An account counts as missing only when the record names one and a list was given to look it up
  // in.
  if (!account) return { ...agent, ...(accountId !== null && accounts && { accountMissing: true }) }
  const { label, color, isCli } = account
  return {
    ...agent,
    ...(label && { accountLabel: label }),
    ...(color && !isCli && { accountColor: color }),
    ...(candidates.length > 1 && { accountOrdinal: index + 1 }),
  }
}
