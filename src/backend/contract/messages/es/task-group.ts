/*
 * Names the group colours in Spanish and labels the dialog that creates or edits a task group.
 */
import type { TranslationOf } from '../catalog.ts'
import type { taskGroup as english } from '../en/task-group.ts'

/**
 * Keys mix two spellings, groupColor and dialog.colour, and have to be kept exactly as they are.
 * The two name errors separate an empty name from one another group already has.
 */
export const taskGroup: TranslationOf<typeof english> = {
  'groupColor.blue': 'Azul',
  'groupColor.brown': 'Marrón',
  'groupColor.cyan': 'Cian',
  'groupColor.green': 'Verde',
  'groupColor.grey': 'Gris',
  'groupColor.indigo': 'Índigo',
  'groupColor.orange': 'Naranja',
  'groupColor.pink': 'Rosa',
  'groupColor.purple': 'Morado',
  'groupColor.red': 'Rojo',
  'groupColor.teal': 'Verde azulado',
  'groupColor.yellow': 'Amarillo',
  'taskGroup.dialog.colour': 'Color',
  'taskGroup.dialog.create': 'Crear grupo',
  'taskGroup.dialog.createTitle': 'Grupo nuevo',
  'taskGroup.dialog.editTitle': 'Editar grupo',
  'taskGroup.dialog.name': 'Nombre',
  'taskGroup.dialog.noColour': 'Sin color',
  'taskGroup.menu.edit': 'Editar «{name}»…',
  'taskGroup.name.empty': 'Escribe un nombre.',
  'taskGroup.name.taken': 'Otro grupo ya tiene este nombre.',
}
