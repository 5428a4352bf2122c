/*
 * Words the Spanish consent prompt for sharing this computer's Codex login with another machine.
 */
import type { TranslationOf } from '../catalog.ts'
import type { codexImport as english } from '../en/codex-import.ts'

/**
 * {name} stands in both the message and the detail and must mean the same machine in each. The
 * detail tells the user that the login is copied there, a fact that rewording has to keep.
 */
export const codexImport: TranslationOf<typeof english> = {
  'codexImport.confirm.title': '¿Compartir tu inicio de sesión de Codex?',
  'codexImport.confirm.message': '{name} quiere usar el inicio de sesión de Codex de este equipo.',
  'codexImport.confirm.detail':
    'Tu inicio de sesión se copia en {name} para que Codex pueda trabajar ahí con tu cuenta. Permítelo solo en equipos en los que confíes.',
  'codexImport.confirm.confirm': 'Compartir el inicio de sesión',
  'codexImport.confirm.cancel': 'No compartir',
  'codexImport.confirm.fallbackTarget': 'El equipo remoto',
}
