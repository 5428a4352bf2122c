/*
 * Contains the Spanish warnings about what an update restarts and what keeps it from being
 * installed.
 */
import type { TranslationOf } from '../catalog.ts'
import type { updater as english } from '../en/updater.ts'

/**
 * `updater.profilesRunning` prints `{names}` but is chosen by `count`, so both must be passed.
 * With count 2, "A y B" gives "A y B siguen abiertos".
 */
export const updater: TranslationOf<typeof english> = {
  'updater.agentRestartWarning': {
    one: '{count} agente en marcha se reinicia con él.',
    other: '{count} agentes en marcha se reinician con él.',
  },
  'updater.relocate.title': 'Mueve Orvane para instalar la actualización',
  'updater.relocate.detail':
    'Está en {folder}, donde no puedes cambiar archivos. Mueve esa carpeta a un lugar tuyo, abre Orvane desde allí e inténtalo de nuevo.',
  'updater.relocate.dismiss': 'Aceptar',
  'updater.profilesRunning': {
    one: '{names} sigue abierto, así que la actualización espera. Ciérralo e inténtalo de nuevo.',
    other: '{names} siguen abiertos, así que la actualización espera. Ciérralos e inténtalo de nuevo.',
  },
}
