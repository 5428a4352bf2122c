/*
 * Builds the services for branches, worktrees and batch updates from one shared set of parts. That
 * set joins the caller's git services with the database and with two lookups, which tell where
 * agents are active and which programs run in a worktree. Both lookups ask the managers at each
 * call, so their answers are current and not those of the creation.
 */
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { createBatchUpdateService } from '#backend/repos/batch/batch-update-service.ts'
import { createBatchUpdatePorts } from '#backend/repos/batch/git-ports.ts'
import type { BatchUpdatePorts } from '#backend/repos/batch/ports.ts'
import { isActiveSession } from '#backend/repos/interest/holders.ts'
import { createBranchInventoryService } from '#backend/repos/inventory/branch-inventory.ts'
import type { InventoryParts } from '#backend/repos/inventory/parts.ts'
import { createWorktreeReclaim } from '#backend/repos/inventory/reclaim.ts'
import { createWorktreeInventory } from '#backend/repos/inventory/worktree-inventory.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours
  extends
    Pick<InventoryParts, 'lib' | 'git' | 'events' | 'remoteAccess' | 'removed' | 'pullRequests'>,
    Pick<BatchUpdatePorts, 'sync'> {
  agent: AgentSessionManager
  terminal: Pick<TerminalService, 'listBusy'>
}

/** Creates the services that clean up worktrees and branches, and that update many of them at once. */
export function createInventoryServices(
  { db, logger }: ServiceContext,
  { agent, terminal, ...neighbours }: Neighbours,
) {
  // An agent that the person started elsewhere loses its folder just the same.
  const listLiveSessionPaths = () =>
    agent
      .listSessions()
      .filter(({ state }) => isActiveSession({ state }))
      .map(({ worktreePath }) => worktreePath)
  // Names each busy terminal by its command, or by its label if the command is null or undefined.
  const listPrograms = async (worktreeId: string) =>
    (await terminal.listBusy((open) => open.worktreeId === worktreeId)).map(({ command, label }) => command ?? label)
  // `agent` and `terminal` were split off, so the services see only the two lookups and not the
  // managers behind them.
  const parts = { ...neighbours, db, logger: logger.child('inventory'), listLiveSessionPaths, listPrograms }
  // Created before the others because reclaiming worktrees needs it as well.
  const branchInventory = createBranchInventoryService(parts)
  return {
    branchInventory,
    worktreeInventory: { ...createWorktreeInventory(parts), ...createWorktreeReclaim(parts, branchInventory) },
    batchUpdates: createBatchUpdateService(createBatchUpdatePorts(parts)),
  }
}
