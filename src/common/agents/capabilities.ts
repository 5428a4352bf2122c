import type { AvailableCommand, SessionConfigOption } from '#common/session/acp.ts'
import type { AgentMode } from '#common/session/record.ts'
import type { ModeCap } from './mode-cap.ts'

/** The key in `configOptionsByModel` of the options that apply when no model is named. */
export const defaultModelKey = '__default__'

/** The modes, models and options of an agent, as one account sees them. */
export interface ModelCatalog {
  availableModes: AgentMode[]
  currentModeId: string | null
  /**
   * The options of each model, by its id, and under `defaultModelKey`. The option of category `model` offers the model
   * ids.
   */
  configOptionsByModel: Record<string, SessionConfigOption[]>
  defaultModelId: string | null
  /** The launch-time options could not be checked against the account's own program and login. */
  launchOptionsUnverified?: boolean
}

/** What an agent offers before a session of it runs. */
export interface CapabilityView extends ModelCatalog {
  adapterId: string
  lastUpdatedAt: string
  /** Learned by a probe, or from a session at work. */
  source: 'probe' | 'session'
  uniformModelOptions: boolean
  /** Absent when unknown, like the next. */
  advertisesFork?: boolean
  advertisesSteering?: boolean
  /** No account's catalogue stands in for that of another. */
  requiresOwnCatalog?: true
}

export interface WireModelCatalog extends ModelCatalog, Pick<CapabilityView, 'source' | 'lastUpdatedAt'> {
  modelOption: SessionConfigOption
}

/** The capabilities of an agent as pages get them, for all of its accounts. */
export interface CapabilityWireRecord extends CapabilityView {
  /** The models that each account sees, by its `catalogKeyOf`. */
  modelCatalogs?: Record<string, WireModelCatalog>
  defaultCatalogKey?: string
  /** The catalogue that stands in for accounts without one. */
  fallbackCatalogKey?: string
  /** Absent when no organisation caps the agent. */
  orgModeCap?: ModeCap
  observation: CapabilityObservation
}

/** `order` rises with every record that one run of the back end hands out. */
export interface CapabilityObservation {
  lifetime: string
  order: number
}

export const catalogKeyOf = (accountId: string | null) => accountId ?? ''

export interface CatalogReadOptions {
  /** Asks the agent now, and waits for it. */
  force?: boolean
  /** The read of a picker that has just appeared: it doesn't start an agent that failed a moment ago. */
  mount?: boolean
}

export interface CapabilityReadOptions extends CatalogReadOptions {
  /** Absent: the agent's default account. Null: the program's own login. */
  accountId?: string | null
}

export interface RepoCommandsAnswer {
  commands: AvailableCommand[]
  /** False for a placeholder or an older list. */
  resolved: boolean
}

/** What an agent starts with by itself, for one account in one repository. */
export interface LaunchDefaults {
  defaultModelId: string | null
  defaultModeId: string | null
  defaultConfigValues: Record<string, unknown> | null
  /** The reasoning effort that the agent applies, by model id; absent until it was asked. */
  effortByModel?: Record<string, string | null>
}
