/*
 * Gathers the Spanish texts of the frame around the pages: crash screen, navigation, application
 * menu and connection progress. The keys therefore have several unrelated prefixes.
 */
import type { TranslationOf } from '../catalog.ts'
import type { frame as english } from '../en/frame.ts'

/**
 * Connecting has a body for a first attempt and another for after a drop, which reassures the user
 * that agents there keep working. The unnamed title serves when there is no {name} to insert.
 */
export const frame: TranslationOf<typeof english> = {
  'errors.crash.description': 'Tus agentes y tu trabajo no se ven afectados. Vuelve a cargar la página para continuar.',
  'errors.crash.goHome': 'Ir al tablero',
  'errors.crash.reload': 'Recargar',
  'errors.crash.title': 'Esta página ha tenido un fallo',
  'goToFile.title': 'Ir al archivo',
  'phone.drawer.nav': 'Navegación',
  'sessions.action.newTask': 'Nueva tarea',
  'topbar.appMenu': 'Menú de la aplicación',
  'topbar.connecting.body': 'Esta ventana se abrirá en cuanto responda el otro equipo.',
  'topbar.connecting.bodyAgain': 'Se perdió la conexión. Los agentes de ese equipo siguen trabajando.',
  'topbar.connecting.title': 'Conectando con {name}',
  'topbar.connecting.titleUnnamed': 'Conectando',
}
