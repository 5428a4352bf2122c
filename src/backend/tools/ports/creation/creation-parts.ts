import type { SessionRecord } from '#common/session/record.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { AgentPreset } from '#common/agents/selection/launch-options.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import type { FamilyPort } from '#backend/tools/family/family.ts'

/** The services on which the port stands through which agents create tasks and start sessions. */
export interface CreationParts extends LaunchParts {
  agent: AgentSessionManager
  launching: Pick<AgentLaunching, 'accounts' | 'capabilities' | 'organisation'>
  family: Pick<FamilyPort, 'resolve'>
  listPresets: () => AgentPreset[]
  /** The row by which the tools show a session to the caller. */
  describeSession: (callerSessionId: string, session: SessionRecord) => object
}
