/*
 * Contains the Spanish texts of notifications: suggested dictation words, a repository that may
 * have moved, questions of trust, and the general copy and dismiss controls. The refused entries
 * say the same thing for several names, one name, a path or nothing that can be named.
 */
import type { TranslationOf } from '../catalog.ts'
import type { toasts as english } from '../en/toasts.ts'

/**
 * The fork body ends in a colon because a list of what would run comes after it; bodyNothing is
 * the version without a list and ends as a normal sentence. In maybeMoved.body, {path} is the
 * place just found and {formerPath}, used twice, is the one that is missing; swapping them would
 * reverse the question. Both forms of moreItems are equal since «más» does not change with number.
 */
export const toasts: TranslationOf<typeof english> = {
  'chat.voice.suggestedOpen': 'Revisar palabras',
  'chat.voice.suggestedReview': 'Añádelas a tu vocabulario y el dictado las escribirá bien.',
  'chat.voice.suggestedTitle': 'Palabras nuevas para el dictado',
  'notification.dismissAll': {
    one: 'Descartar {count} notificación',
    other: 'Descartar las {count} notificaciones',
  },
  'repo.maybeMoved.body':
    '{path} tiene el mismo historial, y {formerPath} no se encuentra. Si se ha movido, sus tareas y worktrees van con él. Si {formerPath} solo está en un disco desconectado, esto es una copia.',
  'repo.maybeMoved.copy': 'Es una copia',
  'repo.maybeMoved.moved': 'Se ha movido',
  'repo.maybeMoved.title': '¿Es {name} o una copia?',
  'repo.trust.action': 'Confiar',
  'repo.trust.actionRetry': 'Confiar y reintentar',
  'repo.trust.failed': 'No se pudo marcar el repositorio como de confianza',
  'repo.trust.failedFolder': 'No se pudo marcar la carpeta como de confianza',
  'repo.trust.refusedMany': 'Aún no has dicho que confías en {names}. Orvane solo ejecuta su código si confías.',
  'repo.trust.refusedOne': 'Aún no has dicho que confías en {name}. Orvane solo ejecuta su código si confías.',
  'repo.trust.refusedPath':
    'Aún no has dicho que confías en {path}. Orvane solo ejecuta código de allí, también el que llegue después, si confías.',
  'repo.trust.refusedUnnamed': 'Aún no has dicho que confías en este lugar. Orvane solo ejecuta su código si confías.',
  'repo.trust.fork.body':
    'Este código viene de {fork}, no de este repositorio. Los agentes y Orvane inician por sí mismos, sin preguntar, lo que aparece aquí:',
  'repo.trust.fork.bodyNothing':
    'Este código viene de {fork}, no de este repositorio. Los agentes y Orvane pueden ejecutar su código.',
  'repo.trust.runs.agentSettings': 'Ajustes y hooks de agentes',
  'repo.trust.runs.gitHooks': 'Hook de Git',
  'repo.trust.runs.mcpServers': 'Servidores MCP',
  'repo.trust.runs.plugins': 'Complemento de un agente',
  'repo.trust.runs.setup': 'Tus comandos de preparación',
  'toast.copied': 'Copiado',
  'toast.copy': 'Copiar detalles',
  'toast.dismiss': 'Descartar',
  'toast.list': 'Notificaciones',
  'toast.moreItems': { one: 'y {count} más', other: 'y {count} más' },
}
