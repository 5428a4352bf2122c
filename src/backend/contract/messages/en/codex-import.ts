/*
 * The question that a person answers before this computer's Codex sign-in is copied to another
 * machine.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * `{name}` is the machine that receives the sign-in, and it stands in both `message` and `detail`.
 * `fallbackTarget` describes such a machine without its name, and its capital letter lets it open
 * `message`.
 */
export const codexImport = {
  'codexImport.confirm.title': 'Share your Codex sign-in?',
  'codexImport.confirm.message': '{name} wants to use this computer’s Codex sign-in.',
  'codexImport.confirm.detail':
    'Your sign-in is copied to {name}, so that Codex can work there with your account. Allow this only for machines that you trust.',
  'codexImport.confirm.confirm': 'Share sign-in',
  'codexImport.confirm.cancel': 'Don’t share',
  'codexImport.confirm.fallbackTarget': 'The remote machine',
} as const satisfies MessageCatalog
