/*
 * Checks on Linux how a path reaches the script that opens it on Windows. A shell script under
 * PowerShell's name, in a folder put first on `PATH`, writes the input it receives to a file,
 * which is compared with the path at the end.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createOpener } from './opener.ts'

const powerShell = windowsSystemProgram('WindowsPowerShell', 'v1.0', 'powershell.exe')

test.runIf(process.platform === 'linux')('Windows opens a path with letters of any language', async () => {
  using folder = temporaryFolder({ [powerShell]: '#!/bin/sh\nprintf %s "$ORVANE_INPUT" > "$OUT"' })
  chmodSync(join(folder.path, powerShell), 0o755)
  vi.stubEnv('PATH', `${folder.path}:${process.env.PATH}`)
  vi.stubEnv('OUT', join(folder.path, 'opened'))
  onTestFinished(() => void vi.unstubAllEnvs())
  // Letters beyond printable ASCII are what sends a path to the script instead of `rundll32`.
  const path = '/home/Łukasz/東京'
  try {
    Object.defineProperty(process, 'platform', { value: 'win32' })
    expect(await createOpener().path(path)).toBe('')
  } finally {
    // Has to happen even when the expectation fails, since the platform belongs to the whole
    // process.
    Object.defineProperty(process, 'platform', { value: 'linux' })
  }
  expect(JSON.parse(readFileSync(join(folder.path, 'opened'), 'utf8'))).toEqual({ path })
})
