/*
 * Checks what becomes of sealed texts as a keyring comes, goes or forgets, and as the key file is
 * damaged. Each test has a temporary folder of its own. A new `createSecrets` on that folder plays
 * a restart, since an instance holds on to the keys it has found.
 */
import { statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { LostKeyError } from '#common/server/lost-key-error.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createSecrets, type KeyringEntry } from './secrets.ts'

let folder: string
beforeEach(() => {
  const temporary = temporaryFolder()
  folder = temporary.path
  return () => temporary.remove()
})

/**
 * `kept` lives outside the entries, so one opened after a restart reads what an earlier one
 * stored.
 */
function createKeyring(): () => KeyringEntry {
  let kept: string | null = null
  return () => ({ getPassword: () => kept, setPassword: (password) => void (kept = password) })
}
const noKeyring = () => {
  throw new Error('no secret service')
}

test.each([
  { name: 'a keyring', openKeyring: createKeyring(), available: true },
  { name: 'no keyring', openKeyring: noKeyring, available: false },
  {
    name: 'a keyring that forgets',
    // Storing succeeds but reading back gives null, so the key comes from the file instead.
    openKeyring: () => ({ getPassword: () => null, setPassword: () => {} }),
    available: false,
  },
])('with $name a secret is read back after a restart, and only unchanged', ({ openKeyring, available }) => {
  const sealed = createSecrets({ folder, openKeyring }).encrypt('tökén')
  const later = createSecrets({ folder, openKeyring })
  expect([later.available(), later.decrypt(sealed)]).toEqual([available, 'tökén'])
  expect(sealed.includes('tökén')).toBe(false)
  expect(later.encrypt('tökén').equals(sealed)).toBe(false)
  // The 7 bytes of 'tökén' follow 1 + 12 + 16 others, so this flips a bit at index 35, in the last
  // byte of the encrypted text, and the tag no longer fits.
  sealed[sealed.length - 1]! ^= 1
  expect(() => later.decrypt(sealed)).toThrow(LostKeyError)
})

test('what was sealed without a keyring stays readable when one appears, and the other way round says what to do', () => {
  const openKeyring = createKeyring()
  const fromFile = createSecrets({ folder, openKeyring: noKeyring }).encrypt('old')
  expect(createSecrets({ folder, openKeyring }).decrypt(fromFile)).toBe('old')
  const fromKeyring = createSecrets({ folder, openKeyring }).encrypt('new')
  // Sealing 'new' noted this machine as the keyring's owner, so a missing keyring counts as locked
  // here, not as lost.
  expect(() => createSecrets({ folder, openKeyring: noKeyring }).decrypt(fromKeyring)).toThrow('Unlock it')
  // In a backup that came to another computer, whose keyring nobody can unlock.
  const moved = createSecrets({ folder, openKeyring: noKeyring, readMachineId: () => 'another' })
  expect(() => moved.decrypt(fromKeyring)).toThrow(LostKeyError)
})

test('the key file is private, and a damaged one is never used', () => {
  createSecrets({ folder, openKeyring: noKeyring }).encrypt('x')
  const file = join(folder, 'secrets.key')
  // Windows keeps the folder of a person private as a whole.
  expect(process.platform === 'win32' || (statSync(file).mode & 0o777) === 0o600).toBe(true)
  // Five bytes instead of 32: a file with the wrong length is refused and left as it is, while an
  // empty one gets a new key.
  writeFileSync(file, 'short')
  expect(() => createSecrets({ folder, openKeyring: noKeyring }).encrypt('x')).toThrow('damaged')
  // As a full disk leaves it.
  writeFileSync(file, '')
  const sealed = createSecrets({ folder, openKeyring: noKeyring }).encrypt('x')
  expect(createSecrets({ folder, openKeyring: noKeyring }).decrypt(sealed)).toBe('x')
})
