/*
 * Pins down what scrubShellLaunch takes out of a shell's environment and when it refuses the
 * launch instead. The first and last tests pass invented install roots, POSIX and Windows, and
 * compare the environment that comes back. The middle one needs real files, because a link to the
 * program is recognised by resolving it on disk.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { scrubShellLaunch } from './scrub-shell-launch.ts'

const root = '/opt/orvane'
const scrub = (env: Record<string, string>) => scrubShellLaunch({ argv: ['/bin/sh'], env }, root)

test('a shell gets no path to files that an update replaces', async () => {
  // The empty PATH entry goes too, while `/opt/orvane-tools` merely starts like the root and
  // stays. NOTES stays because the root's text sits inside a longer path there, TITLE because no
  // separator follows it.
  const { env } = await scrub({
    PATH: '/usr/bin::/opt/orvane/bin:/opt/orvane-tools/bin:/opt/orvane:/bin',
    NODE_OPTIONS: '--import=file:///opt/orvane/preload.mjs',
    EDITOR: 'code --wait "/opt/orvane/edit.sh"',
    __QM_NODE_LINK: '1',
    node_channel_fd: '3',
    HOME: '/home/ann',
    NOTES: '/mnt/opt/orvane/notes',
    TITLE: 'about /opt/orvane',
  })
  expect(env).toEqual({
    PATH: '/usr/bin:/opt/orvane-tools/bin:/bin',
    HOME: '/home/ann',
    NOTES: '/mnt/opt/orvane/notes',
    TITLE: 'about /opt/orvane',
  })
})

test('a shell that needs such a file is refused, whatever a person wrote to it', async () => {
  using folder = temporaryFolder({ 'app/shell': '' })
  symlinkSync(join(folder.path, 'app/shell'), join(folder.path, 'link'))
  const launch = (argv: string[], freeTextArgv?: number[]) =>
    scrubShellLaunch({ argv, env: {}, ...(freeTextArgv && { freeTextArgv }) }, join(folder.path, 'app'))
  const argument = `read ${folder.path}/app/shell`
  for (const argv of [[join(folder.path, 'app/shell')], [join(folder.path, 'link')], ['/bin/sh', '-c', argument]]) {
    await expect(launch(argv)).rejects.toThrow('Shell launch still references replaceable installation files')
  }
  // The same argument passes once its position, 2, is listed as free text.
  expect(await launch(['/bin/sh', '-c', argument], [2])).toEqual({ argv: ['/bin/sh', '-c', argument], env: {} })
  await expect(launch([])).rejects.toThrow('Shell launch has no command')
})

test('Windows paths are found however they are written', async () => {
  // `Path` differs from the root in case, `A` in its slashes.
  const env = {
    Path: 'C:\\Windows;c:\\program files\\ORVANE\\bin',
    A: 'x=C:/Program Files/Orvane/a.js',
    B: 'C:\\Users',
  }
  const scrubbed = await scrubShellLaunch({ argv: ['cmd.exe'], env }, 'C:\\Program Files\\Orvane', 'win32')
  expect(scrubbed.env).toEqual({ Path: 'C:\\Windows', B: 'C:\\Users' })
})
