import { randomUUID } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, nullable, number, oneOf, orElse, text, textList } from './record-table.ts'

/** An account slot of an agent that allows several. */
export interface AgentAccountRow {
  id: string
  baseAdapterId: string
  /** The account's name; empty for the one of the agent's own program. */
  label: string
  /** Whether this account uses the login and the settings of the agent's own program. */
  isCli: boolean
  createdAt: string
  sortOrder: number
  /** Whether the account's conversations lie with those of the agent's own program. */
  historyMode: 'shared' | 'isolated'
  color: string | null
  /** Entries of the shared configuration of which the account has its own copy. */
  ownConfigEntries: string[]
}

export type NewAgentAccount = Omit<AgentAccountRow, 'id' | 'createdAt' | 'color' | 'ownConfigEntries'> & {
  color?: string
}

export interface AgentAccountStore {
  /** The accounts: those of the agents' own programs first, then the others in the person's order. */
  listAccountRows(): AgentAccountRow[]
  /** @uncalled */
  getClaudeAccountHistoryMode(id: string): AgentAccountRow['historyMode'] | undefined
  /** Adds an account. Fails when it is that of the agent's own program and exists already. */
  insertClaudeAccount(account: NewAgentAccount): NewAgentAccount & Pick<AgentAccountRow, 'id' | 'createdAt'>
  updateClaudeAccountLabel(id: string, label: string): void
  updateClaudeAccountColor(id: string, color: string | null): void
  updateClaudeAccountHistoryMode(id: string, mode: AgentAccountRow['historyMode']): void
  updateClaudeAccountOwnConfigEntries(id: string, entries: string[]): void
  deleteClaudeAccount(id: string): void
}

type Columns = Omit<AgentAccountRow, 'isCli'> & { isDefault: boolean }

export function createAgentAccountStore(context: TableContext): AgentAccountStore {
  const accounts = createRecordTable<Columns>(
    context,
    'claude_accounts',
    {
      id: text,
      baseAdapterId: text,
      label: text,
      isDefault: flag,
      createdAt: text,
      sortOrder: number,
      historyMode: orElse(oneOf('shared', 'isolated'), () => 'isolated'),
      color: nullable(text),
      ownConfigEntries: { ...textList, write: (entries) => (entries.length > 0 ? JSON.stringify(entries) : null) },
    },
    ['id'],
  )
  const selectAll = accounts.select('ORDER BY is_default DESC, sort_order, created_at')
  const selectOne = accounts.select('WHERE id = ?')
  const deleteOne = context.db.prepare('DELETE FROM claude_accounts WHERE id = ?')

  return {
    listAccountRows: () => selectAll.all().map(({ isDefault, ...account }) => ({ ...account, isCli: isDefault })),
    getClaudeAccountHistoryMode: (id) => selectOne.get(id)?.historyMode,
    insertClaudeAccount(account) {
      const { isCli, ...rest } = account
      const created = { id: randomUUID(), createdAt: new Date().toISOString() }
      if (!accounts.insert({ ...rest, ...created, isDefault: isCli })) {
        throw new Error(`${account.baseAdapterId} already has the account of its own program`)
      }
      return { ...account, ...created }
    },
    updateClaudeAccountLabel: (id, label) => void accounts.update({ id }, { label }),
    updateClaudeAccountColor: (id, color) => void accounts.update({ id }, { color }),
    updateClaudeAccountHistoryMode: (id, historyMode) => void accounts.update({ id }, { historyMode }),
    updateClaudeAccountOwnConfigEntries: (id, ownConfigEntries) => void accounts.update({ id }, { ownConfigEntries }),
    deleteClaudeAccount: (id) => void deleteOne.run(id),
  }
}
