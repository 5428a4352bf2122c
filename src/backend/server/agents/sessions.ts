import { join } from 'node:path'
import { createAgentSessionManager } from '#backend/agents/sessions/manager/create-manager.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ManagerServices } from '#backend/agents/sessions/manager/manager-context.ts'
import type { ServiceContext, Telemetry } from '../services.ts'

/** The agent sessions of this data folder. */
export function createSessions(
  { dataDir, db, logger, onRelease, telemetry: { appInfo } }: ServiceContext,
  neighbours: Pick<ManagerServices, 'events' | 'launching' | 'orbiters'> & { telemetry: Telemetry | undefined },
): AgentSessionManager {
  const { telemetry, ...services } = neighbours
  const { launching, orbiters } = services
  const sessionLogger = logger.child('sessions')
  const manager = createAgentSessionManager({
    ...services,
    db,
    logger: sessionLogger,
    chat: { ...launching, logger: sessionLogger, database: db, version: appInfo.version, orbiters },
    attachmentRootOf: (taskId) => join(dataDir, 'attachments', taskId ?? 'without-task'),
    track: (event, data) => telemetry?.track(event, data),
  })
  onRelease(() => manager.terminateAll())
  return manager
}
