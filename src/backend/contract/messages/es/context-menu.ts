/*
 * Holds the Spanish labels of a context menu, covering text editing, spelling and actions on chat
 * messages. Beside the labels stand sentences that explain why an action cannot be used at the
 * moment or at all.
 */
import type { TranslationOf } from '../catalog.ts'
import type { contextMenu as english } from '../en/context-menu.ts'

/**
 * Reasons that pass say when the action returns, as in "Disponible cuando el agente haya terminado
 * este mensaje", while lasting ones state the limit, such as the first message not being editable.
 * Keep that difference, since it tells the user whether waiting helps. {word} already sits inside
 * guillemets, so it goes in without quotes.
 */
export const contextMenu: TranslationOf<typeof english> = {
  'contextMenu.addToDictionary': 'Añadir al diccionario',
  'contextMenu.addToDictionaryFailed': 'No se pudo añadir la palabra al diccionario',
  'contextMenu.addedToDictionary': 'Se ha añadido «{word}» al diccionario',
  'contextMenu.ask': 'Preguntar sobre esto',
  'contextMenu.copy': 'Copiar',
  'contextMenu.copyMessage': 'Copiar el mensaje',
  'contextMenu.cut': 'Cortar',
  'contextMenu.editMessage': 'Editar',
  'contextMenu.newSessionFromHere': 'Nueva sesión desde aquí',
  'contextMenu.newSessionFromHereStreaming': 'Disponible cuando el agente haya terminado este mensaje.',
  'contextMenu.newSessionFromHereUnavailable': 'Este agente no puede iniciar una sesión desde un mensaje anterior.',
  'contextMenu.noSpellingSuggestions': 'Sin sugerencias',
  'contextMenu.paste': 'Pegar',
  'contextMenu.quote': 'Citar en el prompt',
  'contextMenu.readAloudFromHere': 'Leer en voz alta desde aquí',
  'contextMenu.redo': 'Rehacer',
  'contextMenu.rewindBusy': 'Disponible cuando la sesión esté inactiva y sin nada en cola.',
  'contextMenu.rewindFirst': 'El primer mensaje no se puede editar. Inicia una sesión nueva.',
  'contextMenu.rewindHistory': 'Este mensaje es anterior a la conversación actual del agente y no se puede editar.',
  'contextMenu.selectAll': 'Seleccionar todo',
  'contextMenu.spellingActionUnavailable': 'El texto ha cambiado. Vuelve a abrir el menú.',
  'contextMenu.undo': 'Deshacer',
}
