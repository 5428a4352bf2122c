/*
 * Words the Spanish confirmation for quitting every profile at once, whether for good or for an
 * update.
 */
import type { TranslationOf } from '../catalog.ts'
import type { quitAll as english } from '../en/quit-all.ts'

/**
 * Number agreement follows the profiles in message and detail, but the sessions in endingSessions.
 * One profile 'Casa' gives 'Esto también cierra el perfil Casa.' Both forms of detailUpdate are
 * the same because its sentence speaks of windows.
 */
export const quitAll: TranslationOf<typeof english> = {
  'quitAll.title': '¿Salir de todos los perfiles?',
  'quitAll.message': {
    one: 'Esto también cierra el perfil {names}.',
    other: 'Esto también cierra los perfiles {names}.',
  },
  'quitAll.detail': {
    one: 'Sus ventanas se cierran. Se abre de nuevo cuando lo inicias.',
    other: 'Sus ventanas se cierran. Se abren de nuevo cuando los inicias.',
  },
  'quitAll.detailUpdate': {
    one: 'Sus ventanas se cierran para la actualización y después se vuelven a abrir.',
    other: 'Sus ventanas se cierran para la actualización y después se vuelven a abrir.',
  },
  'quitAll.endingSessions': { one: 'Se terminará {count} sesión.', other: 'Se terminarán {count} sesiones.' },
  'quitAll.thisProfile': 'En este perfil:',
  'quitAll.confirm': 'Salir de todos',
  'quitAll.endConfirm': 'Salir de todos y terminar las sesiones',
}
