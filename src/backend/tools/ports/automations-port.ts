/*
 * Gives the automation tools one object over the trigger service, the provider service and a few
 * callbacks. Some members pass straight through; the work lies in listing the sources that can
 * start an automation and in turning Jira orgs and projects into sites. For the sites, both lists
 * are read at once and handed to a grouping function that needs no service.
 */
import { stat } from 'node:fs/promises'
import { automationProviders, type AiTriggerInput, type AutomationProvider } from '#common/automations/automation.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { OrgList, ProjectList } from '#common/providers/read-answers.ts'
import type { AiTriggers } from '#backend/tasks/automations/ai-triggers.ts'

export interface JiraSite {
  name: string
  host: string
  projectKeys: string[]
}

interface AutomationPortParts {
  aiTriggers: Pick<AiTriggers, 'list' | 'create' | 'disable'>
  provider: {
    listProviders(): Promise<readonly { id: string; connections: readonly unknown[] }[]>
    listOrgs(query: { providerId: 'jira' }): Promise<OrgList>
    listProviderProjects(query: { providerId: 'jira' }): Promise<ProjectList>
  }
  listActions: () => readonly { id: string; title: string }[]
  timeZoneFor: (sessionId: string) => string
}

export function createAutomationToolsPort({ aiTriggers, provider, listActions, timeZoneFor }: AutomationPortParts) {
  return {
    listAutomations: () => aiTriggers.list(),
    createAutomation: (input: AiTriggerInput) => aiTriggers.create(input),
    pauseAutomation: (id: string) => aiTriggers.disable(id),
    timeZoneFor,
    async isDirectory(path: string): Promise<boolean> {
      // Looking at a network path would send the person's credentials to whoever it names.
      if (process.platform === 'win32' && !/^[a-z]:[\\/]/i.test(path)) return false
      // A path that is absent or cannot be read makes stat reject, which counts as no directory
      // rather than as an error.
      return (await stat(path).catch(() => undefined))?.isDirectory() ?? false
    },
    listActions: () => listActions().map(({ id, title }) => ({ id, title })),
    async listSources(): Promise<AutomationProvider[]> {
      const connected = (await provider.listProviders()).filter(({ connections }) => connections.length > 0)
      // A schedule needs no connection, so it is listed even when no provider is connected.
      return ['schedule', ...automationProviders.filter((source) => connected.some(({ id }) => id === source))]
    },
    async listJiraSites(): Promise<JiraSite[]> {
      const jira = { providerId: 'jira' } as const
      const [orgs, projects] = await Promise.all([provider.listOrgs(jira), provider.listProviderProjects(jira)])
      // A partial list would pass for the whole one, so a failure of either read throws.
      if (orgs.fetchFailed || projects.fetchFailed) throw new Error('The Jira sites could not all be read.')
      return groupJiraSites(orgs.orgs, projects.projects)
    },
  }
}

export type AutomationToolsPort = ReturnType<typeof createAutomationToolsPort>

export function groupJiraSites(
  orgs: readonly { name: string; url?: string }[],
  projects: readonly { org: string; project: string; url?: string }[],
): JiraSite[] {
  const byName = new Map<string, { host: string | undefined; projectKeys: Set<string> }>()
  function note(name: string, url: string | undefined) {
    const entry = byName.get(name) ?? { host: undefined, projectKeys: new Set<string>() }
    // The first address that yields a host wins; later ones only fill a gap.
    entry.host ??= normalizeDomain(url)
    byName.set(name, entry)
    return entry
  }
  // Projects go first, so an org's own address counts only when none of its projects gave a host.
  for (const { org, project, url } of projects) note(org, url).projectKeys.add(project)
  for (const { name, url } of orgs) note(name, url)

  const sites: JiraSite[] = []
  for (const [name, { host, projectKeys }] of [...byName].sort(([one], [other]) => one.localeCompare(other))) {
    // Names arrive sorted, so the first name on a host gives the site its name. In the test Alpha
    // and Zeta share a.test and Alpha stays, while Nowhere has no host and is left out.
    if (host && !sites.some((site) => site.host === host)) sites.push({ name, host, projectKeys: [...projectKeys] })
  }
  return sites
}
