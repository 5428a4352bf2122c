/*
 * Provides the Spanish texts for finding, downloading and installing an update and for the restart
 * that completes it. Failures have one text per step, beside a general one that names no step.
 */
import type { TranslationOf } from '../catalog.ts'
import type { update as english } from '../en/update.ts'

/**
 * In `update.waitingHint`, `{count}` is the number of calls still to finish, not of agents. It
 * decides the form of both nouns: 1 gives "un agente termine 1 llamada", 2 gives "los agentes
 * terminen 2 llamadas".
 */
export const update: TranslationOf<typeof english> = {
  'update.checkFailed': 'No se pudo buscar actualizaciones',
  'update.downloadFailed': 'No se pudo descargar la actualización',
  'update.installFailed': 'No se pudo instalar la actualización',
  'update.updateFailed': 'La actualización ha fallado',
  'update.installFailedAdminHint': 'Para instalarla hace falta un administrador. Permítelo cuando el sistema lo pida.',
  'update.checkForUpdates': 'Buscar actualizaciones',
  'update.checkAgain': 'Buscar de nuevo',
  'update.checking': 'Buscando actualizaciones…',
  'update.upToDate': 'Orvane está actualizado',
  'update.download.titleDownloading': 'Descargando la actualización…',
  'update.installAndRestart': 'Reiniciar para actualizar',
  'update.readyHint': 'Orvane {version} está listo. Tus agentes siguen trabajando mientras se reinicia.',
  'update.readyHintAlone': 'Orvane {version} está listo.',
  'update.restart': 'Reiniciar ahora',
  'update.waitingHint': {
    one: 'Orvane se reinicia cuando un agente termine {count} llamada. No hace falta que esperes.',
    other: 'Orvane se reinicia cuando los agentes terminen {count} llamadas. No hace falta que esperes.',
  },
  'update.restarting': 'Reiniciando…',
}
