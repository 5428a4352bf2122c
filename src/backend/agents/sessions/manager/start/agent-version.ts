/*
 * Records which version of its agent program a chat session runs. The probe carries its own check,
 * so that an answer can be tied to the run that asked for it.
 */
import type { AgentVersionProbe } from '#backend/agents/launch/discovery/agent-versions.ts'
import type { StartingRoom } from './starting-room.ts'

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
  // A version is applied only while both the object and its run still match, so a replaced agent
  // can't stamp its successor.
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
