import type { ProviderProject } from '#common/providers/read-answers.ts'
import { useProviderOrgs, useProviderProjects } from '#ui/providers/data/lists/catalogues.ts'
import type { JiraSite } from './jira-projects.ts'

const hostOf = (address: string | undefined): string => URL.parse(address ?? '')?.host ?? ''

/** The Jira sites of the connected accounts. `complete`: all that there are have been read. */
export function useJiraSites(enabled = true) {
  const orgs = useProviderOrgs('jira', { enabled })
  const projects = useProviderProjects({ providerId: 'jira' }, enabled)
  const sites = new Map<string, JiraSite>()
  const note = (name: string, baseUrl: string | undefined) => {
    const host = hostOf(baseUrl)
    if (host) sites.set(name, { name, host })
  }
  for (const { name, baseUrl } of orgs.data?.orgs ?? []) note(name, baseUrl)
  const listed: readonly ProviderProject[] = projects.data?.projects ?? []
  for (const { org, baseUrl } of listed) note(org, baseUrl)
  return {
    sites: [...sites.values()],
    projects: listed.map(({ org, project }) => ({ org, project })),
    complete: orgs.isSuccess && projects.isSuccess,
  }
}
