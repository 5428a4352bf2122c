import type { TranslationOf } from '../catalog.ts'
import type { actions as english } from '../en/actions.ts'

export const actions: TranslationOf<typeof english> = {
  'actions.settings.preferred': 'Acciones preferidas',
  'actions.settings.preferredDescription':
    'Elige las acciones que Orvane sugiere primero para tareas, incidencias y pull requests.',
  'actions.settings.autoPick': 'Atender los comentarios primero',
  'actions.settings.autoPickHelp':
    '«Atender los comentarios» aparece primero en tus propias pull requests con comentarios o cambios solicitados.',
}
