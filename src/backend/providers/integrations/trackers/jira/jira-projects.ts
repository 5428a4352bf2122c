import { buildAutolinkReferences, type AutolinkReference } from '#common/providers/autolink-references.ts'
import type { JiraProject } from '#backend/providers/clients/trackers/jira/wire.ts'
import type { TrackerProject, TrackerResource } from '../tracker-types.ts'

/** Makes a project. One without a key gets its id as the key. */
export function toJiraProject({ id, key, name }: JiraProject, site: TrackerResource): TrackerProject {
  const projectKey = key?.trim() || id
  const url = `${site.url}/browse/${encodeURIComponent(projectKey)}`
  return { id, key: projectKey, name, url, resourceId: site.id, resourceName: site.name, resourceUrl: site.url }
}

/** The references for links to issues. No issue key begins with a project's id, so a project without a key has none. */
export function toJiraAutolinks(projects: readonly TrackerProject[]): AutolinkReference[] {
  return projects.flatMap(({ id, key, resourceId, resourceName, resourceUrl: url }) =>
    key === id
      ? []
      : buildAutolinkReferences(key, `${url}/browse/${key}-<num>`, { id: resourceId, name: resourceName, url }),
  )
}
