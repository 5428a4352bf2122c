/*
 * Runs the promise-based and the blocking rename against one fake that fails until its third call,
 * and checks the outcome and the number of tries of both.
 */
import { expect, test } from 'vitest'
import { codeOf } from './error-codes.ts'
import { renameWhenFree, renameWhenFreeSync } from './rename-when-free.ts'

test.each([
  { platform: 'win32', code: 'EPERM', tries: 3, failure: undefined },
  { platform: 'win32', code: 'ENOENT', tries: 1, failure: 'ENOENT' },
  { platform: 'linux', code: 'EPERM', tries: 1, failure: 'EPERM' },
] as const)('$platform renames after $code with $tries tries', async ({ platform, code, tries, failure }) => {
  const calls: unknown[][] = []
  const rename = (...paths: unknown[]) => {
    // `push` answers the new length, so calls 1 and 2 throw, while call 3 gives 0 and succeeds.
    if (calls.push(paths) % 3) throw Object.assign(new Error(code), { code })
  }
  const options = { platform, rename: async (...paths: string[]) => rename(...paths) }
  expect(await renameWhenFree('new', 'old', options).catch(codeOf)).toBe(failure)
  // `splice(0)` also empties the list, so the blocking run counts from one again.
  expect(calls.splice(0)).toEqual(Array(tries).fill(['new', 'old']))

  const atOnce = async () => renameWhenFreeSync('new', 'old', { platform, rename })
  expect(await atOnce().catch(codeOf)).toBe(failure)
  expect(calls).toEqual(Array(tries).fill(['new', 'old']))
})
