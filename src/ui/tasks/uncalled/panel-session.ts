import type { PanelItem } from './panel-items.ts'

/** While a panel shows something in passing. It ends when the person moves on. */
export interface PanelSessionState {
  /** The panel that was active when it began. */
  activeId: string | null
  openIds: readonly string[]
  ownsTerminal: boolean
  /** Ids of what was archived already. */
  archivedSeen: ReadonlySet<string>
}

export interface PanelSessionInput {
  taskId: string
  openIds: readonly string[]
  activeId: string | null
  phone: boolean
  panel: PanelItem | undefined
  terminalFree: boolean
}

export interface PanelSessionStep {
  end: { restoreFocus: boolean } | null
  state: PanelSessionState
}

const archivedIn = (item: PanelItem | undefined): string[] =>
  item?.kind === 'task' && item.task.status === 'archived' ? [item.id] : []

const isClosed = (item: PanelItem) => item.kind === 'pr' && item.pr.pullRequest.state !== 'open'

/** Answers the same state when nothing of it has changed. */
export function stepPanelSession(state: PanelSessionState, input: PanelSessionInput): PanelSessionStep {
  const { activeId, openIds, panel, phone, taskId, terminalFree } = input
  const isSameRow = openIds.length === state.openIds.length && openIds.every((id, index) => id === state.openIds[index])
  const hasMovedOn = openIds.length === 0 || openIds.includes(taskId) || activeId !== state.activeId || !isSameRow
  if (phone || hasMovedOn) return { end: { restoreFocus: false }, state }

  const archived = archivedIn(panel)
  const isNew = archived.some((id) => !state.archivedSeen.has(id))
  if (!panel || isClosed(panel) || isNew) return { end: { restoreFocus: true }, state }
  const archivedSeen = state.archivedSeen.size === archived.length ? state.archivedSeen : new Set(archived)
  const ownsTerminal = state.ownsTerminal && terminalFree
  const isUnchanged = archivedSeen === state.archivedSeen && ownsTerminal === state.ownsTerminal
  return { end: null, state: isUnchanged ? state : { ...state, archivedSeen, ownsTerminal } }
}
