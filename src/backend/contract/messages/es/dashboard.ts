import type { TranslationOf } from '../catalog.ts'
import type { dashboard as english } from '../en/dashboard.ts'

export const dashboard: TranslationOf<typeof english> = {
  'dashboard.findingRepo.message': 'Orvane está buscando el repositorio al que pertenece esto.',
  'dashboard.findingRepo.title': 'Buscando el repositorio',
  'dashboard.resizeListAndPreview': 'Cambiar el tamaño de la lista y de la vista previa',
  'dashboard.segment.agentGraph': 'Grafo de agentes',
  'dashboard.segment.automations': 'Automatizaciones',
  'dashboard.segment.insights': 'Datos de uso',
  'dashboard.type.session': 'Sesión',
}
