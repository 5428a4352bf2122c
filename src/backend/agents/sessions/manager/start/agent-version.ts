import type { StartingRoom } from './starting-room.ts'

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

export function stampAgentVersion(
  { agentVersions, live, stream }: StartingRoom,
  id: string,
  runId: string,
  source: 'process' | 'host',
): void {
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
      stream.publishSession(id)
    },
  }
  if (source === 'host') agentVersions.refresh(probe)
  else session.cliVersion = agentVersions.stampProcess(probe) ?? session.cliVersion
}
