import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, json, jsonRecord, nullable, text } from './record-table.ts'

/**
 * The settings with which an agent starts by itself, for one account in one repository. Null stands for the default, or
 * for none.
 */
export interface AgentDefaults {
  adapterId: string
  accountId: string | null
  repoId: string | null
  defaultModelId: string | null
  defaultModeId: string | null
  defaultConfigValues: JsonRecord | null
  /** The reasoning effort that the agent applies to each model by default; absent until it was asked. */
  defaultEffort?: DefaultEffort
}

export interface DefaultEffort {
  /** The agent's answer, in the agent's own form. */
  answer: unknown
  /** A hash of everything that the answer depends on. */
  fingerprint: string
  identityHash: string | null
  at: string
}

export interface AgentDefaultsStore {
  getAgentDefaults(adapterId: string, accountId: string | null, repoId: string | null): AgentDefaults | undefined
  saveAgentDefaults(defaults: Omit<AgentDefaults, 'defaultEffort'>): void
  /** Stores an answer. True when it differs from the former one. */
  saveDefaultEffortAnswer(
    adapterId: string,
    accountId: string | null,
    repoId: string | null,
    answer: unknown,
    fingerprint: string,
    identityHash: string | null,
    at: string,
  ): boolean
  /** Deletes the stored answer. True when there was one. */
  clearDefaultEffortAnswer(adapterId: string, accountId: string | null, repoId: string | null): boolean
}

interface Columns {
  adapterId: string
  accountKey: string
  repoKey: string
  defaultModelId: string | null
  defaultModeId: string | null
  defaultConfigValues: JsonRecord | null
  effortAnswer?: { value: unknown }
  effortFingerprint: string | null
  effortIdentityHash: string | null
  effortAt: string | null
}

export function createAgentDefaultsStore(context: TableContext): AgentDefaultsStore {
  const { transaction } = context
  const defaults = createRecordTable<Columns>(
    context,
    'agent_defaults',
    {
      adapterId: text,
      accountKey: text,
      repoKey: text,
      defaultModelId: nullable(text),
      defaultModeId: nullable(text),
      defaultConfigValues: nullable(jsonRecord),
      // In a record, because an answer may be null.
      effortAnswer: json((value) => recordOf(value) as { value: unknown } | undefined),
      effortFingerprint: nullable(text),
      effortIdentityHash: nullable(text),
      effortAt: nullable(text),
    },
    ['adapterId', 'accountKey', 'repoKey'],
  )
  const selectOne = defaults.select('WHERE adapter_id = ? AND account_key = ? AND repo_key = ?')

  const keyOf = (adapterId: string, accountId: string | null, repoId: string | null) => ({
    adapterId,
    accountKey: accountId ?? '',
    repoKey: repoId ?? '',
  })
  const find = (key: ReturnType<typeof keyOf>) => selectOne.get(key.adapterId, key.accountKey, key.repoKey)

  return {
    getAgentDefaults(adapterId, accountId, repoId) {
      const row = find(keyOf(adapterId, accountId, repoId))
      if (!row) return undefined
      const { defaultModelId, defaultModeId, defaultConfigValues, effortAnswer, effortFingerprint, effortAt } = row
      const record = { adapterId, accountId, repoId, defaultModelId, defaultModeId, defaultConfigValues }
      if (!effortAnswer || effortFingerprint === null || effortAt === null) return record
      const effort = { fingerprint: effortFingerprint, identityHash: row.effortIdentityHash, at: effortAt }
      return { ...record, defaultEffort: { answer: effortAnswer.value, ...effort } }
    },
    saveAgentDefaults({ adapterId, accountId, repoId, defaultModelId, defaultModeId, defaultConfigValues }) {
      defaults.save({ ...keyOf(adapterId, accountId, repoId), defaultModelId, defaultModeId, defaultConfigValues })
    },
    saveDefaultEffortAnswer(adapterId, accountId, repoId, answer, fingerprint, identityHash, at) {
      const key = keyOf(adapterId, accountId, repoId)
      const effort = { effortFingerprint: fingerprint, effortIdentityHash: identityHash, effortAt: at }
      return transaction(() => {
        const before = find(key)?.effortAnswer
        defaults.save({ ...key, effortAnswer: { value: answer }, ...effort })
        return !before || JSON.stringify(before.value) !== JSON.stringify(answer)
      })
    },
    clearDefaultEffortAnswer(adapterId, accountId, repoId) {
      const key = keyOf(adapterId, accountId, repoId)
      if (!find(key)?.effortAnswer) return false
      const effort = { effortAnswer: null, effortFingerprint: null, effortIdentityHash: null, effortAt: null }
      return defaults.update(key, effort)
    },
  }
}
