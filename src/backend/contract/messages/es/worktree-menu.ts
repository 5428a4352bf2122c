/*
 * Gives the worktree menu its one Spanish text, "Rama".
 */
import type { TranslationOf } from '../catalog.ts'
import type { worktreeMenu as english } from '../en/worktree-menu.ts'

export const worktreeMenu: TranslationOf<typeof english> = {
  'worktreeMenu.branch': 'Rama',
}
