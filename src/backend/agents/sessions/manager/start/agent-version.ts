import type { ManagerContext } from '../manager-context.ts'
import { publishSession } from '../stream/handle-state.ts'

/** A running agent whose program's version is to be found out. */
export interface AgentVersionProbe {
  sessionId: string
  adapterId: string
  strategy: 'acp'
  /** The same process still runs. */
  isCurrent(): boolean
  apply(version: string): void
}

/** Finds out the versions of agent programs while they run. */
export interface AgentVersions {
  stampProcess(probe: AgentVersionProbe): string | null
  /** The program's host has another one running. */
  refresh(probe: AgentVersionProbe): void
  forget(sessionId: string): void
}

/** Chats learn their agent's version from the agent itself. */
export const toldByAgents: AgentVersions = { stampProcess: () => null, refresh: () => {}, forget: () => {} }

export function stampAgentVersion(
  context: ManagerContext,
  id: string,
  runId: string,
  source: 'process' | 'host',
): void {
  const { agentVersions, live } = context
  const session = live.acp.get(id)
  if (!session) {
    if (source === 'process') agentVersions.forget(id)
    return
  }
  const isCurrent = () => live.acp.get(id) === session && session.originRunId === runId
  const probe: AgentVersionProbe = {
    sessionId: id,
    adapterId: session.adapterId,
    strategy: 'acp',
    isCurrent,
    apply(version) {
      if (!isCurrent()) return
      session.cliVersion = version
      publishSession(context, id)
    },
  }
  if (source === 'host') agentVersions.refresh(probe)
  else session.cliVersion = agentVersions.stampProcess(probe) ?? session.cliVersion
}
