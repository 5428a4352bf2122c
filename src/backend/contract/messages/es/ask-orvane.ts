import type { TranslationOf } from '../catalog.ts'
import type { askOrvane as english } from '../en/ask-orvane.ts'

export const askOrvane: TranslationOf<typeof english> = {
  'askOrvane.archiveChat': 'Archivar chat',
  'askOrvane.archived': '«{title}» está archivado.',
  'askOrvane.archivedChats': 'Chats archivados',
  'askOrvane.autoHide': 'Cerrar al pulsar fuera',
  'askOrvane.chat': 'Chat',
  'askOrvane.chats': 'Chats: {title}',
  'askOrvane.close': 'Cerrar Preguntar a Orvane',
  'askOrvane.dock': 'Acoplar junto a la página',
  'askOrvane.gone': 'Este chat ya no existe.',
  'askOrvane.lead': 'Pregunta por lo que hay en pantalla, o deja que Orvane lo haga por ti.',
  'askOrvane.lookAgain': 'Buscar de nuevo',
  'askOrvane.newChat': 'Nuevo chat',
  'askOrvane.newTerminal': 'Nuevo terminal',
  'askOrvane.placeholder': 'Preguntar a Orvane…',
  'askOrvane.prompt': 'Pregunta para Orvane',
  'askOrvane.restoreChat': 'Restaurar chat',
  'askOrvane.send': 'Preguntar',
  'askOrvane.spinOut': 'Continuar como tarea',
  'askOrvane.terminal': 'Terminal',
  'askOrvane.title': 'Preguntar a Orvane',
  'askOrvane.unknown': 'Orvane no ha podido averiguar si este chat todavía existe.',
}
