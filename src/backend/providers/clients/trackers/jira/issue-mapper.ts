/*
 * Turns Jira's issues, users, statuses and sprints into provider-neutral records.
 * `toJiraIssueRecord` does the whole issue and calls the smaller mappers for its parts. A missing
 * key or an invalid date fails the issue, while other absent fields fall back to null, an empty
 * list or a substitute. Cloud and server answers take the same path, with differences settled
 * field by field.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  IssueStateCategory,
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderIssueState,
  ProviderIteration,
} from '#common/providers/provider-records.ts'
import { requireDate } from '../dates.ts'
import type { JiraIssue, JiraStatus, JiraUser } from './wire.ts'

/**
 * Adds what only Jira knows to the shared issue record. A transition's target state can be null.
 */
export interface JiraIssueRecord extends ProviderIssueRecord {
  statusTransitions: { id: string; name: string; to: ProviderIssueState | null }[]
  components: { id: string; name: string }[]
  fixVersions: { id: string; name: string; released: boolean }[]
}

/** The ids of a site's custom fields that have a meaning here. */
export interface JiraFieldMapping {
  /**
   * Custom field ids differ between sites, so this one has to be looked up for the site the issue
   * comes from.
   */
  sprint?: string
}

export interface JiraIssueContext {
  fields: JiraFieldMapping
  siteUrl: string | undefined
  /** The id of the cloud site; undefined on a server. */
  resourceId: string | undefined
}

/**
 * Keyed by Jira's status category keys, which stay the same whatever a site calls its statuses.
 */
const categories: Record<string, IssueStateCategory> = { new: 'TO_DO', indeterminate: 'IN_PROGRESS', done: 'DONE' }

export function toJiraIssueRecord(issue: JiraIssue, context: JiraIssueContext): JiraIssueRecord {
  const { id, key, fields } = issue
  const { project, comment } = fields
  if (!key) throw new Error('it has no key')
  // An unknown field id leaves `sprints` undefined, as does a value that isn't an array. An empty
  // array means the field was read and holds no sprint.
  const sprints = context.fields.sprint === undefined ? undefined : fields[context.fields.sprint]
  // Without a summary the key serves as title, and without a site address the `url` is null. `??`
  // keeps a comment count of 0, so null means only that the answer held no count.
  const record: JiraIssueRecord = {
    id,
    number: key,
    title: fields.summary ?? key,
    url: context.siteUrl ? `${context.siteUrl}/browse/${encodeURIComponent(key)}` : null,
    description: fields.description ?? null,
    createdDate: requireDate(fields.created),
    updatedDate: requireDate(fields.updated),
    closedDate: null,
    author: fields.creator ? toJiraAccount(fields.creator) : null,
    assignees: fields.assignee ? [toJiraAccount(fields.assignee)] : [],
    // A search brings only the newest comments of a long thread.
    commentCount: comment?.total ?? comment?.comments?.length ?? null,
    upvoteCount: fields.votes?.votes ?? 0,
    labels: (fields.labels ?? []).map((name) => ({ name, color: null, description: null, id: null })),
    state: toJiraState(fields.status),
    type: fields.issuetype?.name ?? null,
    repository: null,
    project: project
      ? {
          id: project.id,
          key: project.key ?? null,
          name: project.name,
          resourceId: context.resourceId ?? null,
          namespace: null,
        }
      : undefined,
    statusTransitions: (issue.transitions ?? []).map(({ id, name, to }) => ({ id, name, to: toJiraState(to) })),
    components: (fields.components ?? []).map(({ id, name }) => ({ id, name })),
    sprints: Array.isArray(sprints) ? sprints.flatMap((sprint) => toSprint(sprint) ?? []) : undefined,
    fixVersions: (fields.fixVersions ?? []).map(({ id, name, released = false }) => ({ id, name, released })),
  }
  return carryReadProvenance(record, issue)
}

/**
 * Cloud identifies people by `accountId`, servers by `key` or `name`, so the first one present
 * becomes the id. The username falls back to the display name.
 */
export function toJiraAccount(user: JiraUser): ProviderAccountRecord {
  return {
    id: user.accountId ?? user.key ?? user.name ?? '',
    name: user.displayName ?? null,
    username: user.name ?? user.displayName ?? null,
    email: user.emailAddress ?? null,
    avatarUrl: user.avatarUrls?.['48x48'] ?? null,
    url: null,
  }
}

/**
 * Also used for the target states of transitions. A status with the category `indeterminate`
 * becomes IN_PROGRESS; an unknown or missing category counts as TO_DO.
 */
export function toJiraState(status: JiraStatus | null | undefined): ProviderIssueState | null {
  if (!status) return null
  const { key = '', colorName = null } = status.statusCategory ?? {}
  return { id: status.id, name: status.name, color: colorName, category: categories[key] ?? 'TO_DO' }
}

/** Reads a sprint. Older servers answer it as text: `…Sprint@1f[id=7,state=ACTIVE,name=Sprint 7,startDate=…]`. */
function toSprint(sprint: unknown): ProviderIteration | undefined {
  // In the text form a value starts after `[` or a comma and ends before the next `,word=` or the
  // closing bracket. A comma within a name thus survives: `name=Sprint 7, late,startDate=…` gives
  // `Sprint 7, late`.
  const member = (name: string) =>
    isRecord(sprint) ? sprint[name] : new RegExp(`[[,]${name}=(.*?)(?=,\\w+=|]$)`).exec(String(sprint))?.[1]
  const [id, name] = [member('id'), textOf(member('name'))]
  // Incomplete sprints become undefined, which the caller's `flatMap` drops without failing the
  // issue.
  if (!name || (typeof id !== 'number' && typeof id !== 'string')) return undefined
  // The id is a number in objects but text in the older form, so it is made a string. The state is
  // compared in lower case because the text form writes `ACTIVE`. The example above gives id '7',
  // name 'Sprint 7' and an active sprint.
  return { id: String(id), name, isActive: textOf(member('state'))?.toLowerCase() === 'active' }
}
