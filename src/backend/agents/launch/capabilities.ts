import type { AdapterCapabilities } from '#backend/storage/tables/adapter-capabilities.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

/** What agents offer, known without asking them again. */
export interface AgentCapabilities {
  cached(adapterId: AgentAdapterId, accountId: string | null): AdapterCapabilities | undefined
  /** Whether notes go into prompts whole or as a reference that the agent looks up. */
  noteDelivery(adapterId: AgentAdapterId, accountId: string | null, strategy: SessionStrategy): 'inline' | 'reference'
}

/** A session learns everything from its own agent. */
export const nothingCached: AgentCapabilities = {
  cached: () => undefined,
  noteDelivery: () => 'inline',
}
