/*
 * Points the names of well-known git files at a protected lock file through links, then checks
 * that the code reading them neither uses nor changes what the lock holds.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createIgnoreFilter } from './ignore/ignore-filter.ts'
import { copyIndex } from './process/copy-index.ts'
import { readSmallFile } from './process/git-dir-files.ts'
import { keepWholeMessage } from './providers/paused-operations/whole-message.ts'

test.skipIf(process.platform === 'win32')('links in a repository don’t lead to our locks', async () => {
  using folder = temporaryFolder({ lock: 'secret.txt\n#1\n' })
  const lock = join(folder.path, 'lock')
  onTestFinished(protectOwnFiles([lock]))
  for (const name of ['.gitignore', 'HEAD', 'MERGE_MSG', 'index']) symlinkSync(lock, join(folder.path, name))

  // With both sources failing, the filter falls back to an empty config and `.git` in the folder,
  // and `ready` still resolves.
  const unreadable = () => Promise.reject(new Error('There is no repository.'))
  const filter = createIgnoreFilter(folder.path, { readConfig: unreadable, readCommonGitDir: unreadable })
  await filter.ready
  // The lock's first line would be a rule for this very name, so `true` would mean that the link
  // had been followed.
  expect(filter.isIgnored('secret.txt')).toBe(false)
  const opens = await Promise.allSettled([
    readSmallFile(join(folder.path, 'HEAD')),
    keepWholeMessage(folder.path),
    copyIndex(join(folder.path, 'index'), join(folder.path, 'copy')),
  ])
  // A fulfilled outcome has no `reason`, so a read that succeeds fails here too.
  for (const outcome of opens) expect(outcome).toMatchObject({ reason: { kind: 'forbidden' } })
  expect(readFileSync(lock, 'utf8')).toBe('secret.txt\n#1\n')
})
