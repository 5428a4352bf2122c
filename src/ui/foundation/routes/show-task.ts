import { useRouter, type AnyRouter } from '@tanstack/react-router'
import { useCallback } from 'react'
import { leaveLauncherFor } from '../launcher/launcher-state.ts'
import { contextOf } from './page-context.ts'
import type { TaskPageSearch } from './page-searches.ts'
import { requestInPane, requestWaiting, type ShownNote } from './pane-requests.ts'
import { toPlace } from './to-place.ts'

export interface ShowTaskRequest {
  taskId: string
  sessionId?: string
  /** What waits for the person in that session. */
  requestId?: string
  approvalId?: string
  terminalId?: string
  note?: ShownNote
  taskPageOnly?: boolean
}

export interface ShowOptions {
  /** `leave`: the keyboard's focus is left where it is, as when an agent shows something. Else the new place takes it. */
  focus?: 'stay' | 'leave'
}

export type ShowTaskDecision =
  | { kind: 'reveal-terminal-here'; terminalId: string }
  | { kind: 'open-note-here'; note: ShownNote }
  | { kind: 'select-session-here'; sessionId: string }
  | { kind: 'stay' | 'task-page' | 'dashboard-panel' }

export interface ShowTaskContext {
  location: { pathname: string }
  taskPagePathname: string
  compact: boolean
  /** False only when the task is known to be in none of the dashboard's lists. */
  taskIsListed: boolean
  openTarget: 'task-page' | 'panel' | undefined
  /** Where the window is now, tasks open in the dashboard's panel. */
  showsTasksInPanel: boolean
}

/** The dashboard's side of showing things. */
export interface DashboardPlaces {
  readTaskFacts(router: AnyRouter, taskId: string): Omit<ShowTaskContext, 'location' | 'taskPagePathname'>
  /** False when the panel can't show the task. */
  showTaskInDashboardPanel(router: AnyRouter, request: ShowTaskRequest, options: ShowOptions): boolean
  openView(router: AnyRouter, viewId: string, options: ShowOptions): void
}

export function decideShowTask(
  { terminalId, note, sessionId, taskPageOnly }: ShowTaskRequest,
  context: ShowTaskContext,
): ShowTaskDecision {
  const { location, taskPagePathname, compact, taskIsListed, openTarget, showsTasksInPanel } = context
  if (location.pathname === taskPagePathname) {
    if (terminalId) return { kind: 'reveal-terminal-here', terminalId }
    if (note) return { kind: 'open-note-here', note }
    return sessionId ? { kind: 'select-session-here', sessionId } : { kind: 'stay' }
  }
  if (taskPageOnly || compact || !taskIsListed || openTarget === 'task-page') return { kind: 'task-page' }
  return { kind: openTarget === 'panel' || showsTasksInPanel ? 'dashboard-panel' : 'task-page' }
}

export const focusState = ({ focus }: ShowOptions) => focus === 'leave' && { state: { uiFocus: focus } }

export function decideForRouter(router: AnyRouter, request: ShowTaskRequest): ShowTaskDecision {
  return decideShowTask(request, {
    ...contextOf(router).dashboard.readTaskFacts(router, request.taskId),
    // Settings over the page hide it: to show something there, the window leaves them.
    location: router.latestLocation.maskedLocation ?? router.latestLocation,
    taskPagePathname: `/task-detail/${encodeURIComponent(request.taskId)}`,
  })
}

export async function showTask(router: AnyRouter, request: ShowTaskRequest, options: ShowOptions = {}): Promise<void> {
  const { taskId, sessionId, requestId, approvalId, terminalId, note } = request
  const { focus = 'stay' } = options
  leaveLauncherFor(options)
  if (sessionId) requestWaiting({ ...request, sessionId }, focus)
  const decision = decideForRouter(router, request)
  switch (decision.kind) {
    case 'stay':
      return
    case 'reveal-terminal-here':
      return requestInPane<'terminal'>(`terminal:${taskId}`, { terminalId: decision.terminalId, focus })
    case 'open-note-here':
      return requestInPane<'note'>(`note:${taskId}`, { ...decision.note, focus })
    case 'select-session-here':
      return requestInPane<'session'>(`session:${taskId}`, { sessionId: decision.sessionId, focus })
    case 'dashboard-panel':
      if (contextOf(router).dashboard.showTaskInDashboardPanel(router, request, options)) return
      break
    case 'task-page':
  }
  const search: Partial<Record<keyof TaskPageSearch, string | undefined>> = {
    session: sessionId,
    request: requestId,
    approval: approvalId,
    terminal: terminalId,
    note: note?.noteId,
    section: note?.section,
    comment: note?.comment,
  }
  await toPlace(router, 'task', { to: '/task-detail/$taskId', params: { taskId }, search, ...focusState(options) })
}

/** A session that belongs to no task is shown by the dashboard. */
export async function showSession(
  router: AnyRouter,
  { taskId, ...session }: Omit<ShowTaskRequest, 'taskId'> & { sessionId: string; taskId?: string | null | undefined },
  options: ShowOptions = {},
): Promise<void> {
  if (taskId) return showTask(router, { taskId, ...session }, options)
  leaveLauncherFor(options)
  requestWaiting(session, options.focus ?? 'stay')
  const navigation = { to: '/dashboard', search: { session: session.sessionId }, ...focusState(options) }
  await toPlace(router, 'dashboard', navigation, { exactSearch: true })
}

export function useShowTask(): (request: ShowTaskRequest, options?: ShowOptions) => void {
  const router = useRouter()
  return useCallback((request, options) => void showTask(router, request, options), [router])
}

/** For what the person has just asked to see: the focus goes along. */
export function useRevealTask(): (request: ShowTaskRequest) => void {
  const show = useShowTask()
  return useCallback((request) => show(request), [show])
}
