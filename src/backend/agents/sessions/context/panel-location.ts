import { isRecord, textOf } from '#common/json/read.ts'
import { injectedContextTag } from '#common/prompts/injected-context.ts'
import { settingsPageIds } from '#contract/settings/pages.ts'
import { contextBlock, escapeContextBlockBody } from './context-block.ts'

const panelPages = ['task', 'dashboard', 'settings', 'other'] as const
export type PanelPage = (typeof panelPages)[number]

/** Where the user of the docked assistant is. */
export interface PanelLocation {
  page: PanelPage
  taskId?: string
  /** The ids of the sessions on screen. */
  sessionIds?: string[]
  settingsPage?: string
  /** The user's time zone, as an IANA name. */
  timeZone?: string
}

const maxShownSessions = 8
const maxShownPlaces = 5

/** Reads what a page reports. Undefined when it is no report of a known page. */
export function parsePanelLocation(report: unknown, panelSessionId: string): PanelLocation | undefined {
  if (!isRecord(report)) return undefined
  const page = panelPages.find((known) => known === report.page)
  if (!page) return undefined
  const { taskId, timeZone } = report
  const settingsPage = page === 'settings' ? settingsPageIds.find((id) => id === report.settingsPage) : undefined
  const reported: unknown[] = Array.isArray(report.sessionIds) ? report.sessionIds : []
  const others = reported.filter((id): id is string => textOf(id) !== undefined && id !== panelSessionId)
  const sessionIds = [...new Set(others)].slice(0, maxShownSessions)
  return {
    page,
    ...(textOf(taskId) && { taskId: textOf(taskId) }),
    ...(sessionIds.length > 0 && { sessionIds }),
    ...(settingsPage && { settingsPage }),
    ...(isTimeZone(timeZone) && { timeZone }),
  }
}

function isTimeZone(value: unknown): value is string {
  if (!textOf(value)) return false
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: value as string }))
  } catch {
    return false
  }
}

/** The location with what is known of the task and the sessions there. */
export interface PanelLocationContext {
  page: PanelPage
  settingsPage?: string
  task?: { id: string; name: string; status: string; places: readonly string[] }
  sessions: readonly {
    id: string
    label: string
    agentName: string
    state: string
    /** Nobody can tell whether the session still works; `state` is what was seen last. */
    activityUnconfirmed?: boolean
  }[]
}

/** What links into this application begin with, and the profile in which they open. */
export interface ReferenceOptions {
  scheme: string
  profile?: string
}

/** Where the user is, in one sentence. */
export function describePanelPage(
  { page, settingsPage, task }: PanelLocationContext,
  options: ReferenceOptions,
): string {
  const shownTask = task && `${reference('task', task.id, task.name, options)} (${task.status})`
  switch (page) {
    case 'task':
      return shownTask ? `The user is on the task page of ${shownTask}.` : 'The user is on a task page.'
    case 'dashboard':
      return shownTask ? `The user is on the dashboard, previewing ${shownTask}.` : 'The user is on the dashboard.'
    case 'settings':
      return settingsPage
        ? `The user is in Settings, on the ${settingsPage.replaceAll('-', ' ')} page.`
        : 'The user is in Settings.'
    case 'other':
      return 'The user is on a page that shows no task.'
  }
}

export function renderPanelLocationBlock(context: PanelLocationContext, scheme: string, profile?: string): string {
  const { page, task, sessions } = context
  const options = { scheme, profile }
  const lines = [describePanelPage(context, options)]
  if (page === 'task' || page === 'dashboard') {
    const places = task?.places ?? []
    if (places.length > 0) {
      const more = places.length > maxShownPlaces ? [`+${places.length - maxShownPlaces} more`] : []
      lines.push(`Places: ${[...places.slice(0, maxShownPlaces).map(plainLine), ...more].join('; ')}`)
    }
    if (sessions.length > 0) {
      const shown = sessions.map(({ id, label, agentName, state, activityUnconfirmed }) => {
        const activity = activityUnconfirmed
          ? `activity unconfirmed; last observed ${state}; may still be working`
          : state
        return `${reference('session', id, label, options)} (${plainLine(agentName)}, ${activity})`
      })
      lines.push(`Shown sessions: ${shown.join('; ')}`)
    }
  }
  return contextBlock(injectedContextTag.panelLocation, {}, escapeContextBlockBody(lines.join('\n')))
}

/** A link that the agent can show to the user, and give to its tools. */
function reference(kind: 'task' | 'session', id: string, name: string, { scheme, profile }: ReferenceOptions): string {
  const query = profile ? `?profile=${encodeURIComponent(profile)}` : ''
  return `[${plainLine(name).replace(/[[\]\\]/g, '\\$&')}](${scheme}://${kind}/${encodeURIComponent(id)}${query})`
}

const plainLine = (text: string) => text.replace(/\s+/g, ' ').trim()
