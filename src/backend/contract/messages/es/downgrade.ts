/*
 * Tells the user in Spanish that this Orvane is too old to read data already used by a newer one,
 * and how to get on: open the newer copy, install one or wait for a download.
 */
import type { TranslationOf } from '../catalog.ts'
import type { downgrade as english } from '../en/downgrade.ts'

/**
 * {recordedVersion} is a minimum, hence "o una posterior". {newerPath} points to the newer copy
 * and {exePath} to the running one, so swapping them would send the user back to the old version.
 */
export const downgrade: TranslationOf<typeof english> = {
  'downgrade.title': 'Esta versión de Orvane es demasiado antigua para tus datos',
  'downgrade.openNewer': 'Abrir la versión más reciente',
  'downgrade.detail': 'Una versión más reciente de Orvane ha usado tus datos y esta versión no puede leerlos.',
  'downgrade.newerCopy': 'La versión más reciente está en este equipo: {newerPath}. Abre esa.',
  'downgrade.newerCopyMissing': 'Instala la versión {recordedVersion} o una posterior. Ya no está en este Mac.',
  'downgrade.newerVersionRequired': 'Instala la versión {recordedVersion} o una posterior para continuar.',
  'downgrade.runningFrom': 'Esta versión se ejecuta desde {exePath}.',
  'downgrade.downloading.title': 'Descargando una versión más reciente',
  'downgrade.downloading.detail': 'Orvane se reinicia por sí solo cuando termina la descarga.',
  'downgrade.quit': 'Salir',
  'downgrade.updateFailed.noNewer':
    'Todavía no se puede descargar ninguna versión que pueda leer tus datos. Inténtalo más tarde.',
}
