/*
 * Texts for downloading and saving files; {limit} has to bring its own unit, as the sentence names
 * none.
 */
import type { MessageCatalog } from '../catalog.ts'

export const files = {
  'files.download': 'Download',
  'files.saveAs': 'Save as…',
  'files.saveFailed': 'Unable to save the file.',
  'files.saveTooLarge': 'Unable to download a file over {limit} in this window.',
  'files.saving': 'Saving {name}…',
} as const satisfies MessageCatalog
