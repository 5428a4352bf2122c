import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createIgnoreFilter } from './ignore/ignore-filter.ts'
import { readSmallFile } from './process/git-dir-files.ts'

test.skipIf(process.platform === 'win32')('links in a repository don’t lead to our locks', async () => {
  using folder = temporaryFolder({ lock: 'secret.txt\n' })
  const lock = join(folder.path, 'lock')
  onTestFinished(protectOwnFiles([lock]))
  for (const name of ['.gitignore', 'HEAD']) symlinkSync(lock, join(folder.path, name))

  const unreadable = () => Promise.reject(new Error('There is no repository.'))
  const filter = createIgnoreFilter(folder.path, { readConfig: unreadable, readCommonGitDir: unreadable })
  await filter.ready
  expect(filter.isIgnored('secret.txt')).toBe(false)
  await expect(readSmallFile(join(folder.path, 'HEAD'))).rejects.toMatchObject({ kind: 'forbidden' })
})
