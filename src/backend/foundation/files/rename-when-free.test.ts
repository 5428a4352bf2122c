import { expect, test } from 'vitest'
import { codeOf } from './error-codes.ts'
import { renameWhenFree } from './rename-when-free.ts'

test.each([
  { platform: 'win32', code: 'EPERM', tries: 3, failure: undefined },
  { platform: 'win32', code: 'ENOENT', tries: 1, failure: 'ENOENT' },
  { platform: 'linux', code: 'EPERM', tries: 1, failure: 'EPERM' },
] as const)('$platform renames after $code with $tries tries', async ({ platform, code, tries, failure }) => {
  const calls: string[][] = []
  const rename = async (...paths: string[]) => {
    if (calls.push(paths) < 3) throw Object.assign(new Error(code), { code })
  }
  expect(await renameWhenFree('new', 'old', { platform, rename }).catch(codeOf)).toBe(failure)
  expect(calls).toEqual(Array(tries).fill(['new', 'old']))
})
