import { chmodSync, existsSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { temporaryFolder, type Files } from '#test/kit/folders.ts'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { commandFileStart, runAgentProgram, scriptStart } from './agent-program.ts'
import { parseCmdShim } from './cmd-shim.ts'
import { claudeCodeApplicationCopies, codexInApplication, knownInstallFolders, nvmFolders } from './install-folders.ts'
import { runProbe } from './probe.ts'
import { createAgentPrograms, noBinaryStamp } from './program-lookup.ts'
import { createProgramVersions, parseVersion } from './program-versions.ts'

function programsIn(files: Files) {
  const folder = temporaryFolder(files)
  // Only names without a dot anywhere in their relative path become executable. Files below
  // `Codex.app` or `1.9.0` therefore stay plain, which is enough for lookups that only ask whether
  // a file exists.
  for (const name of Object.keys(files)) if (!name.includes('.')) chmodSync(join(folder.path, name), 0o755)
  return { folder, at: (name: string) => join(folder.path, name) }
}

/**
 * Plays a login shell that has already answered, with just the three methods that the lookup uses.
 */
const shellWith = (...folders: string[]) => ({
  captureLoginShellPath: () => Promise.resolve(folders),
  settled: () => Promise.resolve(),
  searchPath: () => folders,
})

test('the program that the user chose comes first, then the search path, the install folders and other copies', () => {
  const { at } = programsIn({
    'chosen/x': '',
    'path/x': '',
    'path/only': '',
    'installed/x': '',
    'installed/y': '',
    'app/z': '',
  })
  // The lookup reads this through a closure on each call, so one `programs` object serves all the
  // steps below.
  let chosen: string | null = at('chosen/x')
  const programs = createAgentPrograms({
    loginShell: shellWith(at('path'), '.'),
    env: { PATH: '/usr/bin' },
    installFolders: () => [at('installed')],
    chosenPath: () => chosen,
  })
  const adapter = (command: string, more?: Partial<AgentAdapter>): AgentAdapter => ({
    id: 'x',
    name: 'X',
    command,
    args: [],
    ...more,
  })
  expect(programs.resolve(adapter('x'))?.path).toBe(at('chosen/x'))
  chosen = at('gone')
  // A chosen program that is gone is an error even though `path/x` would be found; falling back
  // silently would run something the user did not choose.
  expect(() => programs.resolve(adapter('x'))).toThrow(`The program chosen for X is missing: ${chosen}.`)
  // `toBe` asks for the shared constant itself: `stamp` turns the error of the missing choice into
  // "no program" and does not throw.
  expect(programs.stamp(adapter('x'))).toBe(noBinaryStamp)
  chosen = null
  // No variables are added because the program's folder is already on the search path.
  expect(programs.resolve(adapter('x'))).toEqual({ path: at('path/x'), launcher: at('path/x'), env: {} })
  // An interpreter that was installed with the program lies beside it.
  expect(programs.resolve(adapter('y'))?.env.PATH?.split(':')).toEqual([at('installed'), at('path'), '.', '/usr/bin'])
  // `z` lies in neither the search path nor the install folders, so the lookup gets as far as the
  // application's copy.
  const copies = { applicationCopies: () => [{ path: at('app/z'), version: '1.2' }] }
  expect(programs.resolve(adapter('z', copies))).toMatchObject({ applicationCopy: { version: '1.2' } })
  expect(programs.resolve(adapter('x', { pathBinaryName: 'only' }))?.path).toBe(at('path/only'))
  // `find` knows nothing of application copies, hence null for `z`. The other two contain a slash
  // without being absolute and are refused before any folder is searched, although `path/x`
  // exists.
  expect(['z', '../path/x', 'path/x'].map((command) => programs.find(command))).toEqual([null, null, null])

  const stamp = programs.stamp(adapter('x'))
  // The file grows from 0 to 3 bytes, so its identity differs even if the clock of the file system
  // is too coarse to tell the two writes apart.
  writeFileSync(at('path/x'), 'new')
  expect(programs.stamp(adapter('x'))).not.toEqual(stamp)
})

test('in WSL, what is installed in Windows is no program of the distribution', () => {
  // These folders need not exist, since `searchedFolders` judges them by their names alone.
  // `/mnt/data` stays because it is no drive of Windows.
  const programs = createAgentPrograms({
    loginShell: shellWith('/mnt/c/Users/Ada/AppData/Roaming/npm', '/mnt/data/bin', '/usr/bin'),
    env: { WSL_DISTRO_NAME: 'Debian' },
    installFolders: () => [],
  })
  expect(programs.searchedFolders()).toEqual(['/mnt/data/bin', '/usr/bin'])
})

test('an installed package runs its native program in place of its launcher', () => {
  const { at } = programsIn({ 'package/bin/x': '', 'package/package.json': '{}', 'package/native/x-linux': '' })
  const programs = createAgentPrograms({ loginShell: shellWith(at('package/bin')), env: {} })
  const adapter: AgentAdapter = {
    id: 'x',
    name: 'X',
    command: 'x',
    args: [],
    // The first candidate does not exist and is skipped. `root` is `package`, found by walking up
    // from `package/bin` to the nearest `package.json`.
    nativeBinary: ({ root, entry }) => [`${entry}-none`, join(root, 'native/x-linux')],
  }
  expect(programs.resolve(adapter)).toMatchObject({
    path: at('package/native/x-linux'),
    launcher: at('package/bin/x'),
  })
})

// In the second case `sleep 1` still holds the output after the shell has ended, so the answer
// comes from the 250 ms of grace, well before the limit of 700 ms. The flood gets a minute so that
// the size cap ends it and not the clock.
test.each([
  {
    name: 'answers',
    script: 'echo out; echo err >&2; exit 3',
    expected: { status: 3, stdout: 'out\n', stderr: 'err\n', error: null },
  },
  { name: 'leaves a child with its output', script: 'sleep 1 & echo out', expected: { status: 0, stdout: 'out\n' } },
  {
    name: 'hangs',
    script: 'echo out; exec sleep 30',
    expected: { status: null, stdout: 'out\n', error: { killed: true, message: 'probe timed out after 700ms' } },
  },
  {
    name: 'floods its output',
    script: 'yes',
    timeout: 60_000,
    expected: { status: null, error: { code: 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER' } },
  },
])('a probe of a program that $name', async ({ script, timeout = 700, expected }) => {
  expect(await runProbe('/bin/sh', ['-c', script], { timeout })).toMatchObject(expected)
})

test('a probe that hangs goes with all that it started', async () => {
  const { at } = programsIn({})
  // The path of `child` is never opened; it is only an argument by which the inner shell can be
  // recognised in the process table. The trailing `:` keeps that shell alive beside its `sleep`,
  // and `wait` keeps the outer one.
  const probe = runProbe('/bin/sh', ['-c', `sh -c 'sleep 600; :' ${at('child')} & wait`], {
    timeout: 200,
    detached: true,
  })
  expect(await probe).toMatchObject({ status: null })
  // The probe answers before its group has ended, so the table has to be polled.
  await expect.poll(async () => (await readProcessTable()).filter(({ args }) => args.includes(at('child')))).toEqual([])
  // A command that can't be started resolves with an error too; the promise does not reject.
  expect(await runProbe('/no/such', [])).toMatchObject({ status: null, error: { code: 'ENOENT' } })
})

// The script is its own lock: `$0` is the path `lock`, into which it writes its process id. The
// first trap removes that file on a hang-up. The second is empty, which makes the shell ignore the
// signal, so only the forced end after 5 seconds stops it and the file remains.
test.each([
  { name: 'tidies up', onHangUp: 'rm "$0"; exit', isLeft: false },
  { name: 'does not listen', onHangUp: '', isLeft: true },
])('a probe that hangs and $name is ended', async ({ onHangUp, isLeft }) => {
  const { at } = programsIn({})
  const script = `trap '${onHangUp}' HUP; echo $$ | tee "$0" >"$0.pid"; while :; do sleep 0.1; done`
  // Enough for a shell to begin on a busy machine.
  await runProbe('/bin/sh', ['-c', script, at('lock')], { timeout: 3_000, detached: true })
  // The id is read from the second file because `lock` may be gone by now.
  const pid = Number(readFileSync(at('lock.pid'), 'utf8'))
  // Signal 0 sends nothing and only tells whether the process exists. Ten seconds leave room for
  // the 5 seconds of grace before the forced end.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'), 10_000)
  expect(existsSync(at('lock'))).toBe(isLeft)
})

test('a program is asked for its version once, and again when it is another or could not tell', async () => {
  const { at } = programsIn({ tool: '#!/bin/sh\necho x >>"$0.log"; cat "$0.answer"\n', 'tool.answer': 'none' })
  const versions = createProgramVersions()
  const ask = () => versions.probeProgramVersion(at('tool'))
  // Each run appends `x` and a line break, two characters, so half the length of the log is the
  // number of runs.
  const countRuns = () => readFileSync(at('tool.log'), 'utf8').length / 2
  expect(await ask()).toBeNull()
  // This leaves the file of `tool` itself untouched. It is asked again only because an answer
  // without a version is not remembered.
  writeFileSync(at('tool.answer'), 'tool v1.2.3-beta.1 (abc)')
  expect(await Promise.all([ask(), ask()])).toEqual(['1.2.3-beta.1', '1.2.3-beta.1'])
  await ask()
  // One run gave null and one was shared by the two simultaneous calls; the third call was
  // answered from memory.
  expect(countRuns()).toBe(2)
  // A new modification time alone makes it another file, though its content is the same.
  utimesSync(at('tool'), 1, 1)
  await ask()
  expect(countRuns()).toBe(3)
  // No answer can be as young as -1 ms, so this limit forces a new run.
  expect(await versions.probeProgramVersion(at('tool'), { maxAgeMs: -1 })).toBe('1.2.3-beta.1')
  expect(countRuns()).toBe(4)
  expect(await versions.probeProgramVersion(at('gone'))).toBeNull()
})

test('a script is asked for its version with the interpreter beside it', async () => {
  const { at } = programsIn({
    'bin/tool': '#!/usr/bin/env tool-runtime\n',
    'bin/tool-runtime': '#!/bin/sh\necho 1.2.3\n',
  })
  expect(await createProgramVersions().probeProgramVersion(at('bin/tool'))).toBe('1.2.3')
})

test.each([
  ['2.1.0', '2.1.0'],
  ['codex-cli 0.42.0\n', '0.42.0'],
  ['tool version 10', null],
  ['built 2024.10.02-abc+d', '2024.10.02-abc+d'],
])('the version in %j', (stdout, expected) => {
  // A lone number such as `10` is no version, as at least one dot is needed. A suffix after `-` or
  // `+` belongs to the version.
  expect(parseVersion({ stdout, exitCode: 0 })).toBe(expected)
})

test('files that are no programs are started by what runs them', async () => {
  const { at } = programsIn({ 'agent.mjs': 'console.log(process.argv[2])' })
  expect(await runAgentProgram(at('agent.mjs'), ['hello'])).toMatchObject({ stdout: 'hello\n', exitCode: 0 })
  const windows = { platform: 'win32', env: {} } as const
  expect(scriptStart('C:\\a b\\x.cmd', ['--acp'], windows)).toEqual({
    command: 'cmd.exe',
    args: ['/d', '/c', 'call', 'C:\\a b\\x.cmd', '--acp'],
  })
  // With `/s`, cmd strips the outermost pair of quotes and runs the rest as it stands, so the path
  // keeps its own quotes.
  expect(commandFileStart('C:\\a b\\x.cmd', ['mcp', 'list'], { ComSpec: 'C:\\cmd.exe' })).toEqual({
    command: 'C:\\cmd.exe',
    args: ['/d', '/s', '/c', '""C:\\a b\\x.cmd" mcp list"'],
  })
  // Arguments that cmd would interpret or split are refused and not escaped.
  for (const arg of ['a&calc', '"x', '%PATH%', 'two words'])
    expect(() => commandFileStart('x.cmd', [arg], {})).toThrow('cannot be passed')
})

test.each([
  ['"%~dp0\\node_modules\\x\\cli.js" %*', 'C:\\npm\\node_modules\\x\\cli.js'],
  ['@SETLOCAL\r\n"%_prog%"  "%dp0%\\..\\x\\bin.mjs" %*\r\n', 'C:\\x\\bin.mjs'],
  ['@"D:\\tools\\x.exe"   %*', 'D:\\tools\\x.exe'],
  ['"%~dp0\\x.exe" --fixed', null],
])('the command file %j runs %s', (text, expected) => {
  // Both spellings of the command file's own folder stand for `C:\npm`, so `..\x` leads to `C:\x`.
  // A file that adds an argument of its own gives null, because running its program directly would
  // lose `--fixed`.
  expect(parseCmdShim(text, 'C:\\npm')).toBe(expected)
})

test('installers put programs in these folders', () => {
  expect(knownInstallFolders({ platform: 'darwin', home: '/me', env: {} })).toEqual([
    '/me/.npm-global/bin',
    '/me/.local/bin',
    '/me/.grok/bin',
    '/me/.pi/agent/bin',
    '/me/.bun/bin',
    '/me/.volta/bin',
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/me/.fnm/aliases/default/bin',
  ])
  const onWindows = knownInstallFolders({ platform: 'win32', home: 'C:\\Me', env: { APPDATA: 'D:\\Roaming' } })
  expect(onWindows).toHaveLength(15)
  // The four folders in the home come before this slice and the five in the local application data
  // after it, 15 in all.
  expect(onWindows.slice(4, 10)).toEqual([
    'D:\\Roaming\\npm',
    'C:\\Me\\.volta\\bin',
    'C:\\Me\\AppData\\Local\\Volta\\bin',
    'C:\\Me\\scoop\\shims',
    'C:\\ProgramData\\chocolatey\\bin',
    'C:\\Me\\.bun\\bin',
  ])
})

test('copies that other applications bring are found, the newest first', () => {
  const { folder, at } = programsIn({
    '.nvm/versions/node/v18.1.0/bin/node': '',
    '.nvm/versions/node/v9.0.0/bin/node': '',
    'claude-code/1.9.0/claude': '',
    'claude-code/1.10.0/claude': '',
    'claude-code/1.10.0/.verified': '',
    'claude-code/1.9.1/arm64/claude': '',
    'claude-code/latest/claude': '',
    'Codex.app/Contents/Resources/codex-cli/codex-package.json': '{"entrypoint":"lib/codex"}',
    'Codex.app/Contents/Resources/codex-cli/lib/codex': '',
    'Codex.app/Contents/Resources/codex': '',
    'Evil.app/Contents/Resources/codex-cli/codex-package.json':
      '{"entrypoint":"../../../../claude-code/latest/claude"}',
  })
  expect(nvmFolders({ platform: 'linux', home: folder.path })).toEqual(
    ['v9.0.0', 'v18.1.0'].map((version) => at(`.nvm/versions/node/${version}/bin`)),
  )
  const copies = (needsMarker: boolean) =>
    claudeCodeApplicationCopies([folder.path], { program: 'claude', needsMarker }).map(({ version }) => version)
  // Versions compare by number, so 1.10.0 precedes 1.9.1; `latest` does not look like a version
  // and is left out.
  expect(copies(false)).toEqual(['1.10.0', '1.9.1', '1.9.0'])
  // 1.9.0 drops out for want of `.verified`, while 1.9.1 stays without one because its program is
  // nested in `arm64`.
  expect(copies(true)).toEqual(['1.10.0', '1.9.1'])
  const places = { applications: folder.path, home: '/nobody' }
  expect(codexInApplication('Codex', places)).toEqual(
    ['codex-cli/lib/codex', 'codex'].map((path) => at(`Codex.app/Contents/Resources/${path}`)),
  )
  // Four steps up from `codex-cli` lead to the temporary folder, so the named file does exist. The
  // result is empty because the path climbs out, not because nothing is there.
  expect(codexInApplication('Evil', places)).toEqual([])
})
