/** What the palette looks through. Files and chats can be narrowed to one task. */
export type PaletteView =
  | { kind: 'all' | 'commands' }
  | { kind: 'files' | 'transcripts'; scope: { kind: 'all' } | { kind: 'task'; taskId: string } }

export const paletteTabs = ['all', 'files', 'transcripts', 'commands'] as const
export type PaletteTab = (typeof paletteTabs)[number]

const isScoped = (tab: PaletteTab): tab is 'files' | 'transcripts' => tab === 'files' || tab === 'transcripts'

export function viewOfTab(tab: PaletteTab, taskId: string | undefined): PaletteView {
  if (!isScoped(tab)) return { kind: tab }
  // Chats are looked for everywhere: whoever remembers a sentence seldom remembers its task.
  return { kind: tab, scope: tab === 'files' && taskId !== undefined ? { kind: 'task', taskId } : { kind: 'all' } }
}

export function nextTab(tab: PaletteTab, step: 1 | -1): PaletteTab {
  const index = paletteTabs.indexOf(tab) + step + paletteTabs.length
  return paletteTabs[index % paletteTabs.length]!
}

export const scopeTaskId = (view: PaletteView): string | null =>
  'scope' in view && view.scope.kind === 'task' ? view.scope.taskId : null
