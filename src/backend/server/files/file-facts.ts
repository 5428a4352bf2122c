import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { AttachmentTooLargeError } from '#backend/storage/attachments/attachment-records.ts'
import { toFileError } from './file-errors.ts'
import { resolveFilePath } from './path-facts.ts'

export interface FileFacts {
  name: string
  mimeType: string
  sizeBytes: number
  /** The absolute path. */
  path: string
}

/**
 * Reads the facts about a file that is attached by its path, such as one pasted from the clipboard. The file isn't
 * opened.
 */
export async function readFileFacts(given: string, maxBytes = Infinity): Promise<FileFacts> {
  const path = resolveFilePath(given)
  const found = await stat(path).catch((err: unknown) => {
    throw toFileError(err)
  })
  if (!found.isFile()) throw fileRefusal('Not a regular file')
  const name = basename(path)
  if (found.size > maxBytes) throw new AttachmentTooLargeError(maxBytes, name, found.size)
  return { name, mimeType: mimeTypeOf(path), sizeBytes: found.size, path }
}
