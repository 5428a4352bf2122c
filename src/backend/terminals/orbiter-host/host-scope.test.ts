/*
 * Checks how agents outside of the sandbox are marked, found and ended. The first test runs the
 * service with `flatpak: false`, so that its commands act on real processes of this machine, and
 * follows one agent from its mark to its end. The second starts nothing and only compares the
 * launches and bridges that `scopeHostLaunch` returns.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { hostScopeCommand, hostScopeMarker, wrapHostLaunch } from '#backend/foundation/processes/host-launch.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { createHostScopeService, scopeHostLaunch } from './host-scope.ts'

const { logger } = createRecordingLogger()
const onHost = (command: string, ...args: string[]) => {
  const wrapped = wrapHostLaunch(command, args, { flatpak: true, forwardEnv: [] })
  return { argv: [wrapped.command, ...wrapped.args], env: { PATH: process.env.PATH ?? '' } }
}

// The host side of a launch is a plain shell command, so that it can run here as well.
test.runIf(process.platform === 'linux')('an agent on the host is found and ended, and nobody else', async () => {
  using folder = temporaryFolder()
  const service = createHostScopeService({ logger, flatpak: false })
  const scope = { kind: 'pid', dir: folder.path } as const
  // No mark has been written yet, which must not pass for a proven death.
  expect(await service.scopeLiveness(scope)).toBe('unknown')
  const { argv, env } = hostScopeCommand(onHost('sleep', '300'), { dir: folder.path })
  // Drops the part that would leave the sandbox and keeps the shell command behind it.
  const [shell = '', ...args] = argv.slice(argv.indexOf('/bin/sh'))
  // `detached` gives the agent a process group of its own, so a signal to the group doesn't reach
  // the test runner.
  const agent = spawn(shell, args, { env, detached: true, stdio: 'ignore' })
  const isAlive = async () => (await service.scopeLiveness(scope)) === 'alive'
  await waitUntil(isAlive, { what: 'the agent to leave its mark' })

  // Half of the 2000 ms is for TERM; KILL follows only if the agent outlasts that.
  expect(await service.stopScope(scope, 2000)).toBe('stopped')
  expect(await isProcessAlive(agent.pid!)).toBe(false)

  // Later its pid belongs to another program.
  await using stranger = await startProgram({ command: 'sleep', args: ['300'] })
  const boot = '00000000-0000-4000-8000-000000000000'
  // After the name, `S` is field 1, the zeros are fields 2 to 19, and the 1 is field 20, which the
  // kill script compares with the real process. They differ, so it sends no signal.
  writeFileSync(hostScopeMarker(folder.path), `${boot}\n${stranger.pid} (sleep) S ${'0 '.repeat(18)}1\n`)
  expect([await service.stopScope(scope, 500), await isProcessAlive(stranger.pid)]).toEqual(['stopped', true])
})

test('only launches that leave the sandbox are marked, where the host sees the mark', async () => {
  using home = temporaryFolder()
  const session = join(home.path, 'session')
  // `scopeHostLaunch` creates only the last folder, so its parent must exist.
  mkdirSync(session)
  const options = { logger, home: home.path, userSystemd: true }
  const local = { argv: ['cat'], env: {} }
  expect(await scopeHostLaunch(local, session, options)).toEqual({ launch: local })
  const launch = onHost('agent')
  // Seen from the home, this path begins with `..`, so the launch stays as it is.
  expect(await scopeHostLaunch(launch, '/var/elsewhere', options)).toEqual({ launch, hostBridge: { kind: 'unscoped' } })
  const scoped = await scopeHostLaunch(launch, session, options)
  const dir = join(session, 'host-scope')
  expect(scoped.hostBridge).toEqual({
    kind: 'scope',
    base: expect.stringMatching(/^orvane-[0-9a-f]{32}$/) as string,
    dir,
  })
  expect(scoped.launch.argv).toContain('systemd-run')
})
