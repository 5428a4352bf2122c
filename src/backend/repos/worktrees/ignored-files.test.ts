/*
 * Runs the sorting of ignored files on a real repository, once with open folders and once with
 * closed ones, and compares which paths come back as unreadable.
 */
import { chmodSync, chownSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { readCheckoutFiles } from './checkout-files.ts'
import { sortIgnoredFiles } from './ignored-files.ts'
import { asOrdinaryUser, stranger } from './testing/ordinary-user.ts'

test.skipIf(process.platform === 'win32')('a folder that cannot be read counts as one that holds work', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ '.gitignore': 'logs/\nstate/\nuploads/\n' })
  const { path } = repository
  // Mode 444 still lets the names in `uploads` be listed, so it is missing from the expected
  // result; 000 forbids even that.
  const closed = { 'logs/web': 0o000, new: 0o000, state: 0o000, uploads: 0o444 }
  writeFiles(path, Object.fromEntries(Object.keys(closed).map((folder) => [`${folder}/file`, 'mine'])))
  const within = readdirSync(path, { recursive: true, encoding: 'utf8' }).map((name) => join(path, name))
  // Root reads past such modes, so the tree gets another owner, as whom `list` then looks.
  if (process.getuid!() === 0) for (const place of [dirname(path), path, ...within]) chownSync(place, stranger, 0)
  const list = async () => {
    using _user = asOrdinaryUser()
    return (await sortIgnoredFiles(kit.library, path, await readCheckoutFiles(kit.library, path))).unreadable.toSorted()
  }

  const setModes = (modes: Record<string, number>) => {
    for (const [folder, mode] of Object.entries(modes)) chmodSync(join(path, folder), mode)
  }

  expect(await list()).toEqual([])
  setModes(closed)
  const found = await list()
  // Opened again before the assertion, so that a failing one leaves no closed folders behind.
  setModes({ 'logs/web': 0o700, new: 0o700, state: 0o700, uploads: 0o700 })
  // `logs/web` is reported as `logs/`, the ignored entry around it.
  expect(found).toEqual(['logs/', 'new/', 'state/'])
})
