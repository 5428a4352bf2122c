/*
 * Turns raw Azure work items into the shared shapes: a provider record, the issue model built from
 * that record, and the fields for an entity tag. On the record path, id, title and creation date
 * decide whether there is a result at all, while other values that can't be read become null,
 * empty or absent. The issue path adds the state's category, which the caller supplies, before it
 * maps the record on. The entity tag path works on the raw item instead, and throws when the
 * project or the change date is missing.
 */
import { isPositiveInteger } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, textOf } from '#common/json/read.ts'
import type { IssueEtagFields } from '#backend/providers/integrations/frame/etag-fields.ts'
import { toIssueModel } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type {
  ItemAccount,
  ItemProject,
  ProviderReference,
  ReadProjection,
} from '#common/providers/models/item-parts.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { IssueStateCategory, ProviderIssueRecord, ProviderIteration } from '#common/providers/provider-records.ts'
import { sameAzureName } from './addresses.ts'
import { parseAzureUtcDate } from './dates.ts'
import { type AzureHtmlField, chooseAzureDescription } from './descriptions.ts'
import { toAzureIdentity } from './identities.ts'
import type { AzureWorkItem } from './wire.ts'

/** By work item type and state, the title to show in place of the state's name. */
type StateTitles = Record<string, Record<string, { title?: string } | undefined> | undefined>

/**
 * Makes a record of a work item. Nothing for one without id, title or creation date, because half an issue would pass
 * for a whole one.
 */
export function toAzureWorkItemRecord(
  workItem: AzureWorkItem,
  namespace: string,
  project: string,
  htmlFields: readonly AzureHtmlField[] = [],
  stateTitles: StateTitles = {},
): ProviderIssueRecord | undefined {
  const { id, fields } = workItem
  if (!isRecord(fields) || !isPositiveInteger(id)) return undefined
  const title = textOf(fields['System.Title'])
  const createdDate = parseAzureUtcDate(fields['System.CreatedDate'])
  // A title of nothing but spaces counts as missing, yet a title that is kept is passed on
  // untrimmed.
  if (!title?.trim() || !createdDate) return undefined

  const assignee = toAzureIdentity(fields['System.AssignedTo'])
  const description = chooseAzureDescription(fields, htmlFields)
  const { type, state } = typeAndStateOf(workItem)
  // Tags come as one text, so 'ui; api' becomes the labels 'ui' and 'api', with the space trimmed
  // off. An empty state title falls back to the state's own name, as does a type or state that the
  // titles don't know.
  const record: ProviderIssueRecord = {
    id: String(id),
    number: String(id),
    title,
    url: textOf(workItem._links?.html?.href) ?? null,
    description: description?.value ?? null,
    ...(description && { descriptionField: description.field.referenceName }),
    createdDate,
    updatedDate: parseAzureUtcDate(fields['System.ChangedDate']),
    closedDate: parseAzureUtcDate(fields['Microsoft.VSTS.Common.ClosedDate']),
    author: toAzureIdentity(fields['System.CreatedBy']),
    assignees: assignee ? [assignee] : [],
    labels: (textOf(fields['System.Tags'])?.split(';') ?? []).map((tag) => ({
      id: null,
      name: tag.trim(),
      color: null,
      description: null,
    })),
    state: state ? { name: stateTitles[type ?? '']?.[state]?.title || state, color: null } : null,
    project: { namespace, name: project, resourceId: null, key: null, id: null },
    type: type ?? null,
    iteration: parseIteration(fields['System.IterationPath']),
    repository: null,
    commentCount: finiteNumberOf(fields['System.CommentCount']) ?? null,
    upvoteCount: null,
  }
  // The record is a new object, so the provenance of the raw item has to be handed over
  // explicitly.
  return carryReadProvenance(record, workItem)
}

export const typeAndStateOf = ({ fields }: AzureWorkItem) => ({
  type: textOf(fields?.['System.WorkItemType']),
  state: textOf(fields?.['System.State']),
})

/** Reads the iteration. A path that is only the project's name stands for the backlog, and is no iteration. */
function parseIteration(value: unknown): ProviderIteration | undefined {
  const path = textOf(value)
  // The first segment is the project, so 'Web\2024\Sprint 3' gives the name 'Sprint 3', and 'Web'
  // alone gives none. The whole path serves as the id, because the same last segment can occur
  // under different parents.
  const name = path?.split('\\').slice(1).at(-1)
  return path && name ? { id: path, name, path } : undefined
}

export interface WorkItemMapOptions {
  project: ItemProject
  category: IssueStateCategory | undefined
  projection: ReadProjection
  htmlFields: readonly AzureHtmlField[]
  /** The current user; null when the read tried to find that out, and could not. */
  viewer: ItemAccount | null | undefined
}

export function toAzureWorkItemIssue(
  workItem: AzureWorkItem,
  provider: ProviderReference,
  { project, category, projection, htmlFields, viewer }: WorkItemMapOptions,
): Issue | undefined {
  const record = toAzureWorkItemRecord(workItem, project.resourceName, project.name, htmlFields)
  if (!record) return undefined
  // Has to happen before toIssueModel reads the record. The state object was made for this record
  // alone, so the raw work item stays as it was.
  if (record.state) record.state.category = category
  // Labels and number are taken out of the shared model here, so callers get an issue without
  // either.
  const { labels: _labels, number: _number, ...issue } = toIssueModel(record, provider, { project, projection, viewer })
  return issue
}

export function projectOfWorkItem({ id, fields }: AzureWorkItem): string {
  const project = textOf(fields?.['System.TeamProject'])
  if (!project?.trim()) throw new Error(`Azure DevOps work item ${id} has no project`)
  return project
}

/**
 * Fails unless the work item lies in the project. Ids count through the whole organization, and Azure answers a work
 * item under any project's address.
 */
export function assertWorkItemInProject(workItem: AzureWorkItem, project: string): void {
  const actual = projectOfWorkItem(workItem)
  if (!sameAzureName(actual, project)) {
    throw new Error(`Azure DevOps work item ${workItem.id} is in project '${actual}', not '${project}'`)
  }
}

/**
 * What a read must ask for to feed toAzureWorkItemEtagFields: the project for its check and the
 * two dates for its result. State and type are what typeAndStateOf reads. A field that the
 * function comes to depend on has to be added here as well.
 */
export const workItemEtagFieldNames = [
  'System.TeamProject',
  'System.ChangedDate',
  'Microsoft.VSTS.Common.ClosedDate',
  'System.State',
  'System.WorkItemType',
]

export function toAzureWorkItemEtagFields(
  workItem: AzureWorkItem,
  project: string,
  category: IssueStateCategory | undefined,
): IssueEtagFields {
  assertWorkItemInProject(workItem, project)
  const updatedDate = parseAzureUtcDate(workItem.fields['System.ChangedDate'])
  if (!updatedDate) throw new Error(`Azure DevOps returned work item ${workItem.id} without a change date`)
  // The strict comparison relies on null for a date that is absent; undefined would count as
  // closed.
  const hasClosedDate = parseAzureUtcDate(workItem.fields['Microsoft.VSTS.Common.ClosedDate']) !== null
  // A known category outweighs the closing date: 'DONE' is closed, and another category is opened
  // even if a closing date is set. Without a category a closing date still proves closed, but its
  // absence proves nothing, so the state stays undefined.
  const state = category ? (category === 'DONE' ? 'closed' : 'opened') : hasClosedDate ? 'closed' : undefined
  const fields: IssueEtagFields = { state, updatedDate, descriptionRule: 1, viewerRule: 1 }
  return carryReadProvenance(fields, workItem)
}
