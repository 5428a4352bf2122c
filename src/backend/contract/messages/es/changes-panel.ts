/*
 * Holds the Spanish wording for a list of changed files: its counts, its empty states and its open
 * actions.
 */
import type { TranslationOf } from '../catalog.ts'
import type { changesPanel as english } from '../en/changes-panel.ts'

/**
 * An exact count and a lower bound have separate entries: for 3 files one gives "3 archivos
 * cambiados" and the other "Al menos 3 archivos cambiados". The text for files that were not
 * counted carries no number.
 */
export const changesPanel: TranslationOf<typeof english> = {
  'changesPanel.announceMode': 'Se muestra: {mode}',
  'changesPanel.changedFilesCount': { one: '{count} archivo cambiado', other: '{count} archivos cambiados' },
  'changesPanel.changedFilesCountUncounted': {
    one: 'Al menos {count} archivo cambiado',
    other: 'Al menos {count} archivos cambiados',
  },
  'changesPanel.changedFilesNotCounted': 'Archivos cambiados sin contar',
  'changesPanel.emptyCommits': 'Todavía no hay commits en esta rama',
  'changesPanel.noChanges': 'No hay cambios',
  'changesPanel.openAllChanges': 'Abrir todos los cambios',
  'changesPanel.openChanges': 'Abrir los cambios',
}
