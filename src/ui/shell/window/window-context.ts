/*
 * Translates a window's path and search into the context reported to the desktop. The subject is
 * worked out first, so that the caller can look up its name and hand it back for the title.
 * Everything here is computed from the arguments; only the preview is shared page state.
 */
import { toWindowTitle, type WindowContext } from '#contract/desktop-channels/window-context.ts'
import { settingsPageIds } from '#contract/settings/pages.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { pathOfHash, taskIdOfHash, windowKindOfHash } from '#ui/foundation/routes/window-kind.ts'

interface WindowPlace {
  pathname: string
  search: Readonly<Record<string, unknown>>
}

type Preview = Pick<Extract<WindowContext, { kind: 'preview' }>, 'title' | 'additional'>

/** What is open beside the dashboard's list, as the dashboard tells. */
export const shownPreview = createPageValue<Preview | null>(null)

/** The task or the session that gives the window its name. */
export function subjectOfPlace({ pathname, search }: WindowPlace): { taskId?: string; sessionId?: string } {
  // A task in the path wins over a session in the search, so at most one of the two ids is
  // returned.
  const taskId = taskIdOfHash(pathname)
  if (taskId !== undefined) return { taskId }
  return windowKindOfHash(pathname) === 'dashboard' && typeof search.session === 'string'
    ? { sessionId: search.session }
    : {}
}

/** What the window shows. Nothing while the name of its subject is not known. */
export function contextOfPlace(
  place: WindowPlace,
  subjectName: string | undefined,
  preview: Preview | null,
): WindowContext | null {
  const { pathname, search } = place
  // An undefined name is treated as an empty one, and a null title makes the whole context null.
  const titled = (kind: 'task' | 'changes' | 'file', name = ''): WindowContext | null => {
    const title = toWindowTitle(name)
    return title === null ? null : { kind, title }
  }
  switch (windowKindOfHash(pathname)) {
    case 'dashboard': {
      const { seg, view } = search
      if (seg === 'automations' || seg === 'insights') return { kind: seg }
      if (pathname === '/agent-graph' || seg === 'agent-graph') return { kind: 'agent-graph' }
      if (subjectOfPlace(place).sessionId !== undefined) return titled('task', subjectName)
      if (view === 'graph') return { kind: 'agent-graph' }
      return preview ? { kind: 'preview', ...preview } : { kind: 'dashboard', segment: seg === 'todo' ? seg : 'tasks' }
    }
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

/**
 * Gives null when the route matches none of the known settings pages.
 */
const readSettingsPage = (route: string) =>
  settingsPageIds.find((id) => pathOfHash(route) === `/settings/${id}`) ?? null
