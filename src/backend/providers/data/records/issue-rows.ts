import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import { isGitHubProvider, isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'
import type { IssueRelationship } from '#common/providers/search-criteria.ts'
import { captureOf, isoOf, normalizeAll, type NormalizedRows } from './model-fields.ts'
import { isViewer, toAssignees, toPerson, viewerOf } from './people.ts'

export interface IssueRowOptions {
  viewer?: ItemAccount
  /** Whether the list holds only issues that concern the viewer, also by a mention. */
  askedForMention?: boolean
}

/** Whether a provider answers descriptions as HTML. Bitbucket answers what its own pages show. */
const answersHtml = (providerId: ProviderId) => isProjectScopedProvider(providerId) || providerId === 'bitbucket'

/**
 * Recognises HTML. Azure DevOps also has descriptions in Markdown, in which `@<id>` is a person, and `List<String>` is
 * code.
 */
const htmlTag =
  /<\/?(?:a|b|blockquote|br|code|div|em|font|h[1-6]|i|img|li|ol|p|pre|span|strong|t[dhr]|table|u|ul)(?=[\s/>])[^>]*>/i

const gitHubNodeId = /^(?:I_[\w-]+|MDU6SXNzdWU[A-Za-z\d+/]+=*)$/

/** Makes rows of issues. The converter of descriptions is large, and is loaded only when one needs converting. */
export async function toIssueRows(
  issues: readonly Issue[],
  providerId: ProviderId,
  options: IssueRowOptions = {},
): Promise<NormalizedRows<ProviderIssueRow>> {
  const isHtml = ({ body = '' }: Issue) => answersHtml(providerId) && htmlTag.test(body)
  const isJira = ({ body, bodyFormat }: Issue) => Boolean(body) && bodyFormat === 'jira-wiki'
  const html = issues.some(isHtml) ? await import('../markup/html-to-markdown.ts') : undefined
  const jira = issues.some(isJira) ? await import('../markup/jira-wiki-to-markdown.ts') : undefined
  return normalizeAll(issues, (issue) => {
    const body = issue.body ?? ''
    const description =
      jira && isJira(issue) ? jira.jiraWikiToMarkdown(body) : html && isHtml(issue) ? html.htmlToMarkdown(body) : body
    return toIssueRow(issue, providerId, description, options)
  })
}

function toIssueRow(
  model: Issue,
  providerId: ProviderId,
  description: string,
  options: IssueRowOptions,
): ProviderIssueRow | undefined {
  const [identifier, url, title] = [model.id, model.url, model.title].map((text) => text?.trim())
  if (!identifier || !url) return undefined
  const viewer = viewerOf(model, options.viewer)
  const id = model.nodeId || identifier
  const assignees = model.assignees ?? []
  // A model that names its projection leaves out what that did not fetch. One that doesn't is taken as whole.
  const wasFetched = (field: unknown) => field !== undefined || model.projection === undefined
  const hasAssignees = wasFetched(model.assignees) ? assignees.length > 0 : undefined
  const assignedToMe = viewer && assignees.some((assignee) => isViewer(assignee, viewer))
  const authoredByMe = viewer && isViewer(model.author, viewer)

  function relationship(): IssueRelationship | undefined {
    if (assignedToMe) return 'assigned'
    if (authoredByMe) return 'authored'
    if (viewer && options.askedForMention) return 'mentioned'
    return hasAssignees === undefined ? undefined : hasAssignees ? 'any-assignee' : 'unassigned'
  }

  const issue = withoutUndefined({
    ...captureOf(model),
    id,
    githubIssueNodeId: isGitHubProvider(providerId) && gitHubNodeId.test(id) ? id : undefined,
    identifier,
    url,
    // A Trello card needs no name.
    title: title || identifier,
    description,
    descriptionField: model.bodyField,
    state: typeof model.state === 'string' ? model.state : undefined,
    providerState: model.providerState && withoutUndefined(model.providerState),
    issueType: model.issueType ?? '',
    author: toPerson(model.author),
    assignees: toAssignees(assignees),
    hasAssignees,
    assignedToMe,
    authoredByMe,
    labels: wasFetched(model.labels)
      ? (model.labels ?? []).map(({ name, color }) => withoutUndefined({ name, color }))
      : undefined,
    project: model.project && { id: model.project.id, name: model.project.name },
    iterations: model.iterations?.map((iteration) => ({ id: iteration.id, name: iteration.name })),
    milestone: model.milestone,
    repoName: model.repository?.repo || undefined,
    repoOwner: model.repository?.owner || undefined,
    repoHost: model.provider.domain || undefined,
    updatedAt: isoOf(model.updatedDate),
    createdAt: isoOf(model.createdDate),
    relationship: relationship(),
    syncedWith: model.syncedWith?.length ? model.syncedWith : undefined,
  })
  return { providerId, issue }
}
