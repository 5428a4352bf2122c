import { isProviderId, isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import { resolveLinkHosts } from '#common/providers/remotes/link-hosts.ts'
import type { PublishedCodeChange } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { remoteMatchesPublishedPr, type CodeChangePublished } from './code-change-notice.ts'
import { findLinkBindings } from './link-bindings.ts'

interface PublishingSession {
  id: string
  taskId?: string | null
  repoId: string
  worktreePath: string
}

/** Links a pull request that an agent has published to the agent's task. The handler never fails. */
export function createPublishedPrCapture({
  provider,
  db,
  events,
  logger,
  git,
  onAttached,
}: {
  provider: Pick<ProviderReads, 'listProviders'>
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  git: Pick<GitService, 'listRemotes'>
  /** Reads the new link from its host. */
  onAttached: (taskId: string) => Promise<unknown>
}): (session: PublishingSession, notice: PublishedCodeChange) => Promise<void> {
  /**
   * Links the published pull request. It must belong to the agent's own repository, because an agent can print
   * anything.
   */
  async function attach(session: PublishingSession, taskId: string, notice: CodeChangePublished): Promise<boolean> {
    const { provider: providerId, url, identifier } = notice
    const listed = await git.listRemotes(session.worktreePath)
    const remotes = isSelfHostedProvider(providerId) ? resolveLinkHosts(listed, await provider.listProviders()) : listed
    if (!remotes.some((remote) => remoteMatchesPublishedPr(remote, notice))) return false
    // The task may hold it under another spelling of its address, or have set it aside.
    if (findLinkBindings(db.listTaskLinks(taskId), url).length > 0) return false
    const provenance = { addedBy: 'agent', sessionId: session.id } as const
    return db.addTaskPrLink(taskId, { url, providerId, identifier, scopeRepoId: session.repoId || null, provenance })
  }

  return async (session, { provider: providerId, ...notice }) => {
    const { taskId, id: sessionId } = session
    const { url } = notice
    if (!taskId || !isProviderId(providerId)) return
    try {
      if (!(await attach(session, taskId, { ...notice, provider: providerId }))) return
    } catch (error) {
      return logger.warn('failed to persist published PR link', { sessionId, taskId, url, error })
    }
    events.emit('task-resources-changed', { taskId })
    await onAttached(taskId).catch((error: unknown) =>
      logger.warn('failed to capture published PR snapshot', { taskId, url, error }),
    )
  }
}
