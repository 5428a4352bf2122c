/*
 * Words the Spanish dialogs for copying a conversation as Markdown, deleting a session and
 * renaming it. Names appear in «» so that a name made of ordinary words stands apart from the
 * sentence.
 */
import type { TranslationOf } from '../catalog.ts'
import type { sessionDialogs as english } from '../en/session-dialogs.ts'

/**
 * The copy dialog has two failures: failed concerns the clipboard and tells the user to allow
 * access, readFailed concerns loading the conversation and ends with the reason. 'habéis' is the
 * plural of the informal 'tú' used across these messages.
 */
export const sessionDialogs: TranslationOf<typeof english> = {
  'session.copyDialog.copied': 'La conversación está copiada',
  'session.copyDialog.copy': 'Copiar',
  'session.copyDialog.empty': 'Todavía no se ha dicho nada en esta sesión.',
  'session.copyDialog.failed': 'No se pudo copiar. Permite que esta página use el portapapeles e inténtalo de nuevo.',
  'session.copyDialog.help': 'Copia lo que tú y el agente habéis escrito, en formato Markdown.',
  'session.copyDialog.readFailed': 'No se pudo leer la conversación: {reason}',
  'session.copyDialog.title': 'Copiar «{name}»',
  'session.copyDialog.withSteps': 'Incluir lo que hizo el agente',
  'session.copyDialog.you': 'Tú',
  'session.deleteConfirm.titleNamed': '¿Eliminar «{name}»?',
  'session.renameDialog.empty': 'Escribe un nombre.',
  'session.renameDialog.name': 'Nombre',
  'session.renameDialog.title': 'Cambiar el nombre de la sesión',
  'session.renameFailed': 'No se pudo cambiar el nombre de la sesión',
}
