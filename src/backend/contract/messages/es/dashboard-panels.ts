/*
 * Provides the Spanish texts for the dashboard's open-task panels and for the preview beside them,
 * including hints on resizing columns. Its keys share the "dashboard." prefix with dashboard.ts,
 * so a key's prefix alone does not tell which of the two files holds it.
 */
import type { TranslationOf } from '../catalog.ts'
import type { dashboardPanels as english } from '../en/dashboard-panels.ts'

/**
 * The two plural forms of the further conversations are the same because "más" does not change
 * with number. The resize actions start in lower case to follow the colon of a gesture text, as in
 * "Arrastrar: cambiar esta columna".
 */
export const dashboardPanels: TranslationOf<typeof english> = {
  'dashboard.panels.grid': 'Colocar en cuadrícula',
  'dashboard.panels.label': 'Tareas abiertas',
  'dashboard.panels.moveLeft': 'Mover a la izquierda',
  'dashboard.panels.moveRight': 'Mover a la derecha',
  'dashboard.panels.moreConversations': {
    one: '{count} más, en la página de la tarea',
    other: '{count} más, en la página de la tarea',
  },
  'dashboard.panels.otherPrograms': 'Conversaciones de otros programas',
  'dashboard.panels.pin': 'Fijar',
  'dashboard.panels.sessions': 'Sesión {index} de {count}',
  'dashboard.panels.strip': 'Colocar en fila',
  'dashboard.panels.switcher': 'Cambiar a',
  'dashboard.preview.resizeAll': 'cambiar todas las columnas',
  'dashboard.preview.resizeColumn': 'Ancho de {name}',
  'dashboard.preview.resizeEven': 'anchos iguales',
  'dashboard.preview.resizeGestureDoubleClick': 'Doble clic: {action}',
  'dashboard.preview.resizeGestureDrag': 'Arrastrar: {action}',
  'dashboard.preview.resizeOne': 'cambiar esta columna',
  'dashboard.preview.run.more': 'Elegir un comando',
  'dashboard.preview.run.otherWorktrees': 'Otros worktrees',
}
