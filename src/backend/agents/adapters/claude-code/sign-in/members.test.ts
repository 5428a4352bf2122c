/*
 * Checks when a sign-out counts as done: if the program ends with 0, or if it fails but then
 * reports that nobody is signed in. A shell script plays the program, hence no Windows.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { loginMembers } from './members.ts'

test.skipIf(process.platform === 'win32').each([
  { code: 0, loggedIn: false, outcome: 'fulfilled' },
  { code: 1, loggedIn: false, outcome: 'fulfilled' },
  { code: 1, loggedIn: true, outcome: 'rejected' },
])('a sign-out that ends with $code and leaves loggedIn $loggedIn is $outcome', async ({ code, loggedIn, outcome }) => {
  // The second argument tells `auth logout` from `auth status`.
  const script = `#!/bin/sh\n[ "$2" = logout ] && exit ${code}\necho '{"loggedIn":${loggedIn}}'\n`
  using folder = temporaryFolder({ program: script })
  const program = join(folder.path, 'program')
  chmodSync(program, 0o755)
  expect(await Promise.allSettled([loginMembers.logout!({}, () => program)])).toMatchObject([{ status: outcome }])
})
