/*
 * Texts for choosing the actions that are suggested first, and for the setting that puts one of
 * them ahead.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The name “Address feedback” stands in both `autoPick` texts, so a new wording has to change
 * both.
 */
export const actions = {
  'actions.settings.preferred': 'Preferred actions',
  'actions.settings.preferredDescription':
    'Choose the actions that Orvane suggests first for tasks, issues and pull requests.',
  'actions.settings.autoPick': 'Address feedback first',
  'actions.settings.autoPickHelp':
    '“Address feedback” comes first for your own pull requests with comments or requested changes.',
} as const satisfies MessageCatalog
