import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { announceCatalogChanges } from '#backend/repos/catalog/announcer.ts'
import type { CatalogParts } from '#backend/repos/catalog/catalog-parts.ts'
import { createCatalog } from '#backend/repos/catalog/catalog.ts'
import { isActiveSession } from '#backend/repos/interest/holders.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours extends Pick<CatalogParts, 'lib' | 'git' | 'events' | 'telemetry'> {
  agent: AgentSessionManager
  terminal: TerminalService
}

/** The catalog of repositories, and what keeps it and the pages in line with the disk. */
export function createCatalogServices(context: ServiceContext, neighbours: Neighbours) {
  const { db, onRelease } = context
  const { lib, git, events, telemetry, agent, terminal } = neighbours
  const logger = context.logger.child('repos')
  const isInUse = (id: string) =>
    agent.listSessions().some((session) => session.repoId === id && isActiveSession(session)) ||
    terminal.listTerminals().some(({ repoId, exited }) => repoId === id && !exited)

  onRelease(announceCatalogChanges({ db, events }))
  const closeTerminalsForRepo = (repoId: string) => terminal.closeTerminalsForRepo(repoId)
  const catalog = createCatalog({ db, lib, git, events, logger, telemetry, isInUse, closeTerminalsForRepo })
  return { catalog }
}
