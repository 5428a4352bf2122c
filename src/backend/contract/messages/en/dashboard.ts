import type { MessageCatalog } from '../catalog.ts'

export const dashboard = {
  'dashboard.findingRepo.message': 'Orvane is looking for the repository that this belongs to.',
  'dashboard.findingRepo.title': 'Finding the repository',
  'dashboard.resizeListAndPreview': 'Resize the list and the preview',
  'dashboard.segment.agentGraph': 'Agent graph',
  'dashboard.segment.automations': 'Automations',
  'dashboard.segment.insights': 'Insights',
  'dashboard.type.session': 'Session',
} as const satisfies MessageCatalog
