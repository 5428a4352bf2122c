import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { killProcessTree } from './kill.ts'
import { createProcessTreeLister } from './process-tree.ts'
import type { ProcessTreeRequest } from './process-tree.ts'
import { interpreterArguments, joinWindowsArguments, splitWindowsCommandLine } from './windows-command-line.ts'

const request: ProcessTreeRequest = {
  rootPid: 10,
  adapterId: 'claude',
  mcpServers: [],
  readOrbiterProcesses: async () => null,
}

/** Lines of "pid ppid pgid stat args". */
function table(...lines: string[]) {
  return lines.map((line) => {
    const [pid, ppid, pgid, stat = '', ...args] = line.split(' ')
    return { pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), stat, args: args.join(' ') }
  })
}

const running = (what: string) => ({ clear: false, reason: `${what} is running under the agent` })
const npx = { command: 'npx', args: ['-y', '@acme/files', '/repo'] }

test.each([
  { name: 'an agent alone', rows: ['10 1 10 S claude'], expected: { clear: true } },
  {
    name: 'MCP servers with all that they run',
    rows: [
      '10 1 10 S claude',
      '11 10 10 S npm exec @acme/files /repo',
      '12 11 10 S sh -c files /repo',
      '13 10 10 S node /usr/bin/npx -y @acme/files /repo',
      '14 10 10 S python3 /opt/tools/notes.py --db x',
      '15 10 10 S /opt/My Tools/search serve',
      '16 10 10 S npm exec @acme/browser@latest --headless -p 80',
      '17 10 10 S npm exec find --all',
    ],
    mcpServers: [
      npx,
      { command: 'npx', args: ['@acme/browser@latest', '--headless', '-p', '80'] },
      { command: 'npx', args: ['-y', '-p', '@acme/find', 'find', '--all'] },
      { command: 'notes.py', args: ['--db', 'x'] },
      { command: '/opt/My Tools/search', args: ['serve'] },
    ],
    expected: { clear: true },
  },
  {
    name: 'a command that only mentions an MCP server',
    rows: ['10 1 10 S claude', '11 10 10 S tail -f logs/notes'],
    mcpServers: [{ command: 'notes' }],
    expected: running('tail (pid 11)'),
  },
  {
    name: 'a build reports the tool, not the shell before it or the compiler below it',
    rows: ['10 1 10 S claude', '11 10 11 S -zsh -c make', '12 11 11 S make all', '13 12 11 R cc x.c'],
    expected: running('make (pid 12)'),
  },
  { name: 'a shell at its prompt', rows: ['10 1 10 S claude', '11 10 11 S -zsh'], expected: running('zsh (pid 11)') },
  { name: 'a zombie', rows: ['10 1 10 S claude', '11 10 10 Z [make]'], expected: { clear: true } },
  {
    name: 'a terminal whose shell runs the agent',
    rows: ['10 1 10 S /bin/zsh -il', '11 10 11 S claude'],
    expected: { clear: true },
  },
  {
    name: 'a host process is passed, what it runs is not',
    rows: ['10 1 10 S node /bin/codex', '11 10 10 S /Users/x/Application Support/bin/codex app', '12 11 12 S make'],
    hostProcesses: [{ name: 'codex', args: ['app'] }],
    expected: running('make (pid 12)'),
  },
  {
    name: 'our own helpers',
    rows: [
      '10 1 10 S claude',
      "11 10 10 S sh -c node '/data/relay/hook-relay.js' statusline-forwarder",
      '12 11 10 S node /data/relay/hook-relay.js inbox-wait',
      '13 10 10 S node /opt/orvane/mcp-proxy.js --url x',
    ],
    expected: { clear: true },
  },
  {
    name: 'a process left behind in the group that the agent leads',
    rows: ['10 1 10 S claude', '11 1 10 S python3 -m http.server', '12 1 12 S unrelated'],
    expected: running('python3 (pid 11)'),
  },
  {
    name: 'another process in a group that the agent does not lead',
    rows: ['10 1 9 S claude', '11 1 9 S python3 -m http.server'],
    expected: { clear: true },
  },
  {
    name: 'no agent process',
    rows: ['11 1 9 S claude'],
    expected: { clear: false, reason: 'the agent process (pid 10) is not in the process table' },
  },
])('$name: $expected', async ({ rows, expected, name: _name, ...own }) => {
  const check = createProcessTreeLister({
    platform: 'darwin',
    flatpak: false,
    readProcessTable: async () => table(...rows),
  })
  expect(await check({ ...request, ...own })).toEqual(expected)
})

