/*
 * Provides the Spanish texts for actions started on an item: names of the built-in ones, errors on
 * starting, and a warning when the agent would lack something it needs. Related failures to start
 * a chat or read an earlier conversation are here too, under other prefixes.
 */
import type { itemActions as english } from '../en/item-actions.ts'
import type { TranslationOf } from '../catalog.ts'

/**
 * The hyphenated tail of a built-in key, such as default-plan, is part of the key and stays
 * untranslated; just the value changes. The guard title varies between "Esto" and "Estos" without
 * showing a number, while its body puts {items} in the middle of a sentence.
 */
export const itemActions: TranslationOf<typeof english> = {
  'actions.builtIn.default-address-feedback': 'Atender los comentarios',
  'actions.builtIn.default-implement': 'Implementar',
  'actions.builtIn.default-plan': 'Planificar',
  'actions.builtIn.default-review': 'Revisar',
  'actions.chosenAgent': 'El agente elegido',
  'actions.error.agentUnavailable': '{name} no está disponible. Elige otro agente para esta acción.',
  'actions.error.clone': 'No se pudo clonar el repositorio',
  'actions.error.noPlace': 'No se pudo preparar su lugar de trabajo. Inténtalo de nuevo para ver por qué.',
  'actions.guard.body':
    'El agente no encontraría nada de {items} en la tarea. Vincula antes lo que necesita, o continúa sin ello.',
  'actions.guard.proceed': 'Continuar sin ello',
  'actions.guard.title': { one: 'Esto no está vinculado a la tarea', other: 'Estos no están vinculados a la tarea' },
  'askOrvane.startFailed': 'No se pudo iniciar el chat',
  'taskDetail.newSessionFromSource.unreadableMessage':
    'Inicia un chat nuevo y cuéntale al agente lo que necesita saber.',
  'taskDetail.newSessionFromSource.unreadableTitle': 'No se pudo leer la conversación anterior',
}
