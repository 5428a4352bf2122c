import type { MessageCatalog } from '../catalog.ts'

export const worktreeMenu = {
  'worktreeMenu.branch': 'Branch',
} as const satisfies MessageCatalog
