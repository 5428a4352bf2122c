/*
 * Holds the Spanish texts of a folder tree shown with a file, including its empty, failed and
 * cut-short listings.
 */
import type { TranslationOf } from '../catalog.ts'
import type { fileOverlay as english } from '../en/file-overlay.ts'

/**
 * In the failure text {message} comes after a full stop, so it has to read as a sentence of its
 * own.
 */
export const fileOverlay: TranslationOf<typeof english> = {
  'fileOverlay.emptyFolder': 'Esta carpeta está vacía',
  'fileOverlay.folders': 'Carpetas de este archivo',
  'fileOverlay.hideTree': 'Ocultar carpeta',
  'fileOverlay.listingFailed': 'No se puede listar esta carpeta. {message}',
  'fileOverlay.moreFolders': 'Más carpetas',
  'fileOverlay.showTree': 'Mostrar carpeta',
  'fileOverlay.treeLabel': 'Archivos en {folder}',
  'fileOverlay.truncated': 'Esta carpeta contiene más de lo que se muestra aquí',
}
