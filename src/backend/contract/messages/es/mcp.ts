/*
 * Gives the Spanish title for MCP servers, typed against the English messages.
 */
import type { TranslationOf } from '../catalog.ts'
import type { mcp as english } from '../en/mcp.ts'

export const mcp: TranslationOf<typeof english> = {
  'mcp.title': 'Servidores MCP',
}
