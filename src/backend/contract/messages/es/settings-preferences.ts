/*
 * Provides Spanish texts for preferences, mainly a status line on whether the computer is being
 * kept awake.
 */
import type { TranslationOf } from '../catalog.ts'
import type { settingsPreferences as english } from '../en/settings-preferences.ts'

/**
 * The three unsuccessful sleepBlocking states say different things: denied means the system
 * refused, unsupported that it cannot do it, and failed promises another attempt soon, so their
 * texts are not interchangeable.
 */
export const settingsPreferences: TranslationOf<typeof english> = {
  'settings.section.windows': 'Ventanas y carpetas',
  'settings.section.insights': 'Estadísticas',
  'settings.defaultEditor.firstFound': 'Automático ({name})',
  'settings.defaultEditor.system': 'La aplicación predeterminada del sistema',
  'settings.sleepBlocking.status.idle': 'Ahora no trabaja ningún agente, así que el equipo puede suspenderse.',
  'settings.sleepBlocking.status.blocking': 'Hay agentes trabajando y el equipo sigue despierto.',
  'settings.sleepBlocking.status.denied': 'El sistema no ha permitido mantenerlo despierto.',
  'settings.sleepBlocking.status.unsupported': 'Este sistema no permite que Orvane lo mantenga despierto.',
  'settings.sleepBlocking.status.failed':
    'No se ha podido mantener despierto el equipo. Orvane lo intentará de nuevo pronto.',
}
