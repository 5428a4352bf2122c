/*
 * Checks how a launch is put together: the command and its environment, the arguments, the bridge
 * bundle, the script host, the sign-in methods, the merged overrides and the terminal support that
 * pages see. The launch tests build their commands through commandsFor, which gives the variable A
 * another value in several layers, so that the surviving value shows which layer won. Tests that
 * need files work in a temporary folder that is removed when its scope ends.
 */
import { readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { withLaunchConfig } from '#backend/agents/adapters/overlays.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { prepareAuthMethods } from './auth-methods.ts'
import { createBridgeBundles } from './bridge-bundles.ts'
import { buildAcpLaunchArgs, createLaunchCommands } from './launch-command.ts'
import { compactLaunchOverrides, mergeLaunchOverrides } from '#common/agents/selection/launch-overrides.ts'
import { foldModeConfigOverride } from './launch-overrides.ts'
import { optionsWithStartUpModule, scriptHost } from './script-host.ts'
import { describeTerminalSupport } from './terminal-support.ts'

const adapter: AgentAdapter = { id: 'x', name: 'X', command: 'x', args: ['--acp'], env: { A: 'adapter' } }
/**
 * A null path stands for a program that was not found. The default environment can be replaced,
 * which the proxy test uses to control no_proxy.
 */
const commandsFor = (path: string | null, env: NodeJS.ProcessEnv = { A: 'inherited', HOME: '/me' }) =>
  createLaunchCommands({
    programs: { resolve: () => (path === null ? null : { path, launcher: path, env: { A: 'program', PATH: '/p' } }) },
    bridges: createBridgeBundles({ sources: { b: { module: 'zod', file: 'b.js' } } }),
    authEnv: { get: () => ({ is: 'open', variables: { A: 'signed in', KEY: 'k' } }) },
    env,
  })

test('what is closest to the launch wins in its environment, and arguments come in order', () => {
  const commands = commandsFor('/p/x')
  const launch = commands.buildLaunchCommand(adapter)
  // HOME is absent because a launch command holds just the variables it adds. The adapter is
  // spread after the program, so A is 'adapter' while PATH comes through from the program.
  expect(launch).toEqual({ command: '/p/x', args: ['--acp'], env: { A: 'adapter', PATH: '/p' } })
  // The sign-in variables are spread after those of the launch, so A changes from 'adapter' to
  // 'signed in'. What the account brings comes last and turns HOME from '/me' into '/account'.
  expect(commands.buildAgentEnv(adapter, launch, { extraEnv: { HOME: '/account' } })).toMatchObject({
    A: 'signed in',
    KEY: 'k',
    PATH: '/p',
    HOME: '/account',
  })
  const homed = {
    ...adapter,
    homeArgs: ({ HOME }: Record<string, string>) => ['--home', HOME!],
    acpLaunchConfigArgs: () => ['--old'],
  }
  // The launch config replaces the adapter's own acpLaunchConfigArgs, so '--old' must not turn up.
  // The expected order is launch arguments, then home arguments, then config arguments.
  const prepared = withLaunchConfig(homed, { config: { acpLaunchConfigArgs: ({ modelId }) => ['--model', modelId!] } })
  expect(buildAcpLaunchArgs(prepared, launch, { env: { HOME: '/a' }, overrides: { modelId: 'm' } })).toEqual([
    '--acp',
    '--home',
    '/a',
    '--model',
    'm',
  ])
  expect(commands.buildLaunchCommand(adapter, { omitRuntimeArgs: true })?.args).toEqual([])
})

test.each([
  { given: undefined, expected: 'localhost,127.0.0.1' },
  { given: '.corp, 127.0.0.1', expected: '.corp,127.0.0.1,localhost' },
  { given: '*', expected: '*' },
])('behind a proxy, an agent reaches the tools on this machine directly: $given', ({ given, expected }) => {
  // Only the lower-case variable is given, yet both spellings must come out with the same value,
  // since programs differ in which one they read.
  const agentEnv = commandsFor('/p/x', given ? { no_proxy: given } : {}).buildAgentEnv(adapter, null)
  expect(agentEnv).toMatchObject({ NO_PROXY: expected, no_proxy: expected })
})

// With no program found, the adapter's env decides: if it has one, the bare command is used with
// that env, and if it is undefined, the result is null.
test('without a program, only an agent with an environment of its own is tried by its name', () => {
  const commands = commandsFor(null)
  expect(commands.buildLaunchCommand(adapter)).toEqual({ command: 'x', args: ['--acp'], env: { A: 'adapter' } })
  expect(commands.buildLaunchCommand({ ...adapter, env: undefined })).toBeNull()
})

test('an agent that needs a bridge is run through it', () => {
  const commands = commandsFor(null)
  // Both the bridge and the adapter set A. The adapter's env is assigned after the bridge's, so A
  // ends as 'adapter' and B stays.
  const bridged = { ...adapter, bridge: 'b', prepareBridgeEnv: () => ({ B: 'bridge', A: 'bridge' }) }
  const launch = commands.buildLaunchCommand(bridged)!
  expect(launch).toMatchObject({ command: process.execPath, env: { A: 'adapter', B: 'bridge' } })
  expect(launch.args).toEqual([expect.stringContaining(join('node_modules', 'zod')), '--acp'])
  // The bundle path is resolved before the try block, so an unknown bridge throws instead of
  // becoming a null launch.
  expect(() => commands.buildLaunchCommand({ ...bridged, bridge: 'c' })).toThrow('Unknown ACP bridge: c')
})

test('an installed Orvane runs only the bridges that it brought', () => {
  using folder = temporaryFolder({ 'there.js': '' })
  const { logger, lines } = createRecordingLogger()
  const sources = { there: { module: 'zod', file: 'there.js' }, gone: { module: 'zod', file: 'gone.js' } }
  // Both kinds of bundles share one logger, so the check on the lines at the end also proves that
  // the packaged ones logged nothing.
  const bundles = (packaged: boolean) =>
    createBridgeBundles({ sources, staged: { sourceRoot: folder.path, packaged, logger } })
  expect(bundles(true).resolveBridgeBundlePath('there')).toBe(join(folder.path, 'there.js'))
  expect(() => bundles(true).resolveBridgeBundlePath('gone')).toThrow(
    `Bundled ACP bridge missing at ${join(folder.path, 'gone.js')}; this install did not stage its agent runtime`,
  )
  const unpackaged = bundles(false)
  // Resolving twice must give the dependency copy both times but log the fallback once.
  for (const _ of [1, 2]) expect(unpackaged.resolveBridgeBundlePath('gone')).toContain('zod')
  expect(lines.map(({ message }) => message)).toEqual([
    'staged bridge bundle not found, launching the dependency copy instead',
  ])
})

test('an application on macOS runs scripts under another name, made again when it is gone', () => {
  using folder = temporaryFolder({ 'A.app/Contents/x': '' })
  const executable = join(folder.path, 'A.app/Contents/x')
  const host = (more = {}) => scriptHost({ executable, platform: 'darwin', folder: folder.path, pid: 7, ...more })
  const link = join(folder.path, 'qm-node-7')
  // The link is deleted at the end of each round, so the second round passes only if scriptHost
  // makes it anew. The pid in the names keeps the files of two running processes apart.
  for (const _ of [1, 2]) {
    expect(host()).toEqual({ command: link, startUpModule: join(folder.path, 'qm-node-preload-7.mjs') })
    expect(readlinkSync(link)).toBe(executable)
    rmSync(link)
  }
  // Outside macOS, or when the folder can't take the link, the executable itself is used and there
  // is no start-up module.
  expect(host({ platform: 'linux' })).toEqual({ command: executable })
  expect(host({ folder: '/no/such' })).toEqual({ command: executable })
  // The options that were there stay in front. The path becomes a file URL, so its space turns
  // into %20 and can't split the option in two.
  expect(optionsWithStartUpModule('/a b.mjs', '--use-system-ca')).toBe('--use-system-ca --import=file:///a%20b.mjs')
})

test('an adapter adds to the sign-in methods of its agent', () => {
  const signIn: AgentAdapter = {
    ...adapter,
    // The three methods take different ways: 'hidden' is filtered out, 'form' receives its
    // declared variable with defaults filled in, and 'shell' gets no variables although some are
    // declared for it, because its type is terminal.
    filterAuthMethods: (methods) => methods.filter(({ id }) => id !== 'hidden'),
    agentAuthInputs: { form: { vars: [{ name: 'KEY' }] }, shell: { vars: [{ name: 'NO' }] } },
    // Null leaves the method as the agent described it, so 'form' keeps its name.
    describeAuthMethod: ({ id }) => (id === 'shell' ? { name: 'In a terminal' } : null),
  }
  const methods = ['hidden', 'form', 'shell'].map((id) => ({
    id,
    name: id,
    ...(id === 'shell' && { type: 'terminal' }),
  }))
  expect(prepareAuthMethods(methods, signIn)).toEqual([
    {
      id: 'form',
      name: 'form',
      description: null,
      type: 'agent',
      vars: [{ name: 'KEY', label: null, description: null, secret: true, optional: false }],
    },
    { id: 'shell', name: 'In a terminal', description: null, type: 'terminal' },
  ])
})

test('what is picked for a launch is merged option by option', () => {
  const base = { modelId: 'm', configOverrides: { a: 'x', b: true }, mcpServers: {} }
  // Config options merge key by key, so a becomes 'y' and b survives. The empty mode and the empty
  // server map are dropped and don't appear as empty values.
  expect(mergeLaunchOverrides(base, { modeId: '', configOverrides: { a: 'y' } })).toEqual({
    modelId: 'm',
    configOverrides: { a: 'y', b: true },
  })
  // When nothing is left after dropping empty values, the result is undefined and not an empty
  // object.
  expect(compactLaunchOverrides({ modelId: '', mcpServers: {} })).toBeUndefined()
  const moded: AgentAdapter = { ...adapter, modeLevels: { launchAs: {}, modes: {}, modeConfigOptionId: 'mode' } }
  // The mode option moves into modeId and leaves both maps. 'plan' from configOverrides wins over
  // 'edit', and launchConfigOverrides disappears because nothing else was in it.
  expect(
    foldModeConfigOverride(moded, {
      configOverrides: { mode: 'plan', a: 'x' },
      launchConfigOverrides: { mode: 'edit' },
    }),
  ).toEqual({ modeId: 'plan', configOverrides: { a: 'x' } })
  // Without a mode option, the very same object comes back, hence toBe.
  expect(foldModeConfigOverride(moded, base)).toBe(base)
})

test('pages learn what the installed version can do in a terminal', () => {
  const declared: AgentAdapter = {
    ...adapter,
    terminalCommand: 'C:\\x\\run.exe',
    terminalModeArgs: () => [],
    terminalResumeArgs: () => [],
    hooks: { parseNativeHookPayload: () => undefined, reportsWaiting: false },
    // For version '1' the gate takes the mode arguments away but leaves the resume arguments, so
    // resume is still true below while the mode can't be picked.
    terminalVersionGate: (version) => (version === '1' ? { terminalModeArgs: undefined } : {}),
    terminalCapabilities: () => ({ fork: 'later' }),
  }
  expect(describeTerminalSupport(declared, { version: '1', hooksActive: true })).toEqual({
    command: 'run.exe',
    strategies: ['acp'],
    defaultStrategy: 'acp',
    resume: true,
    fork: 'later',
    pinSessionId: false,
    statusSource: 'hooks',
    reportsWaiting: false,
    livePicks: { mode: false },
    pickers: { model: false, mode: false, config: false },
    knownDefaults: { model: false, mode: false, config: false },
  })
  // An adapter that declares nothing for terminals gets no description at all.
  expect(describeTerminalSupport(adapter, { version: null, hooksActive: false })).toBeUndefined()
})
