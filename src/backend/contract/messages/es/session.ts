/*
 * Gives the Spanish lines for what a session wants from the user; names in braces such as {tool}
 * are slots, not words to translate.
 */
import type { TranslationOf } from '../catalog.ts'
import type { session as english } from '../en/session.ts'

export const session: TranslationOf<typeof english> = {
  'session.wait.blocked': 'Te está esperando',
  'session.wait.permission': 'Pide permiso: {tool}',
  'session.wait.plan': 'Plan listo para revisar: {plan}',
  'session.wait.question': 'Pregunta: {question}',
  'session.wait.terminal': 'El terminal te está esperando',
  'session.wait.unread': 'Respuesta nueva',
}
