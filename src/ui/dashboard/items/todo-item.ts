import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { baseName } from '#common/text/base-name.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { sessionIdentityKey } from '#ui/session/data/conversations.ts'

interface LooseItem {
  id: string
  title: string
  /** The folder in which the agent works. */
  folder: string
  /** ISO times; empty when unknown. */
  createdAt: string
  updatedAt: string
}

/** A session that belongs to no task. */
export interface SessionItem extends LooseItem {
  kind: 'session'
  session: SessionRecord
}

/** A conversation that an agent program has stored, and that can be taken up again. */
export interface ResumableSessionItem extends LooseItem {
  kind: 'resumable-session'
  discovered: DiscoveredConversation
}

/** What a person may want to go on with, and that isn't a task yet. */
export type TodoItem = DashboardItem | SessionItem | ResumableSessionItem

export const isProviderItem = (item: TodoItem): item is DashboardItem => item.kind === 'pr' || item.kind === 'issue'

export const dashboardItemFromSession = (session: SessionRecord): SessionItem => ({
  kind: 'session',
  id: `session:${session.id}`,
  title: session.label,
  folder: baseName(session.worktreePath),
  createdAt: session.createdAt,
  updatedAt: session.lastActiveAt,
  session,
})

export const dashboardItemFromResumableSession = (discovered: DiscoveredConversation): ResumableSessionItem => ({
  kind: 'resumable-session',
  id: `conversation:${sessionIdentityKey(discovered)}`,
  title: discovered.title?.trim() || baseName(discovered.cwd),
  folder: baseName(discovered.cwd),
  createdAt: '',
  updatedAt: new Date(discovered.lastActiveAt).toISOString(),
  discovered,
})

/** The address of an item on a host. */
export const addressOfItem = (item: DashboardItem): string => itemRecord(item).url
