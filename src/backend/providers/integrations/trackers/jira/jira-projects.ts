import { buildAutolinkReferences, type AutolinkReference } from '#common/providers/autolink-references.ts'
import type { JiraProject } from '#backend/providers/clients/trackers/jira/wire.ts'
import type { TrackerProject, TrackerResource } from '../tracker-types.ts'

/** A project without a key gets its id as one. */
export function toJiraProject({ id, key, name }: JiraProject, site: TrackerResource): TrackerProject {
  const projectKey = key?.trim() || id
  const url = `${site.url}/browse/${encodeURIComponent(projectKey)}`
  return { id, key: projectKey, name, url, resourceId: site.id, resourceName: site.name, resourceUrl: site.url }
}

/** No issue key begins with a project's id, so a project without a key has no links. */
export function toJiraAutolinks(projects: readonly TrackerProject[]): AutolinkReference[] {
  return projects.flatMap(({ id, key, resourceId, resourceName, resourceUrl: url }) =>
    key === id
      ? []
      : buildAutolinkReferences(key, `${url}/browse/${key}-<num>`, { id: resourceId, name: resourceName, url }),
  )
}
