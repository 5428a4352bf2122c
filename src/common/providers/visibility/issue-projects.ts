/** Which project an issue belongs to, in the forms in which a hidden project can be stored. */
import { looksLikeProjectId } from '../addresses/item-urls.ts'
import { parseItemLink } from '../addresses/link-keys.ts'
import { isJiraProvider, isProjectScopedProvider, type ProviderId } from '../provider-ids.ts'
import { isSameText } from '#common/text/compare-text.ts'

export interface VisibleIssueEntry {
  providerId: ProviderId
  issue: {
    identifier?: string
    url: string
    repoOwner?: string
    repoName?: string
    project?: { id: string; name: string }
  }
}

/** A project that the back end has read. It translates between an id and a name. */
export interface KnownProject {
  providerId: ProviderId
  org: string
  project: string
  id?: string
  /** The address of the issue's installation, at a self-hosted provider. */
  baseUrl?: string
}

/** The owner and project that the address names, and the issue's own project unless the address contradicts it. */
export function placeOf({ providerId, issue }: VisibleIssueEntry) {
  const { owner, project } = parseItemLink(issue.url, providerId) ?? {}
  const agrees = !project || isSameText(issue.project?.id, project) || isSameText(issue.project?.name, project)
  return { owner, project, own: agrees ? issue.project : undefined }
}

export function issueProjectIdentity(
  entry: VisibleIssueEntry,
  known: readonly KnownProject[] = [],
): { id: string; name: string } | undefined {
  const { providerId, issue } = entry
  if (isJiraProvider(providerId) || providerId === 'linear') {
    const key = /^([a-z][a-z\d_]*)-\d+$/i.exec(issue.identifier?.trim() ?? '')?.[1]
    return key ? { id: key.toLowerCase(), name: key.toUpperCase() } : undefined
  }
  if (!isProjectScopedProvider(providerId)) {
    const id = issue.project?.id.trim().toLowerCase()
    return id && issue.project ? { id, name: issue.project.name } : undefined
  }

  const { owner, project, own } = placeOf(entry)
  let name = own?.name ?? project
  if (!own && name && looksLikeProjectId(name)) {
    const matches = known.filter(
      (each) =>
        each.providerId === providerId &&
        isSameText(each.org, owner) &&
        (isSameText(each.id, project) || isSameText(each.project, project)),
    )
    name = matches.length === 1 ? matches[0]?.project : undefined
  }
  return owner && name ? { id: `${owner}/${name}`.toLowerCase(), name: `${owner}/${name}` } : undefined
}

/** The owner, a slash and the provider's id of the project, in lower case. */
export function issueProjectProviderKey(
  entry: VisibleIssueEntry,
  known: readonly KnownProject[] = [],
): string | undefined {
  const { owner, own } = isProjectScopedProvider(entry.providerId) ? placeOf(entry) : {}
  if (!owner) return undefined
  if (own && looksLikeProjectId(own.id)) return `${owner}/${own.id}`.toLowerCase()
  const identity = issueProjectIdentity(entry, known)
  const [match, ...others] = known.filter(
    (each) => each.providerId === entry.providerId && isSameText(`${each.org}/${each.project}`, identity?.id),
  )
  return match?.id && others.length === 0 && looksLikeProjectId(match.id)
    ? `${owner}/${match.id}`.toLowerCase()
    : undefined
}
