/*
 * Names of keyboard keys, with a label for clearing a batch bar and one for the choices of a time
 * field.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Control and Ctrl are two entries on purpose, as are Option and Alt: keyboards of Macs and of
 * other computers name these keys differently, so merging them would show the wrong name on one
 * side.
 */
export const primitives = {
  'primitives.batchBar.clear': 'Clear',
  'primitives.key.alt': 'Alt',
  'primitives.key.arrowDown': 'Down arrow',
  'primitives.key.arrowLeft': 'Left arrow',
  'primitives.key.arrowRight': 'Right arrow',
  'primitives.key.arrowUp': 'Up arrow',
  'primitives.key.backspace': 'Backspace',
  'primitives.key.command': 'Command',
  'primitives.key.control': 'Control',
  'primitives.key.ctrl': 'Ctrl',
  'primitives.key.delete': 'Delete',
  'primitives.key.enter': 'Enter',
  'primitives.key.escape': 'Esc',
  'primitives.key.option': 'Option',
  'primitives.key.pageDown': 'Page Down',
  'primitives.key.pageUp': 'Page Up',
  'primitives.key.shift': 'Shift',
  'primitives.key.space': 'Space',
  'primitives.key.tab': 'Tab',
  'primitives.timeField.options': 'Times',
} as const satisfies MessageCatalog
