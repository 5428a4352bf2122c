import { hash } from 'node:crypto'
import { renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { gunzipSync, gzipSync } from 'node:zlib'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { familyReplacements, type SupportedBuild } from './builds.ts'
import { confirmPackageFiles } from '#backend/agents/uncalled/confirm-package.ts'
import { identifyBuild, resolveProcessIdentity } from './identify-build.ts'
import { withTerminalLoader } from './launch-environment.ts'
import { noticePrefix, parseStderrNotice } from './notices.ts'
import { sanitizeObservation } from './observation.ts'

const script = `import extension from './agent.mjs.d/extensions/mcp/index.js'
/* main */
const variables = Object.keys(process.env).filter((name) => name.startsWith('ORVANE_'))
console.log(JSON.stringify({ extension, effort: 'its own', variables, options: process.env.NODE_OPTIONS }))
/* stop */`
const extension = `export default 'plain'`
const names = { settings: 's', scope: 'c', merge: 'm', stdio: 'i', remote: 'r' }
const build: SupportedBuild = {
  version: '1.2.1',
  entryFile: 'agent.mjs',
  sha256: hash('sha256', script),
  replacements: familyReplacements(
    {
      names,
      anchor: '/* main */',
      prefix: `const host = globalThis[Symbol.for('orvane.auggie')];`,
      snippet: ({ remote }) => `host.notice('managed-host-conflict', '${remote}');`,
      further: [],
    },
    { remote: 'docs' },
  ),
  effortReplacements: [{ from: `'its own'`, to: 'host.launchSelection.effort' }],
  hookReplacements: [
    { from: '/* stop */', to: `await host.hook('Stop', { conversation_id: 'c', tool_input: { secret: 1 } })` },
  ],
  prebundledMcp: {
    manifestSha256: hash('sha256', '{}'),
    sha256: hash('sha256', extension),
    replacements: [{ from: 'plain', to: 'patched' }],
  },
}
const builds = [{ ...build, version: '1.2.0', sha256: 'other' }, build]
const manifest = (bin: string) =>
  JSON.stringify({ name: '@augmentcode/auggie', version: '1.2.1', type: 'module', bin: { auggie: bin } })

function install(changes: Files = {}) {
  const folder = temporaryFolder({
    'package.json': manifest('agent.mjs'),
    'agent.mjs': script,
    'agent.mjs.d/extensions/manifest.json': '{}',
    'agent.mjs.d/extensions/mcp/index.js': extension,
    'relay.mjs': 'export const sendSealedEvent = (run, facts) => console.log(JSON.stringify([run.token, facts]))',
    ...changes,
  })
  onTestFinished(() => folder.remove())
  return { cwd: folder.path, entry: join(folder.path, 'agent.mjs') }
}

test('the loader patches a known script as it is loaded, and leaves none of its variables to it', async () => {
  const { cwd, entry } = install()
  const given = {
    HOME: cwd,
    NODE_OPTIONS: '--no-warnings',
    ORVANE_AUGGIE_LAUNCH_SELECTION_SECRET: '{"effort":"high"}',
    ORVANE_AUGGIE_REQUIRE_EXPLICIT_EFFORT: '1',
  }
  const launch = { command: process.execPath, args: [entry], cwd, env: given }
  const nativeHooks = {
    url: '',
    token: 'token',
    runId: '',
    epoch: '',
    endpointFile: '',
    relayModuleUrl: pathToFileURL(join(cwd, 'relay.mjs')).href,
  }
  let matcher: { matches(launch: ProgramLaunch): boolean } | undefined
  const prepared = { cwd, nativeHooks, hookProcessIdentity: resolveProcessIdentity(launch, builds) }
  const env = withTerminalLoader(
    given,
    createRecordingLogger().logger,
    { ...prepared, onHookProcessIdentity: (told) => (matcher = told) },
    builds,
  )
  expect([env, { ...env, HOME: '/other' }].map((one) => matcher!.matches({ ...launch, env: one }))).toEqual([
    true,
    false,
  ])

  const run = await runExecFile(process.execPath, [entry], 0, { env })
  expect(parseStderrNotice(run.stderr.trim())).toContain('host MCP server "docs" is unavailable')
  expect(
    run.stdout
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toEqual([
    { extension: 'patched', effort: 'high', variables: [], options: '--no-warnings' },
    ['token', { event: 'Stop', hookInput: { conversation_id: 'c' } }],
  ])

  writeFiles(cwd, { 'agent.mjs': `${script} ` })
  expect(await runExecFile(process.execPath, [entry], 0, { env })).toMatchObject({ exitCode: 1, stdout: '' })
})

test.each<[string, Files, Partial<SupportedBuild>?]>([
  ['one byte differs', { 'agent.mjs': `${script} ` }],
  ['a text occurs too often', {}, { replacements: [{ from: 'variables', to: '' }] }],
  ['the package runs another file', { 'package.json': manifest('relay.mjs') }],
  ['the extension differs', { 'agent.mjs.d/extensions/manifest.json': '{ }' }],
])('a build is unknown when %s', (_name, changes, row) => {
  expect(identifyBuild(install(changes).entry, [{ ...build, ...row }])).toBeNull()
})

test('neither a wrapper of node nor a linked extension is trusted', () => {
  const { cwd, entry } = install({ node: '#!/bin/sh' })
  expect(resolveProcessIdentity({ command: join(cwd, 'node'), args: [entry], cwd, env: {} }, builds)).toBeUndefined()
  renameSync(`${entry}.d`, join(cwd, 'moved'))
  symlinkSync(join(cwd, 'moved'), `${entry}.d`, 'junction')
  expect(identifyBuild(entry, builds)).toBeNull()
})

test('observations and notices are bounded', () => {
  expect(
    sanitizeObservation({
      user_prompt: 'x'.repeat(5000),
      workspace_roots: ['/a', '/b'],
      background_tasks: [null, { id: 'i', ambient: 1 }],
    }),
  ).toEqual({
    user_prompt: 'x'.repeat(1000),
    workspace_roots: ['/a'],
    background_tasks: [{}, { id: 'i' }],
  })
  expect(() => sanitizeObservation({ background_tasks: Array.from({ length: 129 }) })).toThrow('census exceeds')
  expect(() => sanitizeObservation({ cwd: 'ä'.repeat(200_000) })).toThrow('observation exceeds')
  const notice = `${noticePrefix}${JSON.stringify({ reason: 'managed-host-conflict', server: 's'.repeat(81) })}`
  expect([noticePrefix.length, parseStderrNotice(notice.padEnd(1025))]).toEqual([20, null])
  expect(parseStderrNotice(notice)).toMatch(/^Auggie host MCP server is/)
})

test.each([
  [{ other: 'x', a: 'same' }, [], true],
  [{ a: 'diff' }, [], false],
  [{ other: 'x' }, [], false],
  [{ a: 'same' }, ['a'], false],
])('a published archive of %j and again %j', async (files, again, expected) => {
  const entries = [...Object.entries(files), ...again.map((name) => [name, 'same'] as const)].flatMap(
    ([name, text]) => {
      const block = Buffer.alloc(1024)
      for (const [field, at] of [
        [name, 0],
        [text.length.toString(8), 124],
        ['package', 345],
        [text, 512],
      ] as const)
        block.write(field, at)
      return block
    },
  )
  using _fetch = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(gzipSync(Buffer.concat(entries))))
  const expectedFiles = new Map([['package/a', Buffer.from('same')]])
  expect(
    await confirmPackageFiles('https://registry.test', '1.2.1', expectedFiles, async (bytes, limit) =>
      gunzipSync(bytes, limit),
    ),
  ).toBe(expected)
})
