import type { MessageCatalog } from '../catalog.ts'

export const actions = {
  'actions.settings.preferred': 'Preferred actions',
  'actions.settings.preferredDescription':
    'Choose the actions that Orvane suggests first for tasks, issues and pull requests.',
} as const satisfies MessageCatalog
