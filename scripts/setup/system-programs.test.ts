import { chmodSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { provideSystemPrograms } from './system-programs.ts'

test.runIf(process.platform === 'linux')(
  'on Ubuntu, the browser comes from the package that has one there',
  async () => {
    using folder = temporaryFolder({
      'apt-cache':
        '#!/bin/sh\necho " chromium-browser | 2:1snap1-0ubuntu2 | http://archive noble/universe amd64 Packages"\n',
      'apt-get': '#!/bin/sh\n',
    })
    for (const name of readdirSync(folder.path)) chmodSync(join(folder.path, name), 0o755)
    vi.stubEnv('PATH', `${folder.path}:${process.env.PATH}`)
    vi.stubEnv('ORVANE_BROWSER', '/nowhere')
    onTestFinished(() => void vi.unstubAllEnvs())
    using told = vi.spyOn(console, 'error').mockImplementation(() => {})
    // The `apt-get` script exits without installing, so the browser is still missing on the second
    // check. It isn't marked `isRare`, which makes the answer false.
    expect(await provideSystemPrograms(['browser'], 'Windows need it.')).toBe(false)
    expect(told).toHaveBeenLastCalledWith(expect.stringContaining('apt-get install chromium-browser'))
  },
)
