/*
 * Checks the parts of the ssh code that need no host: reading prompts, askpass messages and
 * configuration text, building command lines, and keeping known-hosts files. Most tests compare a
 * returned value with the exact text or object expected. Where quoting or process behaviour
 * matters, a local `sh` takes the place of the remote side, and files go to a temporary folder.
 */
import { execFileSync, spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseAskpassRequest } from '#common/remote/askpass-wire.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { redactCutPassword } from '../command-errors.ts'
import { remoteDirNameOf } from '../remote-dir-name.ts'
import { classifySshPrompt } from './askpass/classify-prompt.ts'
import { buildScpArgs, buildSshCommandArgs, remoteCommandLine } from './command-line.ts'
import { parseSshConfigHosts } from './config-hosts.ts'
import { saveWithKnownHosts } from './known-hosts.ts'
import { copyThroughShell } from './ssh-executor.ts'

const account = { user: 'me', host: 'box' }
test.each([
  ["me@box's password: ", { kind: 'password', origin: 'ssh', account }],
  ['(me@box) Password: ', { kind: 'password', origin: 'server', account }],
  [
    "ada@corp.com@box's password: ",
    { kind: 'password', origin: 'ssh', account: { user: 'ada@corp.com', host: 'box' } },
  ],
  [
    '(ada@corp.com@box) Password: ',
    { kind: 'password', origin: 'server', account: { user: 'ada@corp.com', host: 'box' } },
  ],
  ['Contraseña: ', { kind: 'password', origin: 'server' }],
  ['(me@box) Verification code: ', { kind: 'otp', origin: 'server', account }],
  ['(me@box) New password: ', { kind: 'password-change', origin: 'server', account }],
  ["Enter me@box's old password: ", { kind: 'password-change', origin: 'server' }],
  ["Enter passphrase for key '/k/id_a': ", { kind: 'passphrase', origin: 'ssh', keyPath: '/k/id_a' }],
  ['Enter PIN for ED25519-SK key /k/id_sk: ', { kind: 'pin', origin: 'ssh' }],
  ["(me@box) Enter passphrase for key '/k/id_a': ", { kind: 'other', origin: 'server', account }],
  ["The authenticity of host 'box' can't be established.", { kind: 'host-key', origin: 'ssh' }],
  ['(me@box) What is your quest? ', { kind: 'other', origin: 'server', account }],
])('%j is understood', (prompt, expected) => {
  expect(classifySshPrompt(prompt)).toEqual(expected)
})

// A wrong version, a hint of the wrong type or too long a prompt rejects the whole message, while
// a process id that is no whole number is only left out. The long prompt has 8,193 characters but
// takes 16,386 bytes, as `é` needs two in UTF-8.
test.each([
  ['another version', { v: 2, prompt: 'x' }, undefined],
  ['a hint that is no text', { v: 1, prompt: 'x', hint: 3 }, undefined],
  ['a prompt that is too long', { v: 1, prompt: 'é'.repeat(8193) }, undefined],
  ['no process id', { v: 1, prompt: 'x', hint: null, spawn: 1.5, token: 't' }, { prompt: 'x', token: 't' }],
  ['all members', { v: 1, prompt: 'x', hint: 'confirm', spawn: 7 }, { prompt: 'x', hint: 'confirm', spawn: 7 }],
])('a question with %s', (_name, message, expected) => {
  expect(parseAskpassRequest(new TextEncoder().encode(JSON.stringify(message)))).toEqual(expected)
})

test('an address never becomes an option, and a port has its own letter for each program', () => {
  const config = { id: 'c', name: 'Box', type: 'ssh', sshHost: 'fe80::1', sshUser: 'me', sshPort: 2222 } as const
  const ssh = buildSshCommandArgs(config, 'echo', ["it's"], {})
  // `--` ends the options, so an address that begins with a dash is still read as an address. The
  // apostrophe closes the quoted text, stands escaped by itself, and opens it again.
  expect(ssh.slice(-3)).toEqual(['--', 'me@fe80::1', `'echo' 'it'\\''s'`])
  expect(ssh.join(' ')).toContain('-p 2222')
  const scp = buildScpArgs(config, '/a', 'b', { controlPath: '/t/100%/cm' })
  // scp splits host from path at a colon, so an IPv6 address needs brackets here, while ssh takes
  // it bare.
  expect(scp.slice(-3)).toEqual(['--', '/a', 'me@[fe80::1]:b'])
  // The port is a capital letter for scp, where `-p` means keeping the times of a file.
  expect(scp.join(' ')).toContain('-P 2222')
  // ssh expands percent signs in a control path, so one that belongs to the folder's name has to
  // be doubled.
  expect(scp).toContain('ControlPath="/t/100%%/cm"')
  expect(() => buildSshCommandArgs({ ...config, sshHost: '' }, 'x', [], {})).toThrow('missing `sshHost`')
})

