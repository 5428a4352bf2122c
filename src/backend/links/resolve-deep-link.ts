/*
 * Turns a parsed deep link into a description of what it points to, by looking up stored records
 * and, where needed, git remotes and discovered agent conversations. The target picks one
 * resolver, and a name that can't be matched comes back as a status such as unknown or ambiguous
 * instead of an error. Opening a session in a task builds on the task's result to choose a
 * worktree. Agent sessions go through stored, followed and discovered sessions in that order, so
 * that one already held here isn't offered as a new find.
 */
import type {
  AgentSessionResolution,
  DeepLinkIntent,
  DeepLinkResolution,
  IntentOf,
  LinkedItem,
  LinkedPrompt,
  NoteResolution,
  ResolutionOf,
  SessionResolution,
  TaskResolution,
  WorktreeResolution,
} from '#common/links/deep-link.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ConversationDiscovery } from '#backend/agents/terminal/transcripts/discovery/conversation-discovery.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { isItemRepo, resolveRepo, type ItemAddress, type RepoServices } from './resolve-repo.ts'

export interface DeepLinkServices extends RepoServices {
  agent: Pick<ConversationDiscovery, 'findDiscoveredSession'> & {
    /** A session that runs outside of Orvane, and is known by its hooks. */
    findFollowedSession(adapterId: string, conversationId: string): SessionRecord | undefined
  }
}

/** Finds the task, session or repository that a link names in this profile. Changes nothing. */
export async function resolveDeepLinkTarget(
  services: DeepLinkServices,
  intent: DeepLinkIntent,
): Promise<DeepLinkResolution> {
  const { db } = services
  switch (intent.target) {
    case 'task-new':
      return resolveNewTask(services, intent)
    case 'task-open':
      return { target: intent.target, task: resolveTask(db, intent) }
    case 'session-new': {
      const task = resolveTask(db, intent)
      // The worktree depends on the task found just before: unless that is known, the worktree is
      // `none`.
      return { target: intent.target, task, worktree: resolveWorktree(db, task), ...promptOf(intent) }
    }
    case 'session-open':
      return { target: intent.target, session: resolveSession(db, intent.sessionId) }
    case 'note-open': {
      const { target, noteId, section, comment } = intent
      // Empty or absent parts are left out of the answer altogether instead of being passed on as
      // undefined.
      return { target, note: resolveNote(db, noteId), ...(section && { section }), ...(comment && { comment }) }
    }
    case 'session-agent':
      return { target: intent.target, session: await resolveAgentSession(services, intent) }
    case 'settings-open':
      throw invalidRequest('settings links are not resolved by the backend')
    default:
      throw invalidRequest('unreachable deep-link target')
  }
}

/**
 * `start` has to be exactly true; any other value is dropped, so a link can't start a prompt by a
 * merely truthy value.
 */
const promptOf = ({ prompt, start }: LinkedPrompt) => ({ ...(prompt && { prompt }), ...(start === true && { start }) })

function readItem({ url, provider }: LinkedItem): ItemAddress | undefined {
  if (!url) return undefined
  const address = parseItemLink(url, provider)
  // The link's own url is put last so that it is the one kept for lookups and for the new link.
  return address && { ...address, url }
}

async function resolveNewTask(
  services: DeepLinkServices,
  intent: IntentOf<'task-new'>,
): Promise<ResolutionOf<'task-new'>> {
  const item = readItem(intent)
  const repo = await resolveRepo(services, intent.repo, item)
  // A repository found without a reference was matched through the item itself, so only one named
  // by the link needs the check against its remotes.
  const repoIsItemRepo =
    item && repo.status === 'known' && (!intent.repo || (await isItemRepo(services, repo.repoId, item)))
  // The kind read from the address wins. The link's own `kind` counts only where the address says
  // no more than `url`.
  return {
    target: 'task-new',
    repo,
    existingTaskIds: item ? services.db.listTasksForLink(item.url, item.provider) : [],
    ...(item && {
      link: {
        kind: item.kind === 'url' ? (intent.kind ?? 'url') : item.kind,
        url: item.url,
        provider: item.provider ?? null,
        identifier: item.identifier ?? null,
      },
    }),
    ...(repoIsItemRepo && { repoIsItemRepo }),
    ...(intent.actionId && { actionId: intent.actionId }),
    ...promptOf(intent),
  }
}

