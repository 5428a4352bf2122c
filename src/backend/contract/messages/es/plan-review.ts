/*
 * Carries the Spanish text for reviewing an agent's plan: editing it as Markdown, commenting on
 * passages and sending the result back as a request for changes. It also covers the plan changing
 * on the agent's side meanwhile, and edits that have not been sent yet.
 */
import type { TranslationOf } from '../catalog.ts'
import type { planReview as english } from '../en/plan-review.ts'

/**
 * Keys are flat strings, not paths: planReview.newer and planReview.reset are messages themselves
 * and also the beginning of longer keys, which a nested object could not hold. The dropped message
 * promises that comments survive when edits are discarded, so it must change if that behaviour
 * does.
 */
export const planReview: TranslationOf<typeof english> = {
  'planReview.comment.add': 'Comentar',
  'planReview.comment.hint': 'Selecciona un fragmento para comentarlo.',
  'planReview.comment.label': 'Tu comentario',
  'planReview.comment.open': 'Guarda tu comentario y después envía tus cambios.',
  'planReview.comment.remove': 'Quitar comentario',
  'planReview.comment.removed': 'Comentario quitado',
  'planReview.comment.save': 'Guardar',
  'planReview.comments': 'Comentarios sobre el plan',
  'planReview.dropped': 'Se descartan tus cambios en el plan. Tus comentarios se conservan.',
  'planReview.edit': 'Editar plan',
  'planReview.editor': 'Plan en Markdown',
  'planReview.newer': 'El agente ha cambiado su plan desde entonces.',
  'planReview.newer.action': 'Mostrar el plan nuevo',
  'planReview.newer.confirm': '¿Mostrar el plan nuevo?',
  'planReview.preview': 'Ver plan',
  'planReview.reset': 'Deshacer cambios',
  'planReview.reset.confirm': '¿Deshacer tus cambios?',
  'planReview.send': 'Pedir cambios',
  'planReview.sendFailed': 'No se pudieron pedir los cambios',
  'planReview.sent': 'Cambios solicitados',
  'planReview.unavailable': 'El agente no acepta prompts ahora. Tus cambios se quedan aquí.',
  'planReview.unsent': 'El agente aún no conoce tus cambios en este plan. Abre el plan para enviarlos.',
}
