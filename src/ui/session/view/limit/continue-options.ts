import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { accountIdOf, accountPlainName, sortAccounts, type AccountRow } from '#ui/work/agents/use-account-data.ts'
import type { LimitContinueOption } from './limit-bar-model.ts'

interface ContinueOptionsSource {
  session: Pick<SessionRecord, 'accountId' | 'adapterId' | 'external' | 'strategy' | 'taskId'>
  accounts: readonly ListedAgentAccount[]
  agents: readonly AgentListEntry[]
  /** The person's order of an agent's accounts, by account id; null stands for the program's own login. */
  orderOf?: (adapterId: string) => readonly (string | null)[]
  /** Whether the person prefers an agent's sessions as chats or in a terminal. */
  strategyOf?: (adapterId: string) => SessionStrategy | undefined
  /** The accounts that can take over the conversation. */
  rows: readonly AccountRow[]
  canChoose: (account: ListedAgentAccount) => boolean
}

/**
 * The ways to continue a session whose account has reached a limit: first those that keep the conversation, then those
 * with a new session.
 */
export function limitContinueOptions(source: ContinueOptionsSource): LimitContinueOption[] {
  const { session, accounts, agents, orderOf = () => [], strategyOf, rows, canChoose } = source
  const nameOf = (adapterId: string) => agents.find(({ id }) => id === adapterId)?.name ?? adapterId
  const moves = rows
    .filter(({ state }) => state === 'available')
    .map((row): LimitContinueOption => ({
      kind: 'move',
      row,
      account: row.account,
      accountId: row.accountId,
      name: accountPlainName(row.account),
      adapterName: nameOf(session.adapterId),
    }))
  if (session.external || !session.taskId) return moves

  const toNew = (agent: AgentListEntry, account: ListedAgentAccount, strategy: SessionStrategy) => ({
    kind: 'new' as const,
    account,
    accountId: accountIdOf(account),
    name: accountPlainName(account),
    adapterName: agent.name,
    strategy,
  })
  const accountsOf = ({ id, name }: AgentListEntry) => {
    const own = accounts.filter(({ baseAdapterId }) => baseAdapterId === id)
    // An agent that has no accounts of its own runs on its program's login.
    return own.length > 0 ? sortAccounts(own, orderOf(id)) : [programLogin(id, name)]
  }

  const strategy = session.strategy ?? 'acp'
  const ownAgent = agents.find(({ id }) => id === session.adapterId)
  const taken = new Set(moves.map(({ accountId }) => accountId))
  const onOwnAgent =
    ownAgent && canStart(ownAgent, strategy)
      ? accountsOf(ownAgent)
          .filter((account) => accountIdOf(account) !== session.accountId && !taken.has(accountIdOf(account)))
          .filter(canChoose)
          .map((account) => ({
            ...toNew(ownAgent, account, strategy),
            ...(account.historyMode === 'isolated' && { isolated: true }),
          }))
      : []
  const onOthers = agents
    .filter((agent) => agent !== ownAgent)
    .flatMap((agent) => {
      const launched = strategyOf?.(agent.id) ?? agent.terminal?.defaultStrategy ?? 'acp'
      if (!canStart(agent, launched)) return []
      return accountsOf(agent)
        .filter(canChoose)
        .map((account) => ({ ...toNew(agent, account, launched), otherAgent: true }))
    })
  return [...moves, ...onOwnAgent, ...onOthers]
}

const canStart = ({ enabled, installed, terminal }: AgentListEntry, strategy: SessionStrategy): boolean =>
  enabled && installed && (terminal?.strategies ?? ['acp']).includes(strategy)

const programLogin = (adapterId: string, name: string): ListedAgentAccount => ({
  id: adapterId,
  baseAdapterId: adapterId,
  isCli: true,
  label: name,
  login: null,
  signedInWithoutLogin: true,
})

/** The option that changes the least. `qualifies` tells whether its account can work now. */
export const pickAutomaticLimitOption = (
  options: readonly LimitContinueOption[],
  qualifies: (option: LimitContinueOption) => boolean,
): LimitContinueOption | undefined => {
  const fit = options.filter(qualifies)
  return fit.find(({ kind }) => kind === 'move') ?? fit.find(({ otherAgent }) => !otherAgent) ?? fit.find(() => true)
}

/** The consequences of an option, for its description. */
export function limitOptionConsequences(t: Translator, option: LimitContinueOption): string[] {
  const { adapterName: agent, isolated, kind, name: account, otherAgent } = option
  if (otherAgent) return [t('session.limitBar.otherAgentPicksUp', { agent })]
  if (kind === 'move') return [t('session.limitBar.continueMovesTo', { account })]
  return [
    isolated ? t('session.limitBar.keepsOwnHistory', { account }) : t('session.limitBar.startsNewSession', { account }),
    t('session.limitBar.newSessionRunsAs', { account }),
  ]
}