function resolveTask(db: AppDatabase, intent: LinkedItem & { taskId?: string }): TaskResolution {
  const { taskId, url } = intent
  // An id settles the matter: if it is unknown, the url isn't tried in its place.
  if (taskId) return db.getTaskName(taskId) === undefined ? { status: 'unknown' } : { status: 'known', taskId }
  if (!url) return { status: 'absent' }
  // The search uses the url as given, even when it can't be parsed; the provider is then
  // undefined.
  const taskIds = db.listTasksForLink(url, readItem(intent)?.provider)
  if (taskIds.length > 1) return { status: 'ambiguous', taskIds }
  return taskIds[0] ? { status: 'known', taskId: taskIds[0] } : { status: 'unknown' }
}

function resolveWorktree(db: AppDatabase, task: TaskResolution): WorktreeResolution {
  if (task.status !== 'known') return { status: 'none' }
  // Worktrees that are gone don't count. Two remaining entries are enough to make the choice
  // ambiguous.
  const [entry, another] = db.getTaskWorktreeEntries(task.taskId).filter(({ goneAt }) => goneAt === null)
  if (another) return { status: 'ambiguous' }
  const { repoId = '', worktreeId = '' } = entry ?? {}
  // A task without a live entry falls back to its folder, and the answer then carries empty
  // repository and worktree ids. An entry whose worktree has no path gives `none`, without that
  // fallback.
  const worktreePath = entry ? db.getWorktree(worktreeId)?.path : db.getTask(task.taskId)?.folderPath
  return worktreePath ? { status: 'known', repoId, worktreeId, worktreePath } : { status: 'none' }
}

function resolveSession(db: AppDatabase, sessionId: string | undefined): SessionResolution {
  if (!sessionId) return { status: 'absent' }
  const session = db.getSessionMetadata(sessionId)
  return session ? { status: 'known', sessionId, taskId: session.taskId ?? null } : { status: 'unknown' }
}

function resolveNote(db: AppDatabase, noteId: string): NoteResolution {
  const note = db.findNoteHead(noteId)
  if (!note) return { status: 'unknown' }
  return note.deleted ? { status: 'deleted' } : { status: 'known', noteId, taskId: note.taskId }
}

async function resolveAgentSession(
  { db, agent }: DeepLinkServices,
  { adapterId, agentSessionId, cwd }: IntentOf<'session-agent'>,
): Promise<AgentSessionResolution> {
  if (!adapterId || !agentSessionId) return { status: 'unknown' }
  const followed = agent.findFollowedSession(adapterId, agentSessionId)
  // These include sessions that merely asked to resume this conversation, so a holder alone
  // doesn't prove a match.
  const holders = db.getSessionsByResumeHandle(adapterId, agentSessionId)
  // A chat's handle is its conversation. A terminal's is only a wish until the program has named its own.
  const stored = [db.findStoredAgentSession(adapterId, agentSessionId), ...holders].find(
    (each) =>
      each && (each.platformSessionId ? each.platformSessionId === agentSessionId : each.strategy !== 'terminal'),
  )
  // A followed session is stored too.
  if (stored && stored.id !== followed?.id)
    return { status: 'known', sessionId: stored.id, taskId: stored.taskId ?? null }
  if (followed) {
    const { id: sessionId, taskId } = followed
    // A followed session may name a task that no longer exists. It is then answered as tracked,
    // with its whole record, like one without a task.
    const hasTask = taskId && db.getTaskName(taskId) !== undefined
    return hasTask ? { status: 'known', sessionId, taskId } : { status: 'tracked', session: followed }
  }
  // Here no stored or followed session matched. A holder that hasn't reported its conversation may
  // still turn out to be this one, so the answer stays open.
  if (holders.some(({ platformSessionId }) => !platformSessionId)) return { status: 'unbound' }
  // Each holder has reported a different conversation by now, and discovery isn't asked.
  if (holders.length > 0) return { status: 'unknown' }
  const lookup = await agent.findDiscoveredSession(adapterId, agentSessionId, cwd)
  if (lookup.status === 'found') return { status: 'discovered', session: lookup.session }
  // Switched-off detection is kept apart from unknown, because it means that the search gave no
  // verdict.
  return { status: lookup.status === 'detection-off' ? 'detection-off' : 'unknown' }
}
