import { z } from 'zod'
import { isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, json, nullable, oneOf, orElse, text } from './record-table.ts'

/** What an agent program offers, as far as that is known before a session starts. */
export interface AdapterCapabilities {
  adapterId: string
  availableModes: AgentMode[]
  currentModeId: string | null
  configOptionsByModel: Record<string, SessionConfigOption[]>
  defaultModelId: string | null
  lastUpdatedAt: string
  /** Whether a probe found this out, or a running session. */
  source: 'probe' | 'session'
  uniformModelOptions: boolean
  /** Whether the agent can fork conversations; absent while that is unknown. */
  advertisesFork?: boolean
  advertisesSteering?: boolean
  /** Models by account id; '' stands for the default account. */
  accountCatalogs: Record<string, AccountModelCatalog>
}

/** The models that one account of an agent offers. */
export interface AccountModelCatalog {
  /** The option whose values are the models' ids. */
  modelOption: SessionConfigOption
  configOptionsByModel: Record<string, SessionConfigOption[]>
  defaultModelId: string | null
  availableModes: AgentMode[]
  currentModeId: string | null
  source: 'probe' | 'session'
  lastUpdatedAt: string
  /** The program with which the models were read. */
  binaryPath: string | null
  binaryIdentity: string | null
  identityHash: string | null
}

export interface AdapterCapabilityStore {
  getAdapterCapabilities(adapterId: string): AdapterCapabilities | undefined
  saveAdapterCapabilities(capabilities: AdapterCapabilities): void
}

interface Columns extends Omit<AdapterCapabilities, 'defaultModelId' | 'accountCatalogs'> {
  models: { defaultModelId: string | null }
  modelCatalogs: Record<string, AccountModelCatalog>
}

export function createAdapterCapabilityStore(context: TableContext): AdapterCapabilityStore {
  const capabilities = createRecordTable<Columns>(
    context,
    'adapter_capabilities',
    {
      adapterId: text,
      availableModes: orElse(
        json((value) => (Array.isArray(value) ? value : undefined)),
        () => [],
      ),
      currentModeId: nullable(text),
      configOptionsByModel: orElse(
        json((value) => recordOf(value) as Columns['configOptionsByModel'] | undefined),
        () => ({}),
      ),
      models: orElse(
        json((value) => (isRecord(value) && { defaultModelId: textOf(value.defaultModelId) ?? null }) || undefined),
        () => ({ defaultModelId: null }),
      ),
      lastUpdatedAt: text,
      source: orElse(oneOf('probe', 'session'), () => 'probe'),
      uniformModelOptions: flag,
      advertisesFork: flag,
      advertisesSteering: flag,
      modelCatalogs: orElse(json(readAccountCatalogs), () => ({})),
    },
    ['adapterId'],
  )
  const selectOne = capabilities.select('WHERE adapter_id = ?')

  return {
    getAdapterCapabilities(adapterId) {
      const row = selectOne.get(adapterId)
      if (!row) return undefined
      const { models, modelCatalogs, ...record } = row
      return { ...record, defaultModelId: models.defaultModelId, accountCatalogs: modelCatalogs }
    },
    saveAdapterCapabilities({ defaultModelId, accountCatalogs, advertisesFork, advertisesSteering, ...record }) {
      capabilities.save({
        ...record,
        advertisesFork: advertisesFork ?? null,
        advertisesSteering: advertisesSteering ?? null,
        models: { defaultModelId },
        modelCatalogs: accountCatalogs,
      })
    },
  }
}

const record = z.custom<JsonRecord>(isRecord)
const optionalText = z.string().nullable().catch(null)

/** The stored form of a catalogue. The records inside are the agent's own, and readers ignore what they don't know. */
const accountCatalogSchema = z.object({
  modelOption: record,
  configOptionsByModel: record,
  defaultModelId: optionalText,
  availableModes: z.array(z.unknown()),
  currentModeId: optionalText,
  source: z.enum(['probe', 'session']),
  lastUpdatedAt: z.string(),
  binaryPath: optionalText,
  binaryIdentity: optionalText,
  identityHash: optionalText,
})

function readAccountCatalogs(value: unknown): Record<string, AccountModelCatalog> | undefined {
  if (!isRecord(value)) return undefined
  return Object.fromEntries(
    Object.entries(value).flatMap(([account, stored]) => {
      const { data } = accountCatalogSchema.safeParse(stored)
      return data ? [[account, data as unknown as AccountModelCatalog]] : []
    }),
  )
}
