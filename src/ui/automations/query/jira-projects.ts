/**
 * Groups Jira projects by site for a picker and works out which rows are ticked. The model stores
 * bare project keys without a site, so one chosen key can fit rows on several sites, and the
 * current host decides between them. Chosen projects that no site lists get a group of their own,
 * so they stay visible and can be removed.
 */
export interface JiraProjectOption {
  /** The name of the site. */
  org: string
  /** The project's key. */
  project: string
}

export interface JiraSite {
  name: string
  host: string
}

export interface JiraProjectGroup {
  key: string
  title: string
  /** The site, where there are several. */
  heading?: string
  host?: string
  options: { key: string; label: string }[]
}

const missingGroup = 'missing'

export function groupJiraProjects(
  options: readonly JiraProjectOption[],
  chosen: readonly string[],
  titles: { projects: string; missing: string },
  sites: readonly JiraSite[],
  currentHost?: string,
): { groups: JiraProjectGroup[]; chosen: string[] } {
  const bySite = Map.groupBy(options, ({ org }) => org)
  const siteNames = [...bySite.keys()].toSorted((a, b) => a.localeCompare(b))
  // Counts the options that share a key. Above one, the label gains the site name to tell the rows
  // apart.
  const sitesOf = (project: string) => options.filter((option) => option.project === project).length
  const groups: JiraProjectGroup[] = siteNames.map((name, index) => {
    // Numbered by sorted position, so a site name never gets into a row key and the first colon
    // always ends the prefix. The number can shift when the list of sites changes.
    const key = `site${index}`
    const host = sites.find((site) => site.name === name)?.host
    const projects = bySite.get(name)!.toSorted((a, b) => a.project.localeCompare(b.project))
    return {
      key,
      title: titles.projects,
      ...(siteNames.length > 1 && { heading: name }),
      ...(host && { host }),
      options: projects.map(({ project }) => ({
        key: `${key}:${project}`,
        label: sitesOf(project) > 1 ? `${project} · ${name}` : project,
      })),
    }
  })
  const missing = chosen.filter((project) => sitesOf(project) === 0).toSorted((a, b) => a.localeCompare(b))
  if (missing.length > 0) {
    const rows = missing.map((project) => ({ key: `${missingGroup}:${project}`, label: project }))
    groups.push({ key: missingGroup, title: titles.missing, options: rows })
  }
  const projectOf = (key: string) => key.slice(key.indexOf(':') + 1)
  // The check for undefined matters: without it, a missing host would match the first group that
  // has no host either.
  const current = groups.find(({ host }) => currentHost !== undefined && host === currentHost)
  const isOnCurrentSite = (project: string) => current?.options.some(({ key }) => projectOf(key) === project) ?? false
  return {
    groups,
    chosen: groups.flatMap((group) =>
      group.options
        .map(({ key }) => key)
        .filter((key) => {
          const project = projectOf(key)
          // If ABC exists on two sites and one is current, only that site's row is ticked. With no
          // current site, or when it lacks ABC, each row for ABC is ticked.
          const standsElsewhere = group !== current && group.key !== missingGroup && isOnCurrentSite(project)
          return chosen.includes(project) && !standsElsewhere
        }),
    ),
  }
}
