import { toWindowTitle, type WindowContext } from '#contract/desktop-channels/window-context.ts'
import { settingsPageIds } from '#contract/settings/pages.ts'
import { pathOfHash, taskIdOfHash, windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'

interface WindowPlace {
  pathname: string
  search: Readonly<Record<string, unknown>>
}

/** The task or the session that gives the window its name. */
export function subjectOfPlace({ pathname, search }: WindowPlace): { taskId?: string; sessionId?: string } {
  const taskId = taskIdOfHash(pathname)
  if (taskId !== undefined) return { taskId }
  return windowKindOfHash(pathname) === 'dashboard' && typeof search.session === 'string'
    ? { sessionId: search.session }
    : {}
}

/** What the window shows. Nothing while the name of its subject is not known. */
export function contextOfPlace(place: WindowPlace, subjectName: string | undefined): WindowContext | null {
  const { pathname, search } = place
  const titled = (kind: 'task' | 'changes' | 'file', name = ''): WindowContext | null => {
    const title = toWindowTitle(name)
    return title === null ? null : { kind, title }
  }
  switch (windowKindOfHash(pathname)) {
    case 'dashboard':
      if (pathname === '/agent-graph') return { kind: 'agent-graph' }
      if (subjectOfPlace(place).sessionId !== undefined) return titled('task', subjectName)
      return { kind: 'dashboard', segment: 'tasks' }
    case 'task-detail':
      return titled('task', subjectName)
    case 'changes':
      return titled('changes', subjectName)
    case 'file-window':
      return titled('file', typeof search.path === 'string' ? search.path.split(/[\\/]/).at(-1) : undefined)
    case 'settings':
      return { kind: 'settings', page: readSettingsPage(pathname) }
    case 'settings-window':
      return { kind: 'settings', page: readSettingsPage(String(search.route)) }
    default:
      return null
  }
}

const readSettingsPage = (route: string) =>
  settingsPageIds.find((id) => pathOfHash(route) === `/settings/${id}`) ?? null
