/*
 * Names of the group colors, and the texts of the dialog that creates or edits a task group.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * Keys are spelled "grey" and "colour" while the texts say "Gray" and "Color"; the key is what
 * code looks up, so respelling a text leaves lookups alone.
 */
export const taskGroup = {
  'groupColor.blue': 'Blue',
  'groupColor.brown': 'Brown',
  'groupColor.cyan': 'Cyan',
  'groupColor.green': 'Green',
  'groupColor.grey': 'Gray',
  'groupColor.indigo': 'Indigo',
  'groupColor.orange': 'Orange',
  'groupColor.pink': 'Pink',
  'groupColor.purple': 'Purple',
  'groupColor.red': 'Red',
  'groupColor.teal': 'Teal',
  'groupColor.yellow': 'Yellow',
  'taskGroup.dialog.colour': 'Color',
  'taskGroup.dialog.create': 'Create group',
  'taskGroup.dialog.createTitle': 'New group',
  'taskGroup.dialog.editTitle': 'Edit group',
  'taskGroup.dialog.name': 'Name',
  'taskGroup.dialog.noColour': 'No color',
  'taskGroup.name.empty': 'Enter a name.',
  'taskGroup.name.taken': 'Another group has this name already.',
} as const satisfies MessageCatalog