test('a script reaches the host in characters that csh and fish leave alone', () => {
  // The script holds what these shells treat differently from `sh`: a line break, an exclamation
  // mark, and backslashes before quotes and backslashes.
  const script = `printf '%s\\n' "$1"\n! false && printf %s 'it'\\''s \\\\ "$0"'`
  const line = remoteCommandLine(['sh', '-c', script, 'name', 'é !1 `x`'])
  // csh acts on an exclamation mark even within single quotes, so quoting alone would not be
  // enough and the character must not appear at all.
  expect(line).not.toMatch(/[\n!]|\\[\\']/)
  // Running the line shows that the encoding loses nothing: `$1` comes back with its backticks
  // unexecuted, and `$0` stays as text because the script has it in single quotes.
  expect(execFileSync('sh', ['-c', line], { encoding: 'utf8' })).toBe('é !1 `x`\nit\'s \\\\ "$0"')
})

test('the hosts of a configuration are found, without its patterns', () => {
  const text = `User nobody
Host web db
  HostName web.example
  User ada
  IdentityFile "~/.ssh/my key"
Match all
  port 2222
# Host gone
Host *
  User x
Host plain`
  // `Host web db` gives one entry, under its first name, and the star and the commented-out host
  // give none. The home folder passed in replaces the tilde, and the quotes around the path are
  // dropped. `plain` sets no address, so its name serves as one.
  expect(parseSshConfigHosts(text, '/home/ada')).toEqual([
    {
      type: 'ssh',
      label: 'ada@web.example',
      detail: 'port 2222',
      configFragment: {
        type: 'ssh',
        name: 'web',
        sshHost: 'web.example',
        sshAlias: 'web',
        sshUser: 'ada',
        sshPort: 2222,
        sshIdentityFile: '/home/ada/.ssh/my key',
      },
    },
    {
      type: 'ssh',
      label: 'plain',
      configFragment: { type: 'ssh', name: 'plain', sshHost: 'plain', sshAlias: 'plain' },
    },
  ])
})

test('host keys go back to what they were when their connection could not be saved', async () => {
  using folder = temporaryFolder()
  const file = { id: 'c1', userDataPath: folder.path }
  // Takes the place of the step that saves the connection, which runs after the host keys are
  // written.
  const fail = () => Promise.reject(new Error('disk full'))
  const path = join(folder.path, 'known-hosts/c1')
  await expect(saveWithKnownHosts({ ...file, raw: 'box a' }, fail)).rejects.toThrow('disk full')
  // There was no file before, so going back means removing it, not leaving an empty one.
  expect(existsSync(path)).toBe(false)
  expect(await saveWithKnownHosts({ ...file, raw: 'box a' }, async (saved) => saved)).toBe(path)
  await expect(saveWithKnownHosts({ ...file, raw: 'box b' }, fail)).rejects.toThrow('disk full')
  // The failed save of `box b` brings back the earlier content, including the line break that was
  // added when `box a` was saved.
  expect(readFileSync(path, 'utf8')).toBe('box a\n')
  // The id becomes a file name, and `../c1` would lead out of the folder. The check throws at once
  // instead of rejecting, hence the function around the call.
  expect(() => saveWithKnownHosts({ ...file, id: '../c1', raw: 'x' }, fail)).toThrow('is no name for a file')
})

test('a server folder is one that Orvane makes', () => {
  // An absent root is left out of the object altogether, and the plain folder name is then the
  // answer.
  const name = (remoteRoot?: string) =>
    remoteDirNameOf({ remoteDirName: '.orvane-server', ...(remoteRoot && { remoteRoot }) })
  expect(name()).toBe('.orvane-server')
  expect(name('~/.orvane-dev-servers/a-1')).toBe('.orvane-dev-servers/a-1')
  expect(name('~/.orvane-server-beta-profiles/abcdefghi1')).toBe('.orvane-server-beta-profiles/abcdefghi1')
  // A familiar beginning is not enough: the second root starts like an accepted one but climbs out
  // again with `..`.
  for (const root of ['~/.orvane-server-profiles/abc', '~/.orvane-dev-servers/../x', '/etc'])
    expect(() => name(root)).toThrow('Invalid SSH development remote root')
})

test('an output that was cut off within the password gives nothing of it away', () => {
  // The output ends after six of the password's eight characters. A search for the whole password
  // would miss that piece, so a beginning of it at the end of the text is hidden too.
  expect(redactCutPassword('tried hunter22 and hunter', 'hunter22')).toBe('tried [REDACTED] and [REDACTED]')
})

test('a copy whose last write is cancelled tells why the client has ended', async () => {
  // Plays a client that loses its connection: it reads its input until that closes, then exits
  // with 255. The arguments of `spawn` are ignored.
  const lost = {
    spawn() {
      const child = spawn('sh', ['-c', 'cat > /dev/null; exit 255'], { stdio: ['pipe', 'ignore', 'pipe'] })
      // `drain` comes once the pipe has been full and has emptied again, so the copy is well under
      // way when its input is destroyed. The caller must hear the reason behind the exit code, not
      // the `ECANCELED` of the write.
      child.stdin.once('drain', () => child.stdin.destroy(Object.assign(new Error('write'), { code: 'ECANCELED' })))
      return child
    },
  }
  await expect(copyThroughShell(lost, 'ssh', '/dev/zero', '/dev/null')).rejects.toThrow('The connection to the host')
})
