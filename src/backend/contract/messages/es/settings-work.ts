/*
 * Contains the Spanish texts for setting up a language model and its API key.
 */
import type { TranslationOf } from '../catalog.ts'
import type { settingsWork as english } from '../en/settings-work.ts'

/**
 * The key's help text refers to the address «de arriba», so it reads correctly while the address
 * field is displayed above the key field.
 */
export const settingsWork: TranslationOf<typeof english> = {
  'settings.section.languageModel': 'Modelo de lenguaje',
  'settings.languageModel.description':
    'Orvane puede pedir a un modelo tuyo que nombre tareas, resuelva conflictos y ordene commits.',
  'settings.modelKey.label': 'Clave de API',
  'settings.modelKey.help':
    'Se guarda cifrada en este equipo y solo se envía a la dirección de arriba. Muchos modelos locales no la necesitan.',
  'settings.modelKey.stored': 'Hay una clave guardada',
  'settings.modelKey.remove': 'Quitar',
  'settings.agents.mcpServersUnavailable': 'Ninguno de tus agentes tiene servidores MCP que Orvane pueda mostrar.',
}
