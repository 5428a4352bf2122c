/*
 * Ties requests about accounts to the methods of `agentAccounts.list`. The schemas given to
 * `checked` stand in the order of the method's parameters, so the two must be changed together.
 * Those methods are handed over detached from `list` and must work without `this`. Deleting is
 * wrapped, to turn a missing list of allowed ids into an empty one.
 */
import { z } from 'zod'
import { historyModes } from '#common/agents/accounts.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * Up to 200 UTF-16 units, so an emoji outside the basic plane counts as two.
 */
const label = z.string().max(200)
const historyMode = z.enum(historyModes)

/** Requests about the accounts of agents that can have several. */
export const createAgentAccountHandlers = ({ agentAccounts: { list } }: Pick<BackendServices, 'agentAccounts'>) =>
  ({
    listClaudeAccounts: () => list.listClaudeAccounts(),
    createClaudeAccount: checked([id, optional(label), optional(historyMode)], list.createClaudeAccount),
    renameClaudeAccount: checked([id, label], list.renameClaudeAccount),
    setClaudeAccountColor: checked([id, orNull(z.string().max(64))], list.setClaudeAccountColor),
    setClaudeAccountHistoryMode: checked([id, historyMode], list.setClaudeAccountHistoryMode),
    relinkClaudeAccountSharedConfig: checked([id, id], list.relinkClaudeAccountSharedConfig),
    keepClaudeAccountOwnConfig: checked([id, id], list.keepClaudeAccountOwnConfig),
    getClaudeAccountRemovalImpact: checked([id], list.getClaudeAccountRemovalImpact),
    deleteClaudeAccount: checked([id, optional(z.array(id))], (accountId, allowed) =>
      list.deleteClaudeAccount(accountId, allowed ?? []),
    ),
  }) satisfies HandlerSet<'agent'>
