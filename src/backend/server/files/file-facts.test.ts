/*
 * Runs readFileFacts against a real four-byte file in a temporary folder, and checks both the
 * facts it answers and each way it refuses.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { AttachmentTooLargeError } from '#backend/storage/attachments/attachment-records.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { readFileFacts } from './file-facts.ts'

test('only a regular file within the limit can be attached by its path', async () => {
  using folder = temporaryFolder({ 'Shot.PNG': '1234' })
  const path = join(folder.path, 'Shot.PNG')
  expect(await readFileFacts(path, 4)).toEqual({ name: 'Shot.PNG', mimeType: 'image/png', sizeBytes: 4, path })
  // The limit is inclusive: four bytes pass with a limit of 4 and fail with 3.
  await expect(readFileFacts(path, 3)).rejects.toThrow(AttachmentTooLargeError)
  await expect(readFileFacts(folder.path)).rejects.toThrow('Not a regular file')
  // The code of the failed stat has to survive the conversion, since pages tell failures apart by
  // it.
  await expect(readFileFacts(`${path}x`)).rejects.toMatchObject({ code: 'ENOENT' })
  await expect(readFileFacts('Shot.PNG')).rejects.toThrow('readFile requires an absolute path, got: Shot.PNG')
})
