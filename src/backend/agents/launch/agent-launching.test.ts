/*
 * Starts agents that a user has defined, as real processes, on a test database and a temporary
 * folder that is both HOME and the first place on the search path. openLaunching builds the back
 * end and startAgent takes an agent through settings, launch command and environment to a running
 * program. The tests cover programs that are found, programs that are missing, and when pages are
 * told about a change.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { customAgentsKey, type CustomAgentServer } from '#common/agents/custom-agents.ts'
import { connectAcpAgent } from '#backend/agents/sessions/acp/direct-connection.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createSecrets } from '#platform/secrets.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { scriptedAgent, scriptedAgentCommand } from '#test/kit/scripted-agent.ts'
import { createAgentLaunching } from './agent-launching.ts'
import { quietLaunchingOptions } from '#backend/agents/launch/testing/quiet-launching.ts'
import { buildAcpLaunchArgs } from './launch-command.ts'
import { toLaunchErrorWire } from './launch-error-wire.ts'
import { createSettingsCipher } from './settings-cipher.ts'

/** The agents of a back end, with a folder of programs on its search path. */
function openLaunching() {
  const stored = openTestDatabase()
  const programs = temporaryFolder({ 'notes.txt': 'no program' })
  const secrets = createSecrets({
    folder: programs.path,
    // Failing here keeps the tests away from the keyring of the machine they run on.
    openKeyring: () => {
      throw new Error('no keyring')
    },
  })
  onTestFinished(() => {
    stored[Symbol.dispose]()
    programs.remove()
  })
  const events = new BackendEventEmitter()
  const { logger, lines } = createRecordingLogger()
  // Without what the start-up files of whoever runs the tests do.
  const env = { ...process.env, HOME: programs.path, PATH: `${programs.path}:${process.env.PATH}` }
  const cipher = createSettingsCipher(secrets)
  const launching = createAgentLaunching({ ...quietLaunchingOptions, db: stored.database, events, logger, cipher, env })

  // Stores the agents as the settings would and announces the change, since the launching learns
  // of it by the event. Ids follow the position, so the adapter returned is that of the first
  // agent, `custom:a0`. It is looked up right after the event, so the map has to be up to date by
  // then.
  function setAgents(...agents: (Pick<CustomAgentServer, 'command'> & Partial<CustomAgentServer>)[]) {
    const list = agents.map((agent, index) => ({ id: `a${index}`, name: 'My agent', args: [], env: {}, ...agent }))
    const value = launching.customAgents.prepareWrite(JSON.stringify(list))
    stored.database.setSetting(customAgentsKey, value)
    events.emit('settings-changed', [{ key: customAgentsKey, value }])
    return launching.getAdapterMap().get('custom:a0')!
  }
  return { ...launching, ...stored, events, lines, folder: programs.path, setAgents }
}

async function startAgent(
  launching: ReturnType<typeof openLaunching>,
  agent: Parameters<typeof launching.setAgents>[0],
) {
  const adapter = launching.setAgents(agent)
  const launch = launching.launchCommands.buildLaunchCommand(adapter)!
  const program = await startProgram({
    command: launch.command,
    args: buildAcpLaunchArgs(adapter, launch),
    env: launching.launchCommands.buildAgentEnv(adapter, launch),
  })
  // Registered only once the program runs; a start that fails has nothing to stop.
  onTestFinished(() => program[Symbol.asyncDispose]())
  return program
}

test.each([
  { name: 'by a name on the search path', command: () => 'my-agent' },
  { name: 'by its path', command: () => scriptedAgentCommand },
  { name: 'through a link', command: (folder: string) => join(folder, 'my-agent') },
])('a program that speaks the protocol is found and started $name', async ({ command }) => {
  const launching = openLaunching()
  // The link is made in each case, though only the first and last go through it; the second names
  // the program's real path.
  symlinkSync(scriptedAgentCommand, join(launching.folder, 'my-agent'))
  using agent = scriptedAgent({})
  const program = await startAgent(launching, { command: command(launching.folder), args: agent.args })
  const client = connectAcpAgent(
    { sessionUpdate() {}, requestPermission: async () => ({ outcome: { outcome: 'cancelled' } }) },
    program,
  )
  // An answer to the handshake proves more than a started process: the arguments and both streams
  // have to be right as well.
  expect(await client.initialize({ protocolVersion: 1 })).toMatchObject({ protocolVersion: 1 })
  expect(await launching.installs.listAdapters()).toEqual([
    expect.objectContaining({ id: 'custom:a0', name: 'My agent', enabled: true, installed: true }),
  ])
})

test.each([
  { name: 'a name that nothing has', command: () => 'no-such-agent', installed: false },
  { name: 'a path that leads nowhere', command: (folder: string) => join(folder, 'gone/agent'), installed: false },
  { name: 'a path through a file', command: (folder: string) => join(folder, 'notes.txt/agent'), installed: false },
  { name: 'a file that may not be run', command: (folder: string) => join(folder, 'notes.txt'), installed: true },
  { name: 'a folder', command: (folder: string) => folder, installed: false },
])('a start says that the program is missing: $name', async ({ command, installed }) => {
  const launching = openLaunching()
  // Not awaited yet, so that the next step can turn the outcome into a value. A start that
  // succeeds gives null and can't pass for an error.
  const started = startAgent(launching, { command: command(launching.folder) })
  const error = await started.then(
    () => null,
    (err: unknown) => err,
  )
  expect(toLaunchErrorWire(error)).toMatchObject({ code: 'binary_missing' })
  // Being installed doesn't promise that a program can be run: `notes.txt` counts as installed,
  // yet its start ends in `binary_missing` like the others.
  expect(await launching.installs.listAdapters()).toMatchObject([{ installed }])
})

test('pages hear of agents when they are added or their programs come, and not otherwise', async () => {
  const launching = openLaunching()
  const heard: unknown[] = []
  launching.events.on('adapters-changed', (list) => heard.push(list))
  // Nothing on the search path is called `late` yet, so the agent is announced as not installed.
  launching.setAgents({ command: 'late', kind: 'terminal', env: { KEY: 'secret' } })
  await expect.poll(() => heard).toMatchObject([[{ installed: false, terminal: { strategies: ['terminal'] } }]])
  // The environment of an agent may hold keys, so its values must not reach the pages.
  expect(JSON.stringify(heard)).not.toContain('secret')
  launching.events.emit('settings-changed', [{ key: 'themeMode', value: 'dark' }])
  // Only the environment differs, which pages don't see. Neither this, the unrelated setting nor a
  // detection with the same result may cause a second announcement.
  launching.setAgents({ command: 'late', kind: 'terminal', env: { KEY: 'other' } })
  await launching.installs.redetectAdapter('custom:a0')
  expect(heard).toHaveLength(1)
  // Now the program appears, with no change to the settings. The next detection has to notice it
  // and announce the list a second time.
  symlinkSync(scriptedAgentCommand, join(launching.folder, 'late'))
  await launching.installs.redetectAdapter('custom:a0')
  // The empty object skips the first announcement, which was checked above.
  expect(heard).toMatchObject([{}, [{ installed: true }]])
  await expect(launching.installs.redetectAdapter('custom:none')).rejects.toThrow('Unknown adapter: custom:none')
})
