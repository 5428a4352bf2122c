/*
 * Tests how local programs reach the files of a window's machine, from the shell channels down to
 * the SSH configuration on disk. `openShell` wires the real channels to recorded editor calls, so
 * a test sees both what an editor would be started with and what was written to the temporary
 * home. The remaining tests call the include writer and `fileReachFor` directly.
 */
import { chmodSync, lstatSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { OutsideApps } from '#platform/outside-apps/outside-apps.ts'
import type { Page } from '#platform/page.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { editorHostsFile, ensureEditorSshInclude, replaceEditorSshBlock } from './editor-ssh-config.ts'
import { fileReachFor } from './file-reach.ts'
import { createLocalShellChannels } from './local-shell.ts'

/**
 * Chosen for characters that break a careless configuration: a percent sign and colons in the
 * address, a backslash and a space in the user, quotes in the key's path and a space in that of
 * the known hosts.
 */
const box: ConnectionConfig = {
  id: 'c1',
  name: 'Box',
  type: 'ssh',
  sshHost: 'fe80::1%eth0',
  sshUser: 'CORP\\Ada Lovelace',
  sshPort: 2222,
  sshIdentityFile: '/keys/my "own" key',
  knownHostsPath: '/data/known hosts',
}

/**
 * Each call gets its own record, and the connection is the same for any page.
 */
function openShell(home: string, config: ConnectionConfig | undefined) {
  const opened: unknown[][] = []
  // Drops undefined arguments, so an open without a position is recorded with no trailing entry.
  const note =
    (name: string) =>
    async (...args: unknown[]) =>
      void opened.push([name, ...args.filter((arg) => arg !== undefined)])
  const apps = {
    getInstalledEditors: async () => [
      { id: 'sublime-text', name: 'Sublime Text' },
      { id: 'vscode', name: 'VS Code' },
    ],
    openInEditor: note('local'),
    openInEditorRemote: note('remote'),
    revealInFileManager: note('reveal'),
  } as unknown as OutsideApps
  const dataDir = join(home, 'data')
  const channels = createLocalShellChannels({ apps, home, dataDir, configOf: () => config })
  // An empty page will do, since `configOf` here doesn't look at it.
  const ask = async (name: string, ...args: unknown[]) => channels[`native:shell:${name}`]!({} as Page, ...args)
  return { ask, opened, dataDir }
}

// Needs the real program, as ssh itself is to judge the written configuration.
test.skipIf(missingProgram('ssh'))('an editor reaches a saved host by a name that ssh itself understands', async () => {
  using folder = temporaryFolder({ '.ssh/config': 'Host other\n  User me\n' })
  const { ask, opened, dataDir } = openShell(folder.path, box)
  expect(await ask('capabilities')).toEqual({ editor: true, fileManager: false, terminal: false, reveal: false })
  // Sublime Text is installed too, but can't open folders over SSH and is filtered out.
  expect(await ask('installed-editors')).toEqual([{ id: 'vscode', name: 'VS Code' }])
  await ask('open-in-editor', 'vscode', '/home/ada/work', { line: 3 })
  // Without a position the path is taken for a folder. The dot in `work.io` would make it look
  // like a file, hence the closing slash expected below; with a line given, the path stays as it
  // is.
  await ask('open-in-editor', 'vscode', '/home/ada/work.io')
  expect(opened).toEqual([
    ['remote', 'vscode', 'ssh-remote+orvane-c1', '/home/ada/work', { line: 3 }],
    ['remote', 'vscode', 'ssh-remote+orvane-c1', '/home/ada/work.io/'],
  ])
  // An editor without remote support falls to the local way, where `translatePath` throws for an
  // SSH host.
  await expect(ask('open-in-editor', 'sublime-text', '/home/ada/work')).rejects.toThrow('not reachable')
  await expect(ask('reveal', '/home/ada/work')).rejects.toThrow('not reachable')
  // Refused for not being absolute: it would otherwise reach the editor as an option.
  await expect(ask('open-in-editor', 'vscode', '--wait')).rejects.toThrow('whole paths')

  const config = join(folder.path, '.ssh/config')
  // Two opens came before, yet the second found the include in place.
  expect(readFileSync(config, 'utf8').match(/Include/g)).toHaveLength(1)
  // `-G` prints the settings that ssh would use and ends without connecting.
  const settings = execFileSync('ssh', ['-F', config, '-G', 'orvane-c1'], { encoding: 'utf8' }).split('\n')
  // Shows the values after ssh has undone the quoting: `%%` in the file is one percent sign again,
  // and `yes` for the host key check is printed as `true`.
  expect(settings).toEqual(
    expect.arrayContaining([
      'hostname fe80::1%eth0',
      'user CORP\\Ada Lovelace',
      'port 2222',
      'identityfile /keys/my "own" key',
      'userknownhostsfile /data/known hosts',
      'stricthostkeychecking true',
      'addressfamily inet6',
    ]),
  )
  // The block was the only one, so taking it out leaves an empty file and not a deleted one.
  await replaceEditorSshBlock(editorHostsFile(dataDir), 'c1')
  expect(readFileSync(editorHostsFile(dataDir), 'utf8')).toBe('')
})

// The first case matches by address, user and port. In the second the address is the alias itself,
// so the missing user and port are left to the configuration and don't hinder the match.
test.each([
  {
    name: 'leads to the same account',
    entry: 'HostName box\n  User ada\n  Port 2222',
    address: { sshHost: 'box', sshUser: 'ada', sshPort: 2222 },
  },
  {
    name: 'was typed as the address',
    entry: 'HostName 10.0.0.5\n  User ada\n  Port 2222\n  ProxyJump gate',
    address: { sshHost: 'attic' },
  },
])("an editor takes the person's own name for a host that $name", async ({ entry, address }) => {
  using folder = temporaryFolder({ '.ssh/config': `Host attic\n  ${entry}\n` })
  const { ask, opened } = openShell(folder.path, { id: 'c1', name: '', type: 'ssh', ...address })
  await ask('open-in-editor', 'vscode', '/x')
  expect(opened).toEqual([['remote', 'vscode', 'ssh-remote+attic', '/x']])
  // With a name of the person's own, neither the block nor the include is written.
  expect(readFileSync(join(folder.path, '.ssh/config'), 'utf8')).not.toContain('Include')
})

test('a linked configuration stays linked, with the rights it had, byte for byte', async () => {
  // The `known_hosts` file is there to create `.ssh`, which the link needs.
  using folder = temporaryFolder({ 'dotfiles/ssh': '', '.ssh/known_hosts': '' })
  const [config, target] = [join(folder.path, '.ssh/config'), join(folder.path, 'dotfiles/ssh')]
  // In this encoding "ü" is a single byte that isn't valid UTF-8; reading and writing the file as
  // text would change it.
  writeFileSync(target, '# Büro\nHost a\n', 'latin1')
  // Differs from the 0o600 that a new file would get, so the check below proves that the rights
  // were carried over.
  chmodSync(target, 0o640)
  symlinkSync(target, config)
  expect(await ensureEditorSshInclude(folder.path, '/a file')).toBe('added')
  expect(await ensureEditorSshInclude(folder.path, '/a file')).toBe('present')
  expect(lstatSync(config).isSymbolicLink()).toBe(true)
  expect(statSync(target).mode & 0o777).toBe(0o640)
  // The include stands at the top, ahead of any `Host` line: below one it would count for that
  // host only.
  expect(readFileSync(target, 'latin1')).toMatch(/^# Orvane: .*\nInclude "\/a file"\n\n# Büro\nHost a\n$/)
})

test('Windows opens the files of a distribution, and no other system does', () => {
  const config = { id: 'w', name: '', type: 'wsl', wslDistro: 'Debian' } as const
  const reach = (isWindows: boolean) =>
    fileReachFor({
      config,
      authority: { kind: 'wsl', text: 'wsl+Debian' },
      editors: ['zed'],
      // With no editor supporting remote folders, the capabilities on Windows can only come from
      // the translated paths, and elsewhere nothing is left.
      supports: () => false,
      isWindows,
    })
  expect(reach(true).caps).toEqual({ editor: true, fileManager: true, terminal: false, reveal: true })
  expect(reach(true).translatePath('/home/ada')).toBe('\\\\wsl$\\Debian\\home\\ada')
  expect(reach(false).caps).toMatchObject({ editor: false, reveal: false })
})
