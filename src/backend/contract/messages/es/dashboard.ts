import type { TranslationOf } from '../catalog.ts'
import type { dashboard as english } from '../en/dashboard.ts'

export const dashboard: TranslationOf<typeof english> = {
  'dashboard.findingRepo.message': 'Orvane está buscando el repositorio al que pertenece esto.',
  'dashboard.findingRepo.title': 'Buscando el repositorio',
  'dashboard.resizeListAndPreview': 'Cambiar el tamaño de la lista y de la vista previa',
  'dashboard.segment.agentGraph': 'Grafo de agentes',
  'dashboard.segment.automations': 'Automatizaciones',
  'dashboard.segment.automationsNeedYou': {
    one: 'Automatizaciones, {count} ejecución te necesita',
    other: 'Automatizaciones, {count} ejecuciones te necesitan',
  },
  'dashboard.segment.automationsUnread': 'Automatizaciones, con ejecuciones sin leer',
  'dashboard.segment.insights': 'Datos de uso',
  'dashboard.stage.shutDownAgentsConfirm': 'Apagar',
  'dashboard.stage.shutDownAgentsTitle': '¿Apagar los agentes?',
  'dashboard.stage.stopAgentsBody': {
    one: '{count} agente sigue en marcha. Su conversación se conserva.',
    other: '{count} agentes siguen en marcha. Sus conversaciones se conservan.',
  },
  'dashboard.stage.stopAgentsConfirm': 'Detener',
  'dashboard.stage.stopAgentsTitle': '¿Detener los agentes?',
  'dashboard.tabs.nameLabel': 'Nombre de la pestaña',
  'dashboard.tabs.starterTasks': 'Tareas',
  'dashboard.tabs.starterTodo': 'Pendientes',
  'dashboard.type.session': 'Sesión',
}
