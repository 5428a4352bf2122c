/*
 * Provides the default profile name and the Spanish confirmation shown when a page on another
 * computer asks to delete a profile.
 */
import type { TranslationOf } from '../catalog.ts'
import type { profiles as english } from '../en/profiles.ts'

/**
 * The folders sentence opens with 'También', so it reads properly only after detail, as an
 * addition to what is already being deleted.
 */
export const profiles: TranslationOf<typeof english> = {
  'profiles.defaultName': 'Predeterminado',
  'profiles.remoteDelete.message': '¿Eliminar el perfil {name}?',
  'profiles.remoteDelete.detail':
    'Lo pide una página de otro equipo. Se eliminan también las tareas, sesiones y ajustes del perfil, y sus agentes terminan.',
  'profiles.remoteDelete.folders':
    'También se eliminan sus carpetas en tu carpeta personal, con los worktrees que contienen.',
  'profiles.remoteDelete.confirm': 'Eliminar perfil',
}
