import type { ProviderOrg, ProviderProject } from '#common/providers/read-answers.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useProviderOrgs, useProviderProjects } from '#ui/providers/data/lists/catalogues.ts'
import { listError } from '#ui/providers/data/lists/list-error.ts'
import type { JiraSite } from './jira-projects.ts'

/** Sites by name. The address of a site and those of its projects have the same host. */
export function listJiraSites(
  orgs: readonly Pick<ProviderOrg, 'name' | 'url'>[],
  projects: readonly Pick<ProviderProject, 'org' | 'url'>[],
): JiraSite[] {
  const named = [...projects.map(({ org, url }) => ({ name: org, url })), ...orgs]
  const sites = new Map<string, JiraSite>()
  for (const { name, url = '' } of named) {
    const host = URL.parse(url)?.host
    if (host) sites.set(name, { name, host })
  }
  return [...sites.values()]
}

/** The Jira sites of the connected accounts. `complete`: all that there are have been read. */
export function useJiraSites(enabled = true) {
  const t = useTranslation()
  const orgs = useProviderOrgs('jira', { enabled })
  const projects = useProviderProjects({ providerId: 'jira' }, enabled)
  const listed = projects.data?.projects ?? []
  return {
    sites: listJiraSites(orgs.data?.orgs ?? [], listed),
    projects: listed.map(({ org, project }) => ({ org, project })),
    read: { isLoading: orgs.isLoading || projects.isLoading, error: listError(t, 'jira', orgs, projects) },
  }
}
