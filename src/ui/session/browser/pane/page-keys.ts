import type { PageInput } from '#common/browser/pages.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'

type Modifiers = Pick<KeyboardEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>

export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): number =>
  (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)

/**
 * The editing commands for macOS shortcuts. The system makes them from the keys, but not for a page without a window of
 * its own.
 */
const macCommands: Readonly<Record<string, string>> = {
  'Meta+a': 'selectAll',
  'Meta+c': 'copy',
  'Meta+x': 'cut',
  'Meta+z': 'undo',
  'Meta+Shift+z': 'redo',
  'Meta+ArrowLeft': 'moveToBeginningOfLine',
  'Meta+ArrowRight': 'moveToEndOfLine',
  'Meta+ArrowUp': 'moveToBeginningOfDocument',
  'Meta+ArrowDown': 'moveToEndOfDocument',
  'Meta+Shift+ArrowLeft': 'moveToBeginningOfLineAndModifySelection',
  'Meta+Shift+ArrowRight': 'moveToEndOfLineAndModifySelection',
  'Meta+Backspace': 'deleteToBeginningOfLine',
  'Alt+ArrowLeft': 'moveWordLeft',
  'Alt+ArrowRight': 'moveWordRight',
  'Alt+Shift+ArrowLeft': 'moveWordLeftAndModifySelection',
  'Alt+Shift+ArrowRight': 'moveWordRightAndModifySelection',
  'Alt+Backspace': 'deleteWordBackward',
}

function macCommandOf({ altKey, ctrlKey, metaKey, shiftKey, key }: KeyboardEvent): string | undefined {
  if (ctrlKey) return undefined
  const name = key.length === 1 ? key.toLowerCase() : key
  return macCommands[[metaKey && 'Meta', altKey && 'Alt', shiftKey && 'Shift', name].filter(Boolean).join('+')]
}

/** Translates a key press on the pane into one for the page. */
export function pageKeyOf(event: KeyboardEvent, isMac = isMacPlatform()): PageInput {
  const { type, key, code, keyCode, location, repeat, ctrlKey, metaKey } = event
  const isTyped = key.length === 1 && !metaKey && (!ctrlKey || event.getModifierState('AltGraph'))
  const text = key === 'Enter' ? '\r' : isTyped ? key : undefined
  const command = isMac && type === 'keydown' ? macCommandOf(event) : undefined
  return {
    type: type === 'keyup' ? 'keyUp' : 'keyDown',
    key,
    code,
    // Pages and the browser's own editing still read the old key code.
    windowsVirtualKeyCode: keyCode,
    location,
    autoRepeat: repeat,
    modifiers: modifiersOf(event),
    ...(text !== undefined && type === 'keydown' && { text }),
    ...(command && { commands: [command] }),
  }
}
