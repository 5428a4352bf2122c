import type { LinearProject, ProviderProject } from '#common/providers/read-answers.ts'
import type { ProviderFilter } from '#common/providers/read-requests.ts'

/** The project or team of a tracker whose issues are listed. */
export interface TrackerNarrowing {
  filter: Omit<ProviderFilter, 'providerId'>
  jiraProjectPicked: boolean
  linearTeamPicked: boolean
  linearProjectPicked: boolean
}

export const noNarrowing: TrackerNarrowing = {
  filter: {},
  jiraProjectPicked: false,
  linearTeamPicked: false,
  linearProjectPicked: false,
}

/** A project of a Jira site. */
export interface JiraProjectChoice {
  key: string
  project: string
  org: string
  /** The address of a Jira Server. */
  installation?: string
}

const toChoice = ({ installation, org, project }: Omit<JiraProjectChoice, 'key'>): JiraProjectChoice => ({
  key: JSON.stringify([installation ?? org, project]),
  project,
  org,
  ...(installation && { installation }),
})

export function pickedJiraProject({ filter, jiraProjectPicked }: TrackerNarrowing): JiraProjectChoice | undefined {
  const { installation, org, project } = filter
  if (!jiraProjectPicked || !org || !project) return undefined
  return toChoice({ org, project, ...(installation && { installation }) })
}

/** Each project once, by name and then by site. The list may not know yet, or no more, which one is picked. */
export function jiraProjectChoices(
  projects: readonly ProviderProject[],
  locale: string,
  picked?: JiraProjectChoice,
): JiraProjectChoice[] {
  const choices = projects.flatMap(({ baseUrl, org, project, providerId }): JiraProjectChoice[] => {
    if (!project || !org) return []
    const installation = providerId === 'jiraServer' ? baseUrl : undefined
    return [toChoice({ project, org, ...(installation && { installation }) })]
  })
  return [
    ...new Map([...(picked ? [picked] : []), ...choices].map((choice) => [choice.key, choice])).values(),
  ].toSorted(
    (one, other) => one.project.localeCompare(other.project, locale) || one.org.localeCompare(other.org, locale),
  )
}

const siteOf = ({ installation, org }: JiraProjectChoice) => installation?.replace(/^https?:\/\//i, '') ?? org

/** With its site where there are several. */
export const jiraProjectLabel = (choice: JiraProjectChoice, all: readonly JiraProjectChoice[]): string =>
  new Set(all.map(siteOf)).size > 1 ? `${choice.project} · ${siteOf(choice)}` : choice.project

/** What tells a Linear project from others of its name: its state, else its address, else its id. */
export function linearProjectDescription(project: LinearProject, all: readonly LinearProject[]): string | undefined {
  const { id, name, state, url } = project
  const alike = all.filter((other) => other.id !== id && other.name === name && other.state === state)
  if (alike.length === 0) return state || undefined
  const place = url && alike.every((other) => other.url !== url) ? url : id
  return [state, place].filter(Boolean).join(' · ')
}
