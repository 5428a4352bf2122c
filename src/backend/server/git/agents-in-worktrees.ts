import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { isActiveSession } from '#backend/repos/interest/holders.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { createHookProbes } from '#backend/repos/session-hooks/hook-probes.ts'
import { createSessionGitHooks } from '#backend/repos/session-hooks/session-git-hooks.ts'
import { createWriteAttribution } from '#backend/repos/session-hooks/write-attribution.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { ServiceContext } from '../services.ts'

/** Creates the service that knows which session created a worktree, and which one wrote a file. */
export function createSessionAttribution({ db, dataDir, logger }: ServiceContext, lib: GitLibrary) {
  return {
    sessionHooks: createSessionGitHooks({
      dataDir,
      log: logger.child('session-hooks'),
      // An agent outlives a back end only in an Orbiter.
      sessionIdsThatMayStillRun: () => db.listRunningOrbiterSessionIds(),
      ...createHookProbes(lib),
    }),
    writeAttribution: createWriteAttribution({ cwdOf: (sessionId) => db.getSessionMetadata(sessionId)?.worktreePath }),
  }
}

/**
 * Ends the agents and terminals in a worktree that is to be deleted. Their sessions stay. Answers whether any were
 * running.
 */
export async function stopWhatRunsIn(
  worktreePath: string,
  { agent, terminal }: { agent: AgentSessionManager; terminal: TerminalService },
): Promise<boolean> {
  const isThere = (place: { worktreePath: string }) => isAtOrBelow(place.worktreePath, worktreePath)
  const sessions = agent
    .listSessions()
    .filter((session) => isThere(session) && !session.external && session.state !== 'terminated')
  const didAgentsRun = sessions.some(isActiveSession)
  const folders = new Set(
    terminal
      .listTerminals()
      .filter(isThere)
      .map((listed) => listed.worktreePath),
  )
  const ends = await Promise.allSettled([
    ...sessions.map(({ id }) => agent.stopSession(id, { force: true })),
    ...Array.from(folders, (folder) => terminal.closeTerminalsForWorktree(folder, 'worktree-delete')),
  ])
  const failed = ends.find((end) => end.status === 'rejected')
  if (failed) throw failed.reason
  await Promise.all(Array.from(folders, (folder) => agent.closeUntrackedAgentTerminals({ worktreePath: folder })))
  return didAgentsRun || folders.size > 0
}
