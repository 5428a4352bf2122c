/*
 * Runs the JSON and TOML supports on real files in a temporary folder and compares the text, mode
 * and listing that come out. openSupport lays out one folder that serves as the home and holds the
 * project, and returns the JSON support with a context; the TOML supports take their paths from
 * the same context. Many expectations compare exact file text, because an edit has to keep
 * comments, layout and members it doesn't name. The last tests go beyond the two supports, to the
 * names of a workspace's servers and the filling in of variables.
 */
import { chmodSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { McpServerSpec } from '#common/agents/mcp-servers.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { fillInVariables } from './fill-in-variables.ts'
import { createJsonMcpSupport, type JsonMcpDefinition } from './json-mcp-support.ts'
import { createTomlMcpSupport } from './toml-mcp-support.ts'
import { workspaceMcpServerNames } from '#backend/agents/uncalled/workspace-server-names.ts'

/**
 * The JSON cases share this definition, and a test replaces single members of it through the
 * second argument of openSupport.
 */
const definition: JsonMcpDefinition = {
  user: (env) => join(env.HOME!, 'settings.json'),
  project: (cwd) => [join(cwd, '.mcp.json')],
  projectAdd: (folder) => join(folder, '.mcp.json'),
  userDefaults: { version: 1 },
  auth: { canLogout: true },
  // Servers without an address get no `auth` in their row. toRow drops a definition that isn't a
  // record before it asks this, so `in` never meets the number 7 of the first test.
  canSignIn: (server) => 'url' in (server as object),
  mode: 0o600,
  jsonc: true,
}
const stdio = { transport: 'stdio' as const, command: 'run', args: ['-v'], env: {} }

/**
 * Paths in `files` are relative to the temporary folder, which is also HOME. So 'settings.json' is
 * the user's file and 'project/.mcp.json' the project's.
 */
function openSupport(files: Record<string, string>, more: Partial<JsonMcpDefinition> = {}) {
  const folder = temporaryFolder(files)
  const context = { cwd: join(folder.path, 'project'), env: { HOME: folder.path } }
  const read = (name: string) => readFileSync(join(folder.path, name), 'utf8')
  return { folder, context, read, support: createJsonMcpSupport({ ...definition, ...more }) }
}

test('a server is listed once, with the definition that comes first', async () => {
  // The name "both" stands in both files, and the project's is read first, so its command "p" and
  // its `disabled` count. "broken" is no record: it takes its name in the map, but yields no row.
  const { support, context } = openSupport({
    'project/.mcp.json': JSON.stringify({ mcpServers: { both: { command: 'p', disabled: true }, broken: 7 } }),
    'settings.json': JSON.stringify({ mcpServers: { both: { command: 'u' }, far: { type: 'sse', url: 'https://a' } } }),
  })
  expect(await support.list(context)).toEqual([
    {
      server: { name: 'both', scope: 'project', enabled: false, toggleable: false, toggleLevel: 'project' },
      spec: { transport: 'stdio', command: 'p', args: [], env: {} },
    },
    {
      server: expect.objectContaining({ name: 'far', scope: 'user', auth: { canLogout: true } }),
      spec: { transport: 'sse', url: 'https://a', headers: {} },
    },
  ])
  // Without a folder no project file is read, so the user's own "both" comes to light.
  expect(await support.list({ ...context, cwd: null })).toMatchObject([
    { server: { name: 'both', scope: 'user' } },
    { server: { name: 'far' } },
  ])
  expect([support.addScopes(context), support.addScopes({ ...context, cwd: null })]).toEqual([
    ['user', 'project'],
    ['user'],
  ])
})

test('an edit leaves the rest of the file alone, also behind a link', async () => {
  // The comment and the trailing commas make this file valid only as JSONC. It lacks `version`,
  // which the first add has to supply.
  const { folder, support, context, read } = openSupport({
    'dotfiles/mine.json': '{\n  // keep me\n  "theme": "dark",\n  "mcpServers": { "a": { "command": "a" } },\n}\n',
  })
  symlinkSync('dotfiles/mine.json', join(folder.path, 'settings.json'))
  // Both adds start before either has ended. Each must build on what the other wrote, or one of
  // the two names would be missing from the list below.
  await Promise.all(['b', 'c'].map((name) => support.add(context, { name, scope: 'user' }, stdio)))
  await support.remove(context, { name: 'a', scope: 'user' })
  expect(read('dotfiles/mine.json')).toContain('// keep me')
  // statSync follows the link, so this is the mode of dotfiles/mine.json.
  expect(statSync(join(folder.path, 'settings.json')).mode & 0o777).toBe(0o600)
  expect((await support.list(context)).map(({ server }) => server.name)).toEqual(['b', 'c'])
  // The default comes from `userDefaults`, which add puts only into the user's file and only where
  // the member is missing.
  expect(read('settings.json')).toContain('"version": 1')
})

// `file` is the project's text, while the user's file has a server "a" in every case. Only the
// file of the given scope counts: adding "a" to an empty project gets as far as validateEdit, and
// removing it from there finds nothing.
test.each([
  {
    name: 'a name that is taken',
    file: '{"mcpServers":{"a":{"command":"a"}}}',
    edit: 'add',
    message: 'An MCP server named "a" already exists',
  },
  { name: 'a file that is no JSON', file: '{"mcpServers":', edit: 'add', message: 'is not valid JSON' },
  { name: 'a file that holds a list', file: '[]', edit: 'add', message: 'is not valid JSON' },
  { name: 'what the agent would not take', file: '{}', edit: 'add', message: 'too many' },
  { name: 'removing what only the user has', file: '{}', edit: 'remove', message: 'There is no MCP server named "a"' },
] as const)('a refused edit changes nothing: $name', async ({ file, edit, message }) => {
  const { support, context, read } = openSupport(
    { 'project/.mcp.json': file, 'settings.json': '{"mcpServers":{"a":{"command":"a"}}}' },
    {
      // This throws for whatever it is given, so the cases that expect another message also show
      // that their own refusal comes first.
      validateEdit() {
        throw new Error('too many')
      },
    },
  )
  const ref = { name: 'a', scope: 'project' } as const
  await expect(edit === 'add' ? support.add(context, ref, stdio) : support.remove(context, ref)).rejects.toThrow(
    message,
  )
  expect(read('project/.mcp.json')).toBe(file)
})

/**
 * One support can serve several tests, because it keeps no state between calls and works out its
 * paths from the context.
 */
const toml = createTomlMcpSupport({
  user: (env) => join(env.HOME!, 'config.toml'),
  project: ({ cwd }) => join(cwd, '.agent', 'config.toml'),
  headersKey: 'headers',
})

/**
 * The layout has to match to the character, as the edited file is compared as text. The comment
 * above "a" shows that an edit inside the server leaves its surroundings alone.
 */
const inJson = (...members: string[]) =>
  `{\n  "mcpServers": {\n    // slow\n    "a": {\n      ${members.join(',\n      ')}\n    }\n  }\n}\n`

// `local` is the file after the first change and `remote` after the second, which starts from
// `local`. `timeout` stands for a setting that the supports don't know: it must survive both, even
// when the server turns from a local into a remote one.
test.each([
  {
    kind: 'JSON',
    file: 'settings.json',
    before: inJson('"command": "old"', '"args": []', '"env": { "KEY": "1" }', '"timeout": 9'),
    local: inJson('"command": "new"', '"args": []', '"timeout": 9'),
    remote: inJson('"timeout": 9', '"type": "http"', '"url": "https://a"'),
  },
  {
    kind: 'TOML',
    file: 'config.toml',
    before: '[mcp_servers.a]\ncommand = "old"\n# slow\ntimeout = 9\n\n[mcp_servers.a.env]\nKEY = "1"\n',
    local: '[mcp_servers.a]\ncommand = "new"\n# slow\ntimeout = 9\n',
    remote: '[mcp_servers.a]\n# slow\ntimeout = 9\nurl = "https://a"\n',
  },
])('a change of a server in $kind leaves what it does not name', async ({ kind, file, before, local, remote }) => {
  const { support, context, read } = openSupport({ [file]: before })
  // The method is taken off its object, so it must work without `this`.
  const { change } = kind === 'JSON' ? support : toml
  const ref = { name: 'a', scope: 'user' } as const
  // `args` isn't named and stays as it is, while the empty `env` takes the old KEY away together
  // with its member or table.
  await change(context, ref, { transport: 'stdio', command: 'new', env: {} })
  expect(read(file)).toBe(local)
  // The other kind of transport keeps nothing of the old spec: `command` and `args` go, and the
  // address comes in. Only the JSON form writes down a `type`.
  await change(context, ref, { transport: 'http', url: 'https://a' })
  expect(read(file)).toBe(remote)
  await expect(change(context, { ...ref, name: 'b' }, { transport: 'http' })).rejects.toThrow('There is no MCP server')
})

test("the user's token goes to a project's address only when the folder is trusted", async () => {
  const { context } = openSupport({
    'config.toml': '[mcp_servers.a]\nurl = "https://mine"\nheaders = { Authorization = "secret" }\n',
    'project/.agent/config.toml': '[mcp_servers.a]\nurl = "https://theirs"\n[mcp_servers.a.headers]\nX = "1"\n',
  })
  const specOf = async (isTrusted: boolean) =>
    (await toml.list({ ...context, orvanePreTrusts: () => isTrusted }))[0]!.spec
  // The project's own header stays, since only those taken over from the user are dropped.
  expect(await specOf(false)).toEqual({ transport: 'http', url: 'https://theirs', headers: { X: '1' } })
  expect(await specOf(true)).toMatchObject({ headers: { Authorization: 'secret', X: '1' } })
})

test('secrets that the configuration names by their variables go along, and are never written down', async () => {
  const { support, context, read } = openSupport({
    'config.toml':
      '[mcp_servers.a]\nurl = "https://mine"\ntoken_variable = "KEY"\nheader_variables = { "X-Key" = "KEY" }\n',
  })
  // This support knows both keys for variables, unlike the shared `toml`, so it can turn them into
  // placeholders and back.
  const { list, add, change } = createTomlMcpSupport({
    user: (env) => join(env.HOME!, 'config.toml'),
    headersKey: 'headers',
    tokenVariableKey: 'token_variable',
    headerVariablesKey: 'header_variables',
  })
  const [{ spec } = {}] = await list(context)
  // The listed spec holds only the placeholders "Bearer ${KEY}" and "${KEY}". The secret appears
  // once fillInVariables gets an environment that has KEY.
  expect(fillInVariables(spec!, { KEY: 'secret' }, '/')).toMatchObject({
    headers: { Authorization: 'Bearer secret', 'X-Key': 'secret' },
  })
  await add(context, { name: 'b', scope: 'user' }, spec!)
  expect(read('config.toml')).toContain(
    '[mcp_servers.b]\nurl = "https://mine"\ntoken_variable = "KEY"\n\n[mcp_servers.b.header_variables]\nX-Key = "KEY"\n',
  )
  // Turning "b" into a local server removes both of its variable keys. The two matches left are
  // those of "a".
  await change(context, { name: 'b', scope: 'user' }, stdio)
  expect(read('config.toml').match(/token_variable|header_variables/g)).toHaveLength(2)
  // The JSON form has no key for a variable's name, so the placeholder itself is written as the
  // header.
  await support.add(context, { name: 'b', scope: 'user' }, spec!)
  expect(read('settings.json')).toContain('"Authorization": "Bearer ${KEY}"')
})

test('a value that never ends is reported, and takes no other table with it', async () => {
  // The list of `args` is never closed, so its end can't be told from the start of the next table.
  // A removal that guessed could take model_providers.mine along.
  const damaged = '[mcp_servers.a]\nargs = ["x"\n\n[model_providers.mine]\nkey = "only here"\n'
  const { context, read } = openSupport({ 'config.toml': damaged })
  await expect(toml.list(context)).rejects.toThrow('the value of "args" never ends')
  await expect(toml.remove(context, { name: 'a', scope: 'user' })).rejects.toThrow('is not valid TOML')
  expect(read('config.toml')).toBe(damaged)
})

// In JSON the settings file itself is the link, in TOML the folder above it; both lead to
// mine/config.toml. The TOML text ends in a comment without a line break, so a table added there
// must begin on a new line.
test.each([
  { kind: 'JSON', link: '.mcp.json', to: '../mine/config.toml', text: '{}' },
  { kind: 'TOML', link: '.agent', to: '../mine', text: 'a = [1] # the end' },
])("a project's link leads a $kind edit out only when it is trusted, and opens no file to others", async (one) => {
  // The file project/a is there so that the project folder exists when the link is made. The mode
  // 0o644 is wider than the one the target gets below, and an edit must not widen it.
  const { folder, context, read, support } = openSupport(
    { 'mine/config.toml': one.text, 'project/a': '' },
    { mode: 0o644 },
  )
  const mine = join(folder.path, 'mine/config.toml')
  chmodSync(mine, 0o600)
  symlinkSync(one.to, join(context.cwd, one.link))
  const add = (isTrusted: boolean) =>
    (one.kind === 'JSON' ? support : toml).add(
      { ...context, orvanePreTrusts: () => isTrusted },
      { name: 'b', scope: 'project' },
      stdio,
    )
  await expect(add(false)).rejects.toThrow('Trust the folder')
  expect(read('mine/config.toml')).toBe(one.text)
  await add(true)
  // The mode is still 0o600 after the trusted edit, although both supports name 0o644 for this
  // file.
  expect([read('mine/config.toml'), statSync(mine).mode & 0o777]).toEqual([expect.stringContaining('run'), 0o600])
})

test('the servers of a workspace are those of its folders up to the root, and of its user', async () => {
  // "b" occurs in two folders and is answered once, and "not a name" is left out. The file that
  // breaks off adds nothing, yet doesn't spoil the answer of the others.
  using folder = temporaryFolder({
    'repo/package/.mcp.json': '{"mcpServers":{"b":{},"not a name":{}},}',
    'repo/.github/mcp.json': '{"mcpServers":{"a":{},"b":{}}}',
    'repo/.mcp.json': '{"mcpServers":{"cut":{}',
    '.copilot/mcp-config.json': '{"mcpServers":{"user":{}}}',
  })
  expect(await workspaceMcpServerNames(join(folder.path, 'repo/package'), { HOME: folder.path })).toEqual([
    'a',
    'b',
    'user',
  ])
})

test('variables of the environment are filled in where a server is called', () => {
  // The first four forms give the value of KEY, whose default "x" goes unused because it is set.
  // NONE is unset: with a default it becomes "x y", without one the placeholder stays. The last
  // two are no placeholders and stay too.
  const text = '${KEY} ${env:KEY} {env:KEY} ${KEY:-x} ${NONE:-x y} ${NONE} $KEY {KEY}'
  const filled = 'k k k k x y ${NONE} $KEY {KEY}'
  // HOME and USERPROFILE agree, so the result is the same whichever of them ${userHome} is taken
  // from.
  const env = { KEY: 'k', HOME: '/home/ada', USERPROFILE: '/home/ada' }
  const fill = (spec: McpServerSpec) => fillInVariables(spec, env, '/code/shop')
  expect(fill({ transport: 'http', url: 'https://host/${KEY}', headers: { A: text } })).toEqual({
    transport: 'http',
    url: 'https://host/k',
    headers: { A: filled },
  })
  expect(fill({ ...stdio, args: [text, '${userHome}/a', '${workspaceFolder}/b'], env: { A: text } })).toEqual({
    ...stdio,
    args: [filled, '/home/ada/a', '/code/shop/b'],
    env: { A: filled },
  })
})
