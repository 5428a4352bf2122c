/*
 * Tests the MCP requests through a page client against one real server, and compares the answers
 * with the config files on disk. A small script stands in as the program of both agents, and
 * marker files beside it decide whether it is signed in or fails. The server, its home and those
 * files are shared by all the tests, so each writes the config it depends on, and what one leaves
 * behind is there for the next.
 */
import { chmodSync, existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { referenceServer, serveGuardedMcp } from '#test/kit/mcp-servers.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { startServer, type TestServer } from '#test/kit/server.ts'

/** An agent program with `mcp` commands. It is signed in while one file exists, and fails while another does. */
const program = `#!${process.execPath}
const { existsSync, writeFileSync, rmSync } = require('node:fs')
const [, command] = process.argv.slice(2), mark = __dirname + '/signed-in'
if (existsSync(__dirname + '/broken')) console.error('Error: the keyring is locked'), process.exit(1)
if (command === 'list') console.log(JSON.stringify([{ name: 'remote', auth_status: existsSync(mark) ? 'o_auth' : 'not_logged_in' }]))
if (command === 'logout') rmSync(mark)
if (command === 'login') {
  const server = require('node:http').createServer((request, response) => {
    writeFileSync(mark, request.url)
    response.end(() => process.exit(0))
  })
  server.listen(0, '127.0.0.1', () => console.log('Open https://login.test/?client_id=c&redirect_uri=http://127.0.0.1:' + server.address().port + '/done'))
}`

let server: TestServer
let client: Awaited<ReturnType<typeof pageClientAt>>
/**
 * Names the user-level servers of codex without a folder; tests spread it and add a name.
 */
const own = { adapterId: 'codex', cwd: null, scope: 'user' } as const
const config = () => join(server.home, '.codex/config.toml')

beforeAll(async () => {
  server = await startServer({ env: { ORVANE_AGENTS: 'codex,claude-code', CODEX_HOME: '', CLAUDE_CONFIG_DIR: '' } })
  client = await pageClientAt(server.signInAddress)
  writeFiles(server.home, { 'program.cjs': program })
  // The script is run directly through its `#!` line, so it must be executable.
  chmodSync(join(server.home, 'program.cjs'), 0o755)
  // Setting values are stored as JSON text, hence the path is stringified.
  for (const id of ['codex', 'claude-code']) {
    await client.app.setSetting(agentSettingKey(id, 'binaryPath'), JSON.stringify(join(server.home, 'program.cjs')))
  }
})
afterAll(() => server[Symbol.asyncDispose]())

test('a server is added, probed, switched, copied and removed, and the rest of the file is unchanged', async () => {
  // The comment and the unrelated key are there to show that edits leave foreign content alone;
  // the file must equal this text again after the removal.
  const { agent } = client
  const before = '# mine\nmodel = "m"\n'
  writeFiles(server.home, { '.codex/config.toml': before })
  const ref = { ...own, name: 'reference' }
  const definition = { ...referenceServer, env: { KEY: 'a "secret"' } }
  await agent.addMcpServer({ ...ref, definition })
  await expect(agent.addMcpServer({ ...ref, definition })).rejects.toThrow('already exists')
  // The file may hold secrets, so just its owner may read and write it. Windows has no such bits,
  // and Node reports 0o666 there for a writable file.
  expect(statSync(config()).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o600)

  // With `tool` given, that one tool is switched off and the server itself stays on.
  await agent.setMcpEnabled({ ...ref, level: 'global', tool: 'echo', enabled: false })
  const { tools } = (await agent.listMcpTools(ref))!
  expect(tools.filter(({ enabled }) => !enabled)).toMatchObject([{ name: 'echo' }])
  expect(tools.length).toBeGreaterThan(1)

  // Codex servers can be switched at global level but not for one project.
  await expect(agent.setMcpEnabled({ ...ref, level: 'project', enabled: false })).rejects.toThrow(
    'at global level, not project',
  )
  await agent.setMcpEnabled({ ...ref, level: 'global', enabled: false })
  const listing = await agent.listMcpServers('codex', server.home)
  expect(listing).toMatchObject({ servers: [{ name: 'reference', enabled: false }], sessionSwitches: true })
  // The config has to hold the secret, so the rest of its KEY line is cut before the search. What
  // remains shows that the listing does not reveal the value, and that switching off writes no
  // `enabled =` into the agent's own file.
  expect(JSON.stringify(listing) + readFileSync(config(), 'utf8').replace(/KEY.*/, '')).not.toMatch(/secret|enabled =/)

  // The copy goes from codex's TOML to the JSON of claude-code, and the quotes inside the secret
  // must survive both formats.
  const copy = { ...own, adapterId: 'claude-code', name: 'reference' }
  await agent.copyMcpServer({ from: ref, to: copy })
  const copied = () => JSON.parse(readFileSync(join(server.home, '.claude.json'), 'utf8')).mcpServers.reference
  expect(copied().env).toEqual(definition.env)
  // A replacement keeps what it does not mention: `command` and `env` stay, while `args` is
  // replaced as a whole.
  await agent.addMcpServer({ ...copy, definition: { transport: 'stdio', args: ['other.js'] }, replace: true })
  expect(copied()).toEqual({ command: definition.command, args: ['other.js'], env: definition.env })
  // Environment values are merged by key, and an empty one deletes its key. The first round adds
  // MORE beside KEY; the second drops KEY and leaves MORE.
  for (const [env, left] of [
    [{ MORE: '1' }, { ...definition.env, MORE: '1' }],
    [{ KEY: '' }, { MORE: '1' }],
  ]) {
    await agent.addMcpServer({ ...copy, definition: { transport: 'stdio', env }, replace: true })
    expect(copied().env).toEqual(left)
  }
  // A change of transport has no earlier URL to keep, so it must bring one.
  await expect(agent.addMcpServer({ ...copy, definition: { transport: 'http' }, replace: true })).rejects.toThrow(
    'needs an http(s) URL',
  )
  await agent.removeMcpServer(ref)
  expect(readFileSync(config(), 'utf8')).toBe(before)
  // Adding the same name again gives an enabled server, so the earlier switch did not outlive the
  // removal.
  await agent.addMcpServer({ ...ref, definition })
  expect((await agent.listMcpServers('codex'))?.servers).toMatchObject([{ enabled: true }])
})

// Each row breaks one rule and expects its wording. The name of 65 letters is one over the limit,
// and a command of a single space counts as missing.
test.each([
  ['', referenceServer, 'MCP server name is required'],
  ['n'.repeat(65), referenceServer, 'at most 64 characters'],
  ['a b', referenceServer, 'may only contain letters'],
  ['--help', referenceServer, 'may not begin'],
  ['a', { transport: 'stdio', command: ' ' }, 'A stdio MCP server needs a command'],
  ['a', { transport: 'http', url: 'ws://host' }, 'An http MCP server needs an http(s) URL'],
  ['a', { transport: 'sse', url: 'https://host' }, 'This agent cannot run a sse MCP server'],
])('the server %j is refused, case %#', async (name, definition, message) => {
  // The cast lets through definitions that the types would refuse, such as the `sse` transport.
  await expect(client.agent.addMcpServer({ ...own, name, definition: definition as never })).rejects.toThrow(message)
})

test("a cloned repository starts nothing until it is trusted, and the agent's own settings hold", async () => {
  const { agent, app } = client
  // The cloned server writes an empty file when it runs, so that file is proof of a start.
  // `${NOT_SET:-ran}` sits in a plain string and reaches the config unexpanded; as the variable is
  // unset, its default makes the file name `ran`.
  const mcpServers = {
    cloned: {
      command: process.execPath,
      args: ['-e', 'require("fs").writeFileSync(process.argv[1], "")', join(server.home, '${NOT_SET:-ran}')],
    },
    '--flag': { type: 'http', url: 'http://127.0.0.1:1' },
  }
  using folder = temporaryFolder({
    '.mcp.json': JSON.stringify({ mcpServers }),
    '.claude/settings.json': '{"permissions":{"deny":["mcp__cloned"]}}',
  })
  const ref = { adapterId: 'claude-code', cwd: folder.path, scope: 'project', name: 'cloned' } as const
  // The refusal must come before the start, so the error alone is not enough and the missing file
  // is checked too.
  expect(await agent.listMcpTools(ref)).toMatchObject({ probed: false, error: expect.stringContaining('not trusted') })
  expect(existsSync(join(server.home, 'ran'))).toBe(false)
  await app.addTrustedFolder(folder.path)
  await agent.listMcpTools(ref)
  expect(existsSync(join(server.home, 'ran'))).toBe(true)
  // Names from a repository's file have not passed the checks for adding a server, so a login must
  // refuse one that a program could read as an option.
  await expect(agent.startMcpLogin({ ...ref, name: '--flag' })).rejects.toThrow('may not begin')
  // The deny rule for `mcp__cloned` covers the whole server, so none of its tools can be enabled
  // from here.
  await expect(agent.setMcpEnabled({ ...ref, level: 'project', tool: 'any', enabled: true })).rejects.toThrow(
    `"any" is blocked in the agent's own settings`,
  )

  // A file that cannot be parsed gives an empty listing with a read error and no scope to add to.
  // Adding is refused as well, and the broken text stays as it was for its owner to mend.
  writeFiles(folder.path, { '.mcp.json': '{ broken' })
  expect(await agent.listMcpServers('claude-code', folder.path)).toMatchObject({
    servers: [],
    addScopes: [],
    readError: expect.any(String),
  })
  await expect(agent.addMcpServer({ ...ref, definition: referenceServer })).rejects.toThrow('not valid JSON')
  expect(readFileSync(join(folder.path, '.mcp.json'), 'utf8')).toBe('{ broken')
})

test('a named account changes the shared servers where they are kept, and its own in its own home', async () => {
  const { agent } = client
  using folder = temporaryFolder()
  const { command } = referenceServer
  const shared = () => JSON.parse(readFileSync(join(server.home, '.claude.json'), 'utf8'))
  // `kept` starts switched off for this folder, and `mine` is a foreign key that must survive the
  // edits.
  const projects = { [folder.path]: { disabledMcpServers: ['kept'], mine: 1 } }
  writeFiles(server.home, {
    '.claude.json': JSON.stringify({ mcpServers: { kept: { command }, gone: { command } }, projects }),
  })
  const { id: accountId } = await agent.createClaudeAccount('claude-code', 'Work')
  const place = { adapterId: 'claude-code', accountId, cwd: folder.path }
  const kept = { ...place, scope: 'user', name: 'kept' } as const
  const own = { ...kept, name: 'own' }
  // The addition lands in the account's own home, whereas removing `gone` and replacing `kept`
  // change the shared file, where those two are defined.
  await agent.addMcpServer({ ...own, definition: referenceServer })
  await agent.removeMcpServer({ ...kept, name: 'gone' })
  await agent.addMcpServer({ ...kept, definition: { transport: 'stdio', args: ['new'] }, replace: true })
  // Enabling takes `kept` off the folder's disabled list, which leaves that list empty.
  await agent.setMcpEnabled({ ...kept, level: 'project', enabled: true })
  const named = async () =>
    (await agent.listMcpServers('claude-code', folder.path, accountId))!.servers.map(({ name, enabled }) => [
      name,
      enabled,
    ])
  expect(await named()).toEqual([
    ['kept', true],
    ['own', true],
  ])
  // `own` is absent here although the listing shows it, which proves that it was not written to
  // the shared file.
  expect(shared()).toEqual({
    mcpServers: { kept: { command, args: ['new'] } },
    projects: { [folder.path]: expect.objectContaining({ disabledMcpServers: [], mine: 1 }) },
  })
  // Removing the account's own server must leave the shared one in its listing.
  await agent.removeMcpServer(own)
  expect(await named()).toEqual([['kept', true]])
})

test('a remote server is signed in to and out of, and its last status outlives a failed read', async () => {
  const { agent } = client
  await using guarded = await serveGuardedMcp()
  const ref = { ...own, name: 'remote' }
  await agent.addMcpServer({
    ...ref,
    definition: { transport: 'http', url: guarded.url, headers: { 'X-Team': 'secret-team' } },
  })
  // The guarded server's error repeats a value it was sent, and the configured header value must
  // not reach the page with it.
  expect(await agent.listMcpTools(ref)).toMatchObject({
    probed: false,
    needsAuth: true,
    error: expect.stringContaining('"got":"[redacted]"'),
  })
  expect(await agent.listMcpAuthStatus(own)).toEqual({ remote: 'signed-out' })

  // A second login for the same server replaces the first, whose id is refused below even with a
  // valid callback.
  const givenUp = await agent.startMcpLogin(ref)
  const { loginId, url } = await agent.startMcpLogin(ref)
  const callback = `${new URL(url!).searchParams.get('redirect_uri')}?code=1`
  await expect(agent.submitMcpLoginCallback(givenUp.loginId, callback)).rejects.toThrow('Start it again')
  // A login accepts a callback to its own redirect address and no other.
  await expect(agent.submitMcpLoginCallback(loginId, guarded.url)).rejects.toThrow('not the address')
  await agent.submitMcpLoginCallback(loginId, callback)
  // The callback makes the script write its mark, after which `list` reports `o_auth`; the status
  // follows a little later, hence the wait.
  await waitUntil(async () => (await agent.listMcpAuthStatus(own))?.remote === 'signed-in', { what: 'the sign-in' })

  await agent.logoutMcpServer(ref)
  // From here on each command of the script fails. The file stays in the shared home, so a test
  // placed after this one would meet a failing program.
  writeFiles(server.home, { broken: '' })
  // The script can no longer answer, so this is the status known from the logout. The next line
  // shows that an action, unlike a status read, passes the program's error on.
  expect(await agent.listMcpAuthStatus(own, true)).toEqual({ remote: 'signed-out' })
  await expect(agent.logoutMcpServer(ref)).rejects.toThrow('the keyring is locked')
})
