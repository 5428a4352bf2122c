/*
 * Puts a stamp into a temporary folder, claims the folder with a chosen version, and reads back
 * what the claim wrote.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { claimData, type DataStamp } from './data-stamp.ts'

const exePath = '/bin/orvane'

test('data of a newer version is left alone, and the refusal says which version can read it', () => {
  const newer: DataStamp = { recordedVersion: '9.1.0', minimumVersion: '9.0.0', exePath }
  using folder = temporaryFolder({ 'last-used-by.json': JSON.stringify(newer) })
  expect(() => claimData(folder.path, { version: '8.0.0', exePath })).toThrow(
    expect.objectContaining({ message: expect.stringContaining('9.0.0'), stamp: newer }),
  )
  // 9.0.1 is older than the recorded 9.1.0 but not below the minimum 9.0.0, so it may claim the
  // data. The stricter minimum must survive the rewrite.
  claimData(folder.path, { version: '9.0.1', exePath })
  const stamp: unknown = JSON.parse(readFileSync(join(folder.path, 'last-used-by.json'), 'utf8'))
  expect(stamp).toEqual({ ...newer, recordedVersion: '9.0.1' })
})

// Broken JSON, a value that is no object, and an object without the fields.
test.each(['{', '5', '{}'])('the stamp %s keeps nobody from their data', (stamp) => {
  using folder = temporaryFolder({ 'last-used-by.json': stamp })
  claimData(folder.path, { version: '1.0.0', exePath })
  expect(readFileSync(join(folder.path, 'last-used-by.json'), 'utf8')).toContain('"recordedVersion":"1.0.0"')
})
