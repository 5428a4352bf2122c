import type { ToolKind } from '#common/session/acp.ts'

const titleOfKind: Record<ToolKind, string> = {
  read: 'Read',
  edit: 'Edit',
  delete: 'Delete',
  move: 'Move',
  search: 'Search',
  execute: 'Run command',
  think: 'Think',
  fetch: 'Fetch',
  switch_mode: 'Switch mode',
  other: 'Tool',
}

/** Agents that build a title from a missing value send its name. */
const emptyTitles = new Set(['', 'undefined', 'null'])

/** The agent's own title, or one made from the kind when it says nothing. */
export function toolDisplayTitle(title: unknown, kind: unknown): string {
  if (typeof title === 'string' && !emptyTitles.has(title.trim())) return title
  return Object.hasOwn(titleOfKind, String(kind)) ? titleOfKind[kind as ToolKind] : titleOfKind.other
}
