/*
 * Holds the Spanish labels for resizing panels and for filling or restoring the window.
 */
import type { TranslationOf } from '../catalog.ts'
import type { layout as english } from '../en/layout.ts'

/**
 * The sash value spells out its unit: a size of 320 gives "320 píxeles", so {size} goes in as a
 * bare number.
 */
export const layout: TranslationOf<typeof english> = {
  'layout.maximize': 'Llenar la ventana',
  'layout.resizeHeight': 'Cambiar la altura',
  'layout.resizeWidth': 'Cambiar la anchura',
  'layout.restoreSize': 'Restaurar el tamaño',
  'layout.sash.resize': 'Cambiar el tamaño de los paneles',
  'layout.sash.resizeBetween': 'Cambiar el tamaño de {first} y {second}',
  'layout.sash.value': '{size} píxeles',
}
