import type { MenuEntry, MenuSection } from '../menu-section.ts'

/** Answers the text that the copy shortcut copies. */
export type CopyAction = () => string | undefined

/** Finds the menu entry that the copy shortcut runs; undefined when none has the shortcut. */
export function findCopyShortcutAction(sections: readonly MenuSection[]): CopyAction | undefined {
  for (const { items } of sections) {
    for (const entry of items) {
      const found = copyActionOf(entry)
      if (found) return found
    }
  }
  return undefined
}

function copyActionOf(entry: MenuEntry): CopyAction | undefined {
  if (entry.type === 'submenu') {
    return entry.content.kind === 'items' ? findCopyShortcutAction(entry.content.sections) : undefined
  }
  if (entry.type === 'action' && entry.shortcut === 'copy') {
    const { copyText } = entry
    return copyText === undefined ? undefined : () => copyText
  }
  if (entry.type !== 'copy' || entry.shortcut !== 'copy') return undefined
  return () => {
    const text = entry.text()
    // The clipboard can be written only while the key is handled, which is too early for a text that is still to come.
    return typeof text === 'string' ? text : undefined
  }
}
