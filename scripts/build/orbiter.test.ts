/*
 * Builds the packed runtime, stages it as the product would, and puts the resulting executable
 * through its roles: telling a process's identity, running an agent over pipes, running a shell in
 * a terminal, and running the MCP script. Staging comes first, since all later steps start the
 * staged executable.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { noSuchProcessExitCode, probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { createRuntimeProvider } from '#backend/terminals/orbiter-host/runtime-provider.ts'
import { launchOf, replay, startOrbiter } from '#orbiter/testing/running-orbiter.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { buildOrbiterRuntime } from './orbiter-runtime.ts'
import { mcpProxyScript } from './orbiter.ts'

test('the delivered executable does alone what the Orbiter does from source', { timeout: 600_000 }, async () => {
  using folder = temporaryFolder()
  const sourceRoot = join(folder.path, 'source')
  await buildOrbiterRuntime(sourceRoot)
  const { logger } = createRecordingLogger()
  const runtimeRoot = join(folder.path, 'runtimes')
  const places = { sourceRoot, runtimeRoot, alternativeRoots: [] }
  const runtime = await createRuntimeProvider({ ...places, logger, timeStep: (_, work) => work() }).stage()
  const executable = runtime.orbiterCommand

  const identity = await probeProcessIdentity(process.pid)
  // The code from source and the executable look at the same process, so their answers must agree.
  // The empty environment shows that the executable needs no variable for it.
  const printed = execFileSync(executable, ['--identity', `${process.pid}`], { encoding: 'utf8', env: {} })
  expect(identity).toMatchObject({ status: 'found', identity: { startIdentity: printed.trim() } })
  // A process that isn't there has an exit code of its own, apart from the 1 for an argument that
  // is no process id.
  expect(spawnSync(executable, ['--identity', '4194303'])).toMatchObject({ status: noSuchProcessExitCode })
  expect(spawnSync(executable, ['--identity', 'me'])).toMatchObject({ status: 1 })

  await using agents = await startOrbiter({ command: [executable] })
  const agent = await agents.connect()
  // The shell prints only after it has read a line, so the answer `heard {}` proves both
  // directions of the pipe.
  await agent.spawn(launchOf('sh', '-c', 'read -r line; echo "heard $line"'))
  await replay(agent)
  await agent.send('{}')
  expect(agent.admitLiveFrame(await agent.read())).toMatchObject({ line: 'heard {}' })

  await using shells = await startOrbiter({ command: [executable] })
  const shell = await shells.connect()
  // `exec cat` keeps the terminal open after the greeting, so the wait below doesn't race against
  // its end.
  await shell.spawn({ ...launchOf('sh', '-c', 'echo hello; exec cat'), pty: { cols: 80, rows: 24 } })
  await shell.attachPty(
    () => {},
    () => {},
    { screen: true },
  )
  shell.requestPtyWait('hello', { epoch: 1, line: 0 })
  // How many pieces the output arrives in isn't fixed. The loop takes output frames until the
  // result of the wait comes, and a frame of another kind fails the test.
  for (let frame = await shell.nextPtyFrame(); frame.t !== 'pty_wait_result'; frame = await shell.nextPtyFrame()) {
    expect(frame.t).toBe('pty_output')
  }

  // The script lies beside the staged executable. Its complaint about the absent `MCP_URL` shows
  // that it was found and run.
  const proxy = spawnSync(executable, [join(dirname(executable), mcpProxyScript)], { encoding: 'utf8', env: {} })
  expect(proxy).toMatchObject({ status: 2, stderr: expect.stringContaining('MCP_URL') as string })
})
