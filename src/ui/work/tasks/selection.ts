/** What a tab of a task shows. Two selections are the same tab when their keys are equal. */
export type TaskSelection =
  | { kind: 'session'; sessionId: string }
  /** A draft, an archived session, or a conversation of another program. */
  | { kind: 'session-preview'; previewId: string }
  | { kind: 'resource'; resourceId: string }
  | { kind: 'terminal'; terminalId: string }
  /** A pull request that was found by a worktree's branch. */
  | { kind: 'branch-pr'; url: string }

export const taskSlots = ['chat', 'worktree', 'terminal', 'resource'] as const
export type TaskSlot = (typeof taskSlots)[number]

/** How a tab opens. `preview` replaces the tab that the last preview opened. */
export type OpenMode = 'preview' | 'permanent' | 'split'

export function selectionKey(selection: TaskSelection): string {
  switch (selection.kind) {
    case 'session':
      return `session:${selection.sessionId}`
    case 'session-preview':
      return `preview:${selection.previewId}`
    case 'resource':
      return `resource:${selection.resourceId}`
    case 'terminal':
      return `terminal:${selection.terminalId}`
    case 'branch-pr':
      return `branch-pr:${selection.url}`
  }
}

/** Parses a tab's key; undefined for any other text, since stored tabs may come from another version. */
export function parseSelectionKey(key: string): TaskSelection | undefined {
  const colon = key.indexOf(':')
  const id = key.slice(colon + 1)
  if (colon < 0 || id === '') return undefined
  switch (key.slice(0, colon)) {
    case 'session':
      return { kind: 'session', sessionId: id }
    case 'preview':
      return { kind: 'session-preview', previewId: id }
    case 'resource':
      return { kind: 'resource', resourceId: id }
    case 'terminal':
      return { kind: 'terminal', terminalId: id }
    case 'branch-pr':
      return { kind: 'branch-pr', url: id }
    default:
      return undefined
  }
}
