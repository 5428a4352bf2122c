/*
 * Labels for copying a block of code and for turning its line wrap on and off.
 */
import type { MessageCatalog } from '../catalog.ts'

export const codeBlock = {
  'codeBlock.copied': 'Copied',
  'codeBlock.copy': 'Copy code',
  'codeBlock.unwrap': 'Disable line wrap',
  'codeBlock.wrap': 'Wrap long lines',
} as const satisfies MessageCatalog
