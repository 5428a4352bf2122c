/*
 * The label for allowing what permission is asked for.
 */
import type { MessageCatalog } from '../catalog.ts'

export const permission = {
  'permission.allow': 'Allow',
} as const satisfies MessageCatalog
