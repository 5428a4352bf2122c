/*
 * Words the Spanish quit confirmation, with a block each for unfinished sessions, busy terminals
 * and unsaved windows. Each block pairs a counted message with a sentence on what quitting does to
 * those items.
 */
import type { TranslationOf } from '../catalog.ts'
import type { quit as english } from '../en/quit.ts'

/**
 * The messages are plural pairs holding {count}, while the One and Other details are plain keys
 * the caller picks itself. For sessions, the detail texts say agents stay in the background and
 * the end texts say quitting ends them, so they contradict each other if shown for the same
 * sessions.
 */
export const quit: TranslationOf<typeof english> = {
  'quit.title': '¿Salir de {appName}?',
  'quit.confirm': 'Salir de {appName}',
  'quit.activeSessions.message': {
    one: '{count} sesión no ha terminado.',
    other: '{count} sesiones no han terminado.',
  },
  'quit.activeSessions.detailOne': 'Su agente se queda en segundo plano, trabajando o a la espera de ti.',
  'quit.activeSessions.detailOther': 'Sus agentes se quedan en segundo plano, trabajando o a la espera de ti.',
  'quit.activeSessions.endOne': 'Salir la termina.',
  'quit.activeSessions.endOther': 'Salir las termina.',
  'quit.busyTerminals.message': {
    one: '{count} terminal sigue ejecutando un programa.',
    other: '{count} terminales siguen ejecutando un programa.',
  },
  'quit.busyTerminals.detailOne': 'Salir termina su programa.',
  'quit.busyTerminals.detailOther': 'Salir termina sus programas.',
  'quit.unsavedWindows.message': {
    one: '{count} ventana tiene cambios sin guardar.',
    other: '{count} ventanas tienen cambios sin guardar.',
  },
  'quit.unsavedWindows.detailOne': 'Salir los descarta.',
  'quit.unsavedWindows.detailOther': 'Salir descarta los cambios de todas ellas.',
}
