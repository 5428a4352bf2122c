/*
 * Reads single facts about a project: its default branch, its names and fork parent, and whether
 * it has an issue. The first two answer undefined when the project isn't found, while the issue
 * check throws. Only the metadata read uses REST, and so takes the numeric id.
 */
import { path } from '#backend/providers/clients/core/addresses.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import { fullPathOf, type GitLabRequests, type ProjectName } from './requests.ts'

export async function getDefaultBranch(gitlab: GitLabRequests, project: ProjectName): Promise<string | undefined> {
  const read = gitlab.graphql<{ project: { repository: { rootRef: string | null } | null } | null }>(
    'query getDefaultBranch($fullPath: ID!) { project(fullPath: $fullPath) { repository { rootRef } } }',
    { fullPath: fullPathOf(project) },
  )
  // The project, its repository and the root ref can each be null, and all three cases end as
  // undefined.
  return (await orWhenNotFound(read, undefined))?.project?.repository?.rootRef ?? undefined
}

export async function readRepositoryMetadata(gitlab: GitLabRequests, projectId: string) {
  type Named = { namespace: { full_path: string }; path: string }
  const read = gitlab.request<Named & { forked_from_project?: Named | null }>(path`v4/projects/${projectId}`)
  const project = (await orWhenNotFound(read, undefined))?.body
  if (!project) return undefined
  // The owner is the whole path of the group: `a/b/c` gives owner `a/b` and name `c`.
  const nameOf = (named: Named) => ({ owner: named.namespace.full_path, name: named.path })
  const parent = project.forked_from_project ? nameOf(project.forked_from_project) : undefined
  // Being a fork is derived from the parent, so `isFork` and `parent` can't disagree.
  return { ...nameOf(project), isFork: parent !== undefined, parent }
}

/** Whether the project has the issue. A failure is thrown, and never taken for an answer. */
export async function hasIssue(gitlab: GitLabRequests, project: ProjectName, iid: number): Promise<boolean> {
  const data = await gitlab.graphql<{ project: { issue: { iid: string } | null } | null }>(
    'query hasIssue($fullPath: ID!, $iid: String!) { project(fullPath: $fullPath) { issue(iid: $iid) { iid } } }',
    { fullPath: fullPathOf(project), iid: String(iid) },
  )
  // False has to mean that GitLab answered. A null project or issue inside the data is such an
  // answer; absent data isn't.
  if (!data) throw new Error('GitLab returned no data for the issue')
  return Boolean(data.project?.issue)
}
