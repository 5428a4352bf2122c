import type { TranslationOf } from '../catalog.ts'
import type { changedFiles as english } from '../en/changed-files.ts'

export const changedFiles: TranslationOf<typeof english> = {
  'changedFiles.movedFrom': 'Desde {path}',
  'changedFiles.status.added': 'Añadido',
  'changedFiles.status.copied': 'Copiado',
  'changedFiles.status.deleted': 'Eliminado',
  'changedFiles.status.modified': 'Modificado',
  'changedFiles.status.renamed': 'Renombrado',
  'changedFiles.status.typeChanged': 'Convertido en otro tipo de archivo',
}
