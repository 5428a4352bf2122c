import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderIssueState,
} from '#common/providers/provider-records.ts'

interface Named {
  gid: string
  name: string
}

interface AsanaUser extends Named {
  email?: string
  photo?: { image_128x128?: string } | null
}

export interface AsanaTask extends Named {
  notes?: string
  permalink_url?: string
  resource_subtype?: string
  completed?: boolean
  created_at: string
  modified_at?: string | null
  completed_at?: string | null
  created_by?: AsanaUser | null
  assignee?: AsanaUser | null
  tags?: (Named & { color?: string | null })[]
  num_likes?: number
  workspace?: { gid: string } | null
  memberships?: { project?: Named | null; section?: Named | null }[]
}

interface AsanaIssueRecord extends ProviderIssueRecord {
  workspaceId?: string
  projectMemberships: { id: string; name: string; section: { id: string; name: string } | null }[]
}

const toAccount = ({ gid, name, email, photo }: AsanaUser): ProviderAccountRecord => ({
  id: gid,
  name,
  username: name,
  email: email ?? null,
  avatarUrl: photo?.image_128x128 ?? null,
  url: null,
})

function stateOf(section: Named | null | undefined, completed: boolean | undefined): ProviderIssueState | null {
  if (section) return { id: section.gid, name: section.name, color: null, ...(completed && { category: 'DONE' }) }
  return completed ? { name: 'Completed', color: null, category: 'DONE' } : null
}

/** Makes an issue of a task. A task can be in several projects, and its section in the chosen one is its state. */
export function toAsanaTaskIssue(task: AsanaTask, projectId?: string): AsanaIssueRecord {
  const { memberships = [] } = task
  const chosen = projectId === undefined ? undefined : memberships.find(({ project }) => project?.gid === projectId)
  const { project, section } = chosen ?? memberships[0] ?? {}
  const record: AsanaIssueRecord = {
    id: task.gid,
    number: task.gid,
    title: task.name,
    url: task.permalink_url ?? null,
    description: task.notes || null,
    createdDate: new Date(task.created_at),
    updatedDate: task.modified_at ? new Date(task.modified_at) : null,
    closedDate: task.completed_at ? new Date(task.completed_at) : null,
    author: task.created_by ? toAccount(task.created_by) : null,
    assignees: task.assignee ? [toAccount(task.assignee)] : [],
    labels: (task.tags ?? []).map(({ gid, name, color = null }) => ({ id: gid, name, color, description: null })),
    state: stateOf(section, task.completed),
    ...(project && { project: { id: project.gid, name: project.name, namespace: null, resourceId: null, key: null } }),
    type: task.resource_subtype ?? null,
    upvoteCount: task.num_likes ?? null,
    commentCount: null,
    repository: null,
    ...(task.workspace && { workspaceId: task.workspace.gid }),
    projectMemberships: memberships.flatMap((each) => {
      if (!each.project) return []
      const place = each.section ? { id: each.section.gid, name: each.section.name } : null
      return { id: each.project.gid, name: each.project.name, section: place }
    }),
  }
  return carryReadProvenance(record, task)
}
