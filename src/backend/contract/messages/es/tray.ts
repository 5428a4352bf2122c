/*
 * Holds the Spanish texts of the tray: its commands, the state of each profile, and summaries of
 * tasks that wait, run or are unread. Entries with `one` and `other` are resolved by
 * `formatMessage` from the value `count`.
 */
import type { TranslationOf } from '../catalog.ts'
import type { tray as english } from '../en/tray.ts'

/**
 * Some pairs have identical forms, as in "1 sin leer" and "3 sin leer". They stay pairs because
 * the tests require an entry to be plural in both languages or in neither.
 */
export const tray: TranslationOf<typeof english> = {
  'tray.open': 'Abrir {appName}',
  'tray.windows': 'Ventanas',
  'tray.quit': 'Salir',
  'tray.quitAll': 'Salir de todos los perfiles',
  'tray.quitAndEndSessions': 'Salir y terminar las sesiones',
  'tray.profilePaused': 'No está en marcha',
  'tray.profileRunning': '{name} (en marcha)',
  'tray.quitProfile': 'Salir de {name}',
  'tray.status.none': 'Nada requiere tu atención',
  'tray.status.separator': ' · ',
  'tray.tasks.attention': { one: '{count} tarea te necesita', other: '{count} tareas te necesitan' },
  'tray.tasks.unread': { one: '{count} tarea sin leer', other: '{count} tareas sin leer' },
  'tray.tasks.unreadMore': { one: '{count} sin leer', other: '{count} sin leer' },
  'tray.tasks.working': { one: '{count} tarea en curso', other: '{count} tareas en curso' },
  'tray.tasks.workingMore': { one: '{count} en curso', other: '{count} en curso' },
  'tray.askOrvane.answer': 'Preguntar a Orvane: te espera',
  'tray.askOrvane.failed': 'Preguntar a Orvane: ha fallado',
  'tray.askOrvane.unread': 'Preguntar a Orvane: ha respondido',
  'tray.row': '{title}: {word}',
  'tray.more': { one: '{count} más', other: '{count} más' },
}
