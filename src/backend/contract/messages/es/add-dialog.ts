import type { TranslationOf } from '../catalog.ts'
import type { addDialog as english } from '../en/add-dialog.ts'

export const addDialog: TranslationOf<typeof english> = {
  'taskDetail.addDialog.phone.backToKinds': 'Todos los tipos',
  'taskDetail.addDialog.provider.noMatches': 'Sin resultados',
  'taskDetail.addDialog.provider.preview': 'Vista previa',
  'taskDetail.addDialog.provider.previewHide': 'Ocultar la vista previa',
  'taskDetail.addDialog.provider.previewShow': 'Mostrar la vista previa',
  'taskDetail.addDialog.typedIssue.failed': 'No se pudo buscar {key}. Pega la dirección de la incidencia.',
  'taskDetail.addDialog.typedIssue.looking': 'Buscando la incidencia…',
  'taskDetail.addDialog.typedIssue.missing': 'Ningún gestor conectado tiene una incidencia {key}.',
  'taskDetail.resources.picks.details': 'Detalles de {name}',
  'taskDetail.resources.picks.keep': 'Conservar {name}',
  'taskDetail.resources.picks.preview': 'Detalles',
  'taskDetail.resources.picks.remove': 'Quitar {name}',
  'taskDetail.resources.picks.toAdd': 'Se añadirá',
  'taskDetail.resources.picks.toRemove': 'Se quitará',
}
