/*
 * Wires the import of workspaces and chats to the database, the agent sessions and the task
 * services, and hands back the import operations, the runner and a way to resume. A run reports
 * its progress as events and stores what is left of it as begun work, so that a later start can go
 * on from there. Runs that were cut off are read while the services are created, but they begin
 * again only when `resumeImports` is called.
 */
import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import type { ImportRequest } from '#common/onboarding/import.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { toAdapterId } from '#backend/onboarding/import/agent-names.ts'
import { createChatDiscovery } from '#backend/onboarding/import/chat-discovery.ts'
import { createImportRunner } from '#backend/onboarding/import/import-runner.ts'
import type { SourceGit } from '#backend/onboarding/import/import-source.ts'
import { createImportSources } from '#backend/onboarding/import/import-sources.ts'
import { createImportWorkspaces } from '#backend/onboarding/import/import-workspaces.ts'
import { findCheckout, readHead } from '#backend/repos/catalog/checkout-files.ts'
import type { createImportedTasks } from '#backend/tasks/launch/imported-tasks.ts'
import type { Observing } from '../agents/observing.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  events: BackendEventEmitter
  agent: Pick<AgentSessionManager, 'announceSessions'>
  observing: Pick<Observing, 'discovery' | 'takeOver'>
  importedTasks: ReturnType<typeof createImportedTasks>
  telemetry: Telemetry | undefined
  getAdapterMap: GetAdapterMap
}

/** Reads a checkout by its files alone, because git must not run in folders that the person hasn't trusted. */
const gitFiles: SourceGit = {
  async currentBranch(folder) {
    const checkout = await findCheckout(folder)
    return checkout ? (await readHead(checkout)).branch : null
  },
  resolveRepoRoot: async (folder) => (await findCheckout(folder))?.repoRoot,
  resolveWorktreeRoot: async (folder) => (await findCheckout(folder))?.root,
}

/** Creates the services that import work from other agent tools. */
export function createImportServices(context: ServiceContext, neighbours: Neighbours) {
  const { background, db } = context
  const { events, agent, observing, importedTasks, telemetry, getAdapterMap } = neighbours
  const { discovery, takeOver } = observing
  const logger = context.logger.child('import')

  const imports = createImportWorkspaces({
    sources: createImportSources({ platform: process.platform, home: homedir(), env: process.env, git: gitFiles }),
    logger,
    findImportedTask: importedTasks.findImportedTask,
    // Tells three cases apart: undefined when the session isn't stored, `{ task: undefined }` when
    // it is stored but no task name can be found for it, and otherwise the id and name of its
    // task.
    findStoredSession(adapterId, sessionId) {
      const session = db.findStoredAgentSession(adapterId, sessionId)
      const name = session?.taskId ? db.getTaskName(session.taskId) : undefined
      return session && { task: name === undefined ? undefined : { id: session.taskId!, name } }
    },
    transcriptExists: async ({ adapterId, sessionId, cwd: folder, selection }) =>
      (await discovery.findStoredConversation(adapterId, sessionId, {
        folder,
        accountId: selection?.accountId ?? null,
      })) !== undefined,
    discoverChats: () => createChatDiscovery((folder) => discovery.listFolderConversations(folder)),
    folderExists: async (path) => isFolder(path),
    toAdapterId: (name) => toAdapterId(name, getAdapterMap()),
    async createTask(workspace, chats) {
      const stored = await Promise.all(
        chats.map(async ({ adapterId, sessionId, title, cwd = workspace.worktreePath, lastActiveAt }) => {
          const found = await discovery.findStoredConversation(adapterId, sessionId, { folder: cwd, accountId: null })
          // The title and time that came with the chat win, and the stored conversation only fills
          // the gaps. A chat that isn't found becomes undefined here and is dropped by the filter
          // below.
          return found && { ...found, title: title ?? found.title, lastActiveAt: lastActiveAt ?? found.lastActiveAt }
        }),
      )
      // `keepInTask` needs the place of the new task, so the chats are judged inside this
      // callback. The `||` lets an empty folder, and not just a missing one, fall back to the
      // worktree of that place.
      const kept = await importedTasks.importWorkspace(workspace, (place) =>
        stored.filter(
          (chat) => chat && takeOver.keepInTask(chat, { ...place, worktreePath: chat.cwd || place.worktreePath }),
        ),
      )
      if (kept.length > 0) agent.announceSessions()
      // Chats that weren't found and chats that weren't kept count alike as failed: of three chats
      // with one kept, 1 is resumed and 2 failed.
      return { chatsResumed: kept.length, chatsFailed: chats.length - kept.length }
    },
    track: telemetry?.track,
  })

  // Read before the runner exists, so that the list holds only what earlier runs left, and none
  // that this runner begins.
  const cutOff = db.listCutOffWork<ImportRequest>('import-run')
  const importRuns = createImportRunner({
    now: () => Date.now(),
    newId: randomUUID,
    logger,
    imports,
    announce: (run) => events.emit('import-run-progress', run),
    background,
    // Stores the rest of a run under its id, in the form that `resumeImports` can hand to `start`.
    // Without a rest, the entry is ended.
    keepRemaining(id, remaining) {
      try {
        if (remaining) db.noteBegunWork('import-run', id, remaining)
        else db.endBegunWork(id)
      } catch (err) {
        // On a full disk the run goes on, and says what failed.
        logger.warn('import: what is left could not be stored', { err })
      }
    },
    track: telemetry?.track,
  })
  return {
    imports,
    importRuns,
    resumeImports(): void {
      for (const { id, details } of cutOff) {
        importRuns.start(details)
        // Ended only after `start` has returned. If `start` throws, the entry stays stored and the
        // work isn't lost.
        db.endBegunWork(id)
      }
    },
  }
}
