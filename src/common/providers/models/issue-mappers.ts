/*
 * Builds the common issue model from a provider's record. `toIssueModel` accepts sparse records
 * and fills gaps with fallbacks; `toIssueShape` wraps it, turns some records away and settles
 * author, assignees and repository. The smaller mappers convert accounts, milestones and projects,
 * mostly turning null into undefined or leaving the member out. The viewer fields depend on the
 * mapped author and assignees, so those are built first.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ProviderAccountRecord, ProviderIssueRecord, ProviderMilestoneRecord } from '../provider-records.ts'
import { normalizeIssueState } from './issue-state.ts'
import type { Issue } from './issue.ts'
import {
  toProviderReference,
  type ItemAccount,
  type ItemProject,
  type Milestone,
  type ProviderReference,
  type ReadProjection,
} from './item-parts.ts'
import { carryReadProvenance } from './read-provenance.ts'

export interface IssueMapperOptions {
  projection?: ReadProjection
  /** The current user. Null: the read tried to find out and could not. */
  viewer?: ItemAccount | null
}

/** The issue's model; undefined for a record without an update time or an address. */
export function toIssueShape(
  raw: ProviderIssueRecord,
  provider: ProviderReference,
  options: IssueMapperOptions = {},
): Issue | undefined {
  // Has to look at the raw record, because the model replaces a missing update time with the
  // closing or creation date and a missing address with an empty text.
  if (!raw.updatedDate || !raw.url) return undefined
  const issue = toIssueModel(raw, provider, options)
  // The empty id stands for nobody, which `needsViewer` also takes it to mean.
  issue.author ??= { id: '' }
  issue.assignees ??= []
  // Without an owner's login the model holds an empty owner, which names no repository.
  if (!raw.repository?.owner.login) delete issue.repository
  return issue
}

export function toIssueModel(
  raw: ProviderIssueRecord,
  provider: ProviderReference,
  { projection, viewer, project }: IssueMapperOptions & { project?: ItemProject } = {},
): Issue {
  const { state: rawState, repository } = raw
  const state = stateOfIssueRecord(raw)
  const author = raw.author ? toItemAccount(raw.author) : undefined
  const assignees = raw.assignees.length > 0 ? raw.assignees.map(toItemAccount) : undefined
  // An empty `sprints` list still wins over `iteration`; only null or undefined falls through to
  // the single one.
  const iterations = raw.sprints ?? (raw.iteration && [raw.iteration])
  // A null milestone passes through as null and an undefined one stays undefined, which keeps "has
  // none" apart from "not asked".
  const issue: Issue = {
    type: 'issue',
    provider: toProviderReference(provider),
    id: String(raw.number),
    number: String(raw.number),
    nodeId: raw.graphQLId ?? raw.id,
    title: raw.title,
    url: raw.url ?? '',
    createdDate: raw.createdDate,
    updatedDate: raw.updatedDate ?? raw.closedDate ?? raw.createdDate,
    closedDate: raw.closedDate ?? undefined,
    state,
    closed: state === 'closed',
    providerState: rawState
      ? withoutUndefined({
          id: rawState.id,
          name: rawState.name,
          color: rawState.color ?? undefined,
          category: rawState.category,
        })
      : undefined,
    author,
    assignees,
    repository: repository
      ? { owner: repository.owner.login ?? '', repo: repository.name, ...(repository.id && { id: repository.id }) }
      : undefined,
    project: toItemProject(project, raw),
    labels: raw.labels.map(({ name, color }) => ({ name, ...(color && { color }) })),
    commentsCount: raw.commentCount ?? undefined,
    thumbsUpCount: raw.upvoteCount ?? undefined,
    body: raw.description ?? undefined,
    // Both kinds of Jira are read through the REST version that answers wiki markup.
    bodyFormat: provider.id === 'jira' || provider.id === 'jira-server' ? 'jira-wiki' : undefined,
    bodyField: raw.descriptionField,
    issueType: raw.type ?? undefined,
    iterations: iterations?.map(({ id, name }) => ({ id, name })),
    projection,
    ...viewerFields({ author, assignees }, viewer),
    syncedWith: raw.syncedWith,
    milestone: raw.milestone && toMilestone(raw.milestone),
  }
  return carryReadProvenance(issue, raw)
}

/** A category decides where there is one: a reopened work item keeps its closing date. */
function stateOfIssueRecord({ state, closedDate }: ProviderIssueRecord): Issue['state'] {
  // With no category, a closing date outweighs the name: a state named "Open" with a closing date
  // is closed. With a category other than DONE, the same date is ignored and the issue is opened.
  if (!state?.category && closedDate) return 'closed'
  return normalizeIssueState(state?.name ?? '', state?.category)
}

function toItemProject(given: ItemProject | undefined, { project }: ProviderIssueRecord): ItemProject | undefined {
  // A project given by the caller wins over the record's own, and only these four members are
  // copied from it.
  if (given) return { id: given.id, name: given.name, resourceId: given.resourceId, resourceName: given.resourceName }
  if (!project) return undefined
  const { id, key, name, resourceId, namespace } = project
  // The id falls back to the key, then to the name, so it is filled even where the provider gives
  // a project no id.
  return { id: id ?? key ?? name, name, resourceId: resourceId ?? '', resourceName: namespace ?? '' }
}

/**
 * An account without an id gets an empty one, so as an author it doesn't count as a named person
 * in `needsViewer`. The name falls back to the username.
 */
export function toItemAccount({ id, name, username, email, avatarUrl, url }: ProviderAccountRecord): ItemAccount {
  return {
    id: id ?? '',
    name: name ?? username ?? undefined,
    username: username ?? undefined,
    email: email ?? undefined,
    avatarUrl: avatarUrl ?? undefined,
    url: url ?? undefined,
  }
}

export function toMilestone({ id, title, number, isOpen, dueDate, url }: ProviderMilestoneRecord): Milestone {
  // The number is tested by type so that 0 is kept, and an unknown `isOpen` leaves out the state
  // instead of reading as closed. `toISOString` throws on an invalid date.
  return {
    id,
    title,
    ...(typeof number === 'number' && { number }),
    ...(isOpen !== undefined && { state: isOpen ? 'open' : 'closed' }),
    ...(dueDate && { dueDate: dueDate.toISOString() }),
    ...(url && { url }),
  }
}

/** An item that names nobody can't be the viewer's, whoever that is. */
export const needsViewer = ({ author, assignees = [] }: Pick<Issue, 'author' | 'assignees'>): boolean =>
  Boolean(author?.id) || assignees.length > 0

/** `viewer` is null when the read tried to find the current user and could not. */
export function viewerFields(
  people: Pick<Issue, 'author' | 'assignees'>,
  viewer: ItemAccount | null | undefined,
): Pick<Issue, 'viewer' | 'viewerUnresolved'> {
  if (viewer) return { viewer }
  // An undefined viewer means that the read did not look, so nothing is flagged. Null is flagged
  // only if the issue has an author with an id or at least one assignee.
  return viewer === null && needsViewer(people) ? { viewerUnresolved: true } : {}
}
