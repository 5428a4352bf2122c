import { customAgentAdapterId } from '#common/agents/custom-agents.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** A running agent whose program's version is to be found out. */
export interface AgentVersionProbe {
  sessionId: string
  adapterId: string
  strategy: SessionStrategy
  /** Whether the same process still runs. */
  isCurrent(): boolean
  apply(version: string): void
}

/** Finds out the versions of agent programs while they run. */
export interface AgentVersions {
  /** The version, where it is known at once; otherwise `apply` gets it later. */
  stampProcess(probe: AgentVersionProbe): string | null
  /** Asks again, because the program's host has started another process. */
  refresh(probe: AgentVersionProbe): void
  forget(sessionId: string): void
}

export function createAgentVersions({
  getAdapterMap,
  programVersion,
  logger,
}: {
  getAdapterMap: GetAdapterMap
  programVersion: (adapter: AgentAdapter) => Promise<string | null>
  logger: ScopedLogger
}): AgentVersions {
  const latest = new Map<string, AgentVersionProbe>()

  async function ask(probe: AgentVersionProbe): Promise<void> {
    const { sessionId, adapterId } = probe
    const adapter = getAdapterMap().get(adapterId)
    // The command of the user's own agent may do anything with `--version`, or be only what runs the agent.
    if (!adapter || adapterId.startsWith(customAgentAdapterId(''))) return
    latest.set(sessionId, probe)
    try {
      const version = await programVersion(adapter)
      if (version !== null && latest.get(sessionId) === probe && probe.isCurrent()) probe.apply(version)
    } catch (err) {
      logger.warn("an agent's version could not be read", { sessionId, adapterId, err })
    } finally {
      if (latest.get(sessionId) === probe) latest.delete(sessionId)
    }
  }

  return {
    stampProcess(probe) {
      void ask(probe)
      return null
    },
    refresh: (probe) => void ask(probe),
    forget: (sessionId) => void latest.delete(sessionId),
  }
}
