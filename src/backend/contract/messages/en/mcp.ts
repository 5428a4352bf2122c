/*
 * The title for MCP servers, the one text of this catalogue.
 */
import type { MessageCatalog } from '../catalog.ts'

export const mcp = {
  'mcp.title': 'MCP servers',
} as const satisfies MessageCatalog