test.each([
  {
    name: 'an Orbiter without an agent',
    rows: ['10 1 10 S /x/My Data/orvane-orbiter'],
    expected: running('My (pid 10)'),
  },
  {
    name: 'an idle agent',
    rows: ['10 1 10 S /x/My Data/x/orvane-orbiter', '11 10 11 S claude'],
    expected: { clear: true },
  },
  {
    name: 'an idle agent behind its launcher',
    rows: ['10 1 10 S orvane-orbiter', '11 10 11 S npm exec agent', '12 11 11 S node agent'],
    expected: { clear: true },
  },
  {
    name: 'a process that left the tree and its group',
    rows: ['10 1 10 S orvane-orbiter', '11 10 11 S claude', '20 1 20 S server'],
    expected: running('server (pid 20)'),
  },
])("the Orbiter's own list: $name", async ({ rows, expected }) => {
  const check = createProcessTreeLister({ platform: 'linux', flatpak: false })
  const readOrbiterProcesses = async () => ({ rootPid: 10, processes: table(...rows) })
  expect(await check({ ...request, rootPid: 1, readOrbiterProcesses })).toEqual(expected)
})

test('on Windows, console hosts do not count and letter case does not matter', async () => {
  const check = createProcessTreeLister({ platform: 'win32', flatpak: false })
  const processes = table(
    '10 1 0 - "C:\\Program Files\\claude.exe" chat',
    '11 10 0 - \\??\\C:\\Windows\\system32\\ConHost.exe 0x4',
    '12 10 0 - C:\\Tools\\Files.EXE --Root C:\\Repo',
  )
  const own = { readOrbiterProcesses: async () => ({ rootPid: 10, processes }) }
  const mcpServers = [{ command: 'c:\\tools\\files.exe', args: ['--root', 'c:\\repo'] }]
  expect(await check({ ...request, ...own, mcpServers })).toEqual({ clear: true })
  expect(await check({ ...request, ...own })).toEqual(running('Files.EXE (pid 12)'))
  expect(await check(request)).toEqual({ clear: false, reason: 'processes cannot be listed on win32' })
})

test('doubt is not clear, but a chat session in a sandbox is let go', async () => {
  const sandboxed = createProcessTreeLister({ flatpak: true })
  expect(await sandboxed({ ...request, clearUnderFlatpak: true })).toEqual({ clear: true })
  expect(await sandboxed(request)).toMatchObject({
    reason: "the Flatpak sandbox cannot see the agent's host processes",
  })

  const blind = createProcessTreeLister({ platform: 'linux', flatpak: false, readProcessTable: () => Promise.reject() })
  const readOrbiterProcesses = () => Promise.reject(new Error('gone'))
  expect(await blind({ ...request, readOrbiterProcesses })).toMatchObject({
    reason: 'the process table could not be read',
  })
  const { rootPid: _, ...rootless } = request
  expect(await blind(rootless)).toMatchObject({ reason: 'the agent process id is unknown' })
})

test('a real agent with a running command is not idle, and is once that has ended', async () => {
  const script = `require('child_process').spawn('sleep', ['30']).on('exit', () => console.log('idle')); setInterval(() => {}, 1000); console.log('busy')`
  const agent = spawn(process.execPath, ['-e', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  try {
    const rootPid = agent.pid!
    const check = createProcessTreeLister({ flatpak: false })
    await once(agent.stdout, 'data')
    const verdict = await check({ ...request, rootPid })
    expect(verdict).toMatchObject({ reason: expect.stringMatching(/^sleep \(pid \d+\) is running under the agent$/) })
    process.kill(Number(/\d+/.exec('reason' in verdict ? verdict.reason : '')?.[0]))
    await once(agent.stdout, 'data')
    expect(await check({ ...request, rootPid })).toEqual({ clear: true })
  } finally {
    killProcessTree(agent, 'SIGKILL')
  }
})

test.each([
  [String.raw`"C:\Program Files\a.exe" "x y" a\"b`, [String.raw`C:\Program Files\a.exe`, 'x y', 'a"b']],
  [String.raw`a.exe "c:\dir\\" d\e "say ""hi"""`, ['a.exe', 'c:\\dir\\', String.raw`d\e`, 'say "hi"']],
  [String.raw`  a  b\\\"c "" `, ['a', String.raw`b\"c`, '']],
  ['\t ', []],
])('a Windows command line %s splits into %j', (line, argv) => {
  expect(splitWindowsCommandLine(line)).toEqual(argv)
})

test('arguments for Windows arrive as they were, and a command reaches the interpreter as it was written', () => {
  const args = [
    '"Save" belongs after "Cancel"',
    'c:\\a b\\',
    String.raw`d\e\"f`,
    '',
    '{"a":1}',
    '--plain',
    'two\nlines',
  ]
  expect(splitWindowsCommandLine(`a.exe ${joinWindowsArguments(args)}`)).toEqual(['a.exe', ...args])
  const command = 'npm test -- --name "a b"\r\n"C:\\Program Files\\x.exe"\n'
  expect(joinWindowsArguments(interpreterArguments(command))).toBe(
    String.raw`/d /s /c "npm test -- --name "a b" & "C:\Program Files\x.exe""`,
  )
})
