/*
 * Runs an installation end to end against real child processes: it opens agents and shells, then
 * stops, detaches or kills them, and checks what is left in the ledger, the lease files, the
 * folders and the process table. Each test builds its own rig with `await using`, so the rig is
 * disposed of when the test returns, also after a failed assertion. The agent tests share one
 * session id, so a second open meets whatever the first one left behind. Back ends that die are
 * played by a separate program, by a closed database or by an owner written straight into the
 * ledger.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { NativeHookLaunchStatus } from './native-hook-launch.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { leaseIndexOf } from '../runtimes/lease-files.ts'
import { createTestInstallation, openTestInstallation } from './testing/test-installation.ts'

/**
 * Spread into a request together with a `launch`, this starts a new agent. Passed alone, it asks
 * to take over the one that already runs.
 */
const session = { sessionId: 'session', adapterId: 'codex' }
/**
 * True when not one of the pids lives, so with several pids a false answer means only that at
 * least one is left. The tests that expect false therefore pass a single pid.
 */
const gone = async (...pids: number[]) => (await Promise.all(pids.map(isProcessAlive))).every((isAlive) => !isAlive)

test('an agent runs in an Orbiter of its own until it is stopped', async () => {
  await using rig = createTestInstallation()
  const { installation, db } = rig
  const seen: NativeHookLaunchStatus[] = []
  const binding = await installation.open({
    ...session,
    launch: rig.launchOf('cat'),
    onSpawnDisposition: (disposition) => void seen.push(disposition),
  })
  const { record, scope, connection } = binding
  // The order matters: `submitted` comes before anyone knows whether the program started, and
  // later tests use that moment to break things.
  expect(seen).toEqual([{ status: 'submitted', incarnationId: scope.incarnationId }, { status: 'spawned' }])
  await connection.attach({ rx: 0, tx: 0 }, () => {})
  // `cat` writes back what it reads, so the same line has to return as `rx`.
  await connection.send('{"id":1}')
  expect(await connection.read()).toMatchObject({ dir: 'rx', line: '{"id":1}' })
  expect(binding.mcpToken).toMatch(/^[0-9a-f]{64}$/)
  expect(readFileSync(binding.mcpProxy!.args[0]!, 'utf8')).toContain('mcp-proxy')
  // The lease carries the incarnation id as its generation. That is how a collection tells the
  // lease of the current Orbiter from one of an earlier incarnation.
  expect(rig.leases()).toMatchObject([{ holder: 'orbiter', generation: scope.incarnationId, owner: record.orbiter }])

  await binding.stop()
  expect(await gone(record.orbiter.pid, record.agent!.pid)).toBe(true)
  // Stopping keeps the row and only marks it. The lease goes at once, while the folder stays until
  // `removeStoppedArtifacts` is asked for it.
  expect(db.getOrbiterSession('session')).toMatchObject({ owner: null, recovery: { state: { lifecycle: 'stopped' } } })
  expect(rig.leases()).toEqual([])
  await installation.removeStoppedArtifacts('session', { sessionDirectory: true })
  // Cuts the last part off the path, so that `…/abc/log` becomes `…/abc`, and checks that the
  // whole session folder went and not just its logs.
  expect(existsSync(record.logDirectory!.replace(/\/log$/, ''))).toBe(false)
})

test('whoever lets go of an agent while it is being stopped doesn’t keep its end from being noted', async () => {
  await using rig = createTestInstallation()
  const binding = await rig.installation.open({ ...session, launch: rig.launchOf('cat') })
  // Deliberately not awaited: the detach below has to come in while the stop is still under way.
  const stopped = binding.stop()
  await binding.detach()
  await stopped
  expect(rig.db.getOrbiterSession('session')).toMatchObject({
    owner: null,
    recovery: { state: { lifecycle: 'stopped' } },
  })
})

test('of two back ends that want the same agent one gets it, and the next when that one is killed', async () => {
  await using rig = createTestInstallation()
  const binding = await rig.installation.open({ ...session, launch: rig.launchOf('cat') })
  const agentPid = binding.record.agent!.pid
  await binding.detach()

  // The rivals are processes of their own, so that killing the winner later leaves a ledger owner
  // that is really dead.
  const script = fileURLToPath(new URL('testing/rival-back-end.ts', import.meta.url))
  const start = () =>
    startProgram({ command: process.execPath, args: [script, rig.runtime.folder.path, session.sessionId] })
  await using first = await start()
  await using second = await start()
  const rivals = [first, second]
  // Both must be ready before either hears `go`. Otherwise the one that starts up faster would win
  // before the other had even tried.
  await Promise.all(rivals.map((rival) => rival.waitForOutput(/ready/)))
  for (const rival of rivals) rival.stdin.write('go\n')
  const outcomes = await Promise.all(rivals.map((rival) => rival.waitForOutput(/(got|failed) (\S+)/)))
  // Which rival wins is open, so the lines are sorted: `failed` comes before `got` in either case.
  expect(outcomes.map(([line]) => line).toSorted()).toEqual(['failed busy', `got ${agentPid}`])

  // The back end of this test counts as a third rival and is refused as long as the winner lives.
  await expect(rig.installation.open(session)).rejects.toMatchObject({ code: 'busy' })
  await Promise.all(rivals.map((rival) => rival.kill()))
  const taken = await rig.installation.open(session)
  // The same pid proves that the agent was taken over and not started anew.
  expect(taken.record.agent!.pid).toBe(agentPid)
  expect([taken.mcpPort, taken.mcpToken]).toEqual([binding.mcpPort, binding.mcpToken])
})

test('a back end that was killed over the end of an agent keeps no other one from starting', async () => {
  await using rig = createTestInstallation()
  const { installation, db } = rig
  const launch = rig.launchOf('cat')
  const binding = await installation.open({ ...session, launch })
  await binding.stop()
  const { sessionId, incarnationId } = binding.scope
  // Linux gives out no pid above 2 ** 22, so 4194305 can belong to no process there and this owner
  // counts as dead.
  const owner = { pid: 2 ** 22 + 1, startIdentity: 'linux:gone:1', token: 'gone', acquiredAt: new Date().toISOString() }
  // That the lease can be had shows that the stop had released it. From here on the row looks as
  // if a back end had died between ending the Orbiter and letting go, which `makeRoom` has to
  // clear.
  expect(db.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner })).toBe(true)
  expect((await installation.open({ ...session, launch })).record.agent).toBeTruthy()
})

// In the first case the Orbiter may still be alive when the session is retired, in the second it
// has already ended by itself. Both have to give `retired`, not `running`.
test.each([
  { when: 'while that still waits', isAwaited: false },
  { when: 'once that has left', isAwaited: true },
])('a back end that was killed before its Orbiter had to start an agent holds up no other one $when', async (road) => {
  await using rig = createTestInstallation()
  const script = fileURLToPath(new URL('testing/rival-back-end.ts', import.meta.url))
  const args = [script, rig.runtime.folder.path, session.sessionId, 'cat']
  await using killed = await startProgram({ command: process.execPath, args })
  await killed.waitForOutput(/ready/)
  killed.stdin.write('go\n')
  // The test sends no signal here: after `go` the rival goes down by SIGKILL on its own, so none
  // of its cleanup code can run.
  expect(await killed.exited).toMatchObject({ signal: 'SIGKILL' })
  const record = rig.db.getOrbiterSession(session.sessionId)!
  // The row exists without an agent, because an Orbiter is recorded before its program is started.
  expect(record.agent).toBeNull()
  if (road.isAwaited) await waitUntil(() => gone(record.orbiter.pid), { what: 'the Orbiter to end' })

  expect(await rig.installation.retireIfDead(session.sessionId)).toBe('retired')
  const binding = await rig.installation.open({ ...session, launch: rig.launchOf('cat') })
  expect(binding.record.agent).toBeTruthy()
  // A pending mark carried over from the killed attempt would cast doubt on an agent that is known
  // to run.
  expect(binding.record.recovery.state).not.toHaveProperty('spawnPending')
})

test('a back end that quits while an agent is being started keeps no later one from starting it', async () => {
  await using rig = createTestInstallation()
  const launch = rig.launchOf('cat')
  const broken = rig.installation.open({
    ...session,
    launch,
    onSpawnDisposition({ status }) {
      // Closing the database at this moment plays the quitting back end: the next use of the
      // ledger throws, after the start was submitted but before the agent could be noted.
      if (status === 'submitted') rig.db.close()
    },
  })
  await expect(broken).rejects.toThrow('finalized')

  // The rig's own database is closed by now, so the later back end opens the same folder with a
  // new handle. The rig doesn't know that handle, which is why the test closes it itself.
  const next = openTestInstallation(rig.runtime.folder.path, createRecordingLogger())
  onTestFinished(() => next.db.close())
  expect(next.db.getOrbiterSession(session.sessionId)).toMatchObject({ agent: null })
  expect((await next.installation.open({ ...session, launch })).record.agent).toBeTruthy()
})

test('an agent that outlives its killed Orbiter keeps a second one from starting', async () => {
  await using rig = createTestInstallation()
  const { installation } = rig
  // `sleep` doesn't read its input, so it lives on when its Orbiter dies. `cat` would end as soon
  // as its input closed.
  const binding = await installation.open({ ...session, launch: rig.launchOf('sleep', '300') })
  const { record } = binding
  const launch = rig.launchOf('cat')
  await expect(installation.open({ ...session, launch })).rejects.toMatchObject({ code: 'busy' })
  process.kill(record.orbiter.pid, 'SIGKILL')
  await waitUntil(() => gone(record.orbiter.pid), { what: 'the Orbiter to end' })

  // The answer is the same as with a living Orbiter, but now the agent alone is the reason.
  await expect(installation.open({ ...session, launch })).rejects.toMatchObject({ code: 'busy' })
  // The word of the user settles only what can’t be proven. It doesn’t outweigh an agent that is
  // seen to be alive.
  await expect(installation.retireIfDead('session', { processEndConfirmedByUser: true })).rejects.toMatchObject({
    message: 'Existing orbiter is dead but its exact agent process is still alive',
  })
  await expect(installation.removeStoppedArtifacts('session')).rejects.toThrow('agent process is still alive')
  // None of the three refused calls may have ended the agent on its way.
  expect(await gone(record.agent!.pid)).toBe(false)

  process.kill(record.agent!.pid, 'SIGKILL')
  await waitUntil(() => gone(record.agent!.pid), { what: 'the agent to end' })
  // The session that had the agent still holds on to it.
  await expect(installation.retireIfDead('session')).rejects.toMatchObject({ code: 'busy' })
  await binding.detach()
  // Without a `launch` there is nothing left to take over, and no new agent is started in its
  // place.
  await expect(installation.open(session)).rejects.toMatchObject({ code: 'orbiter-dead' })
  expect(await installation.retireIfDead('session')).toBe('retired')
  const next = await installation.open({ ...session, launch })
  // A new start gets an id of its own, and making room for it removes the folder of the old
  // incarnation.
  expect(next.scope.incarnationId).not.toBe(record.incarnationId)
  expect(existsSync(record.logDirectory!)).toBe(false)
})

test('a pid that another program has by now is left alone', async () => {
  await using rig = createTestInstallation()
  await using stranger = await startProgram({ command: 'sleep', args: ['300'] })
  const { installation, db } = rig
  const binding = await installation.open({ ...session, launch: rig.launchOf('cat') })
  const { record } = binding
  await binding.stop()
  // The pid is that of a living stranger, but the start identity belongs to the ended Orbiter.
  // Only both together name a process, so this one has to count as dead.
  const reused = { pid: stranger.pid, startIdentity: record.orbiter.startIdentity }
  // The record was read before the stop, so its copies aren't marked as stopped. With that mark
  // `stopExisting` would return at once and prove nothing.
  const { owner: _, ...stored } = record
  const insert = (sessionId: string) =>
    db.insertOrbiterSession({ ...stored, sessionId, orbiter: reused, agent: reused, now: record.createdAt })

  insert('stopped')
  await installation.stopExisting('stopped')
  insert('retired')
  expect(await installation.retireIfDead('retired')).toBe('retired')
  for (const id of ['stopped', 'retired']) {
    expect(db.getOrbiterSession(id)?.recovery.state).toEqual({ lifecycle: 'stopped' })
  }
  // Neither way of ending a session may have signalled the stranger.
  expect(await gone(stranger.pid)).toBe(false)
})

// With the missing program the start is submitted and then known to have made no process. With the
// stale launch the check throws before anything is submitted, and its plain error, which has no
// code, reaches the caller unchanged.
test.each<[string, { command?: string; stale?: boolean }, string | undefined, string[]]>([
  ['whose program is missing', { command: '/no/such/agent' }, 'spawn-failed', ['submitted', 'no-child']],
  ['that is no longer wanted', { stale: true }, undefined, ['not-submitted']],
])('a launch %s leaves nothing behind', async (_, { command, stale }, code, dispositions) => {
  await using rig = createTestInstallation()
  const { installation } = rig
  const seen: string[] = []
  const failure: unknown = await installation
    .open({
      ...session,
      launch: rig.launchOf(command ?? 'cat'),
      assertLaunchCurrent: () => {
        if (stale) throw new Error('signed out')
      },
      onSpawnDisposition: ({ status }) => void seen.push(status),
    })
    .catch((err: unknown) => err)
  expect(failure).toMatchObject(code ? { code } : { message: 'signed out' })
  // The two sets of codes look alike but don't line up: `spawn-failed` with a missing program
  // becomes `binary_missing`, while the plain error becomes `spawn_failed`.
  expect(toLaunchErrorWire(failure).code).toBe(code ? 'binary_missing' : 'spawn_failed')
  expect([seen, rig.leases()]).toEqual([dispositions, []])
  // The same session id can be used again right away, so the failed launch has left no owner or
  // doubt in its way.
  const { record } = await installation.open({ ...session, launch: rig.launchOf('cat') })
  expect(await gone(record.agent!.pid)).toBe(false)
})

test('an agent that may have been started is replaced only when the user says that it is gone', async () => {
  await using rig = createTestInstallation()
  const { installation } = rig
  const launch = rig.launchOf('sleep', '300')
  const seen: string[] = []
  const lost = installation.open({
    ...session,
    launch,
    onSpawnDisposition({ status }) {
      seen.push(status)
      // `open` hasn't returned yet, so the lease is where the pid of the Orbiter can be found.
      // Killed at this point, it can't say any more whether `sleep` was started, which gives
      // `unresolved` and not `no-child`.
      if (status === 'submitted') process.kill(rig.leases()[0]!.owner.pid, 'SIGKILL')
    },
  })
  await expect(lost).rejects.toMatchObject({ code: 'spawn-unknown', spawnRequested: true })
  expect(seen).toEqual(['submitted', 'unresolved'])
  // Starting and stopping are both refused with this doubt, since a second agent might otherwise
  // run beside the first. Only the confirmation below clears it.
  const doubt = { code: 'orbiter-identity-unknown', unproven: 'incarnation' }
  await expect(installation.open({ ...session, launch })).rejects.toMatchObject(doubt)
  await expect(installation.stopExisting('session')).rejects.toMatchObject(doubt)
  expect(await installation.retireIfDead('session', { processEndConfirmedByUser: true })).toBe('retired')
  await installation.open({ ...session, launch })
})

test('an Orbiter is taken over only while its files are safe from collection', async () => {
  await using rig = createTestInstallation()
  const { installation, runtime } = rig
  const binding = await installation.open({ ...session, launch: rig.launchOf('cat') })
  const { orbiter } = binding.record
  await binding.detach()
  const index = leaseIndexOf(runtime.runtimeRoot)
  // Takes the lease away while the Orbiter runs on. The takeover has to write it again, for the
  // same process, before it hands the Orbiter out.
  rmSync(index, { recursive: true })
  const again = await installation.open(session)
  expect(rig.leases()).toMatchObject([{ holder: 'orbiter', owner: orbiter }])
  await again.detach()

  rmSync(index, { recursive: true })
  // A plain file where the folder belongs makes it impossible to write a lease. The takeover then
  // fails, and the Orbiter is ended instead of running on without protection.
  writeFileSync(index, '')
  await expect(installation.open(session)).rejects.toMatchObject({ code: 'orbiter-dead' })
  expect(await gone(orbiter.pid)).toBe(true)
  rmSync(index)
})

test('what a killed Orbiter leaves behind goes with the next collection, once nobody knows it', async () => {
  // With a minimum age of 0, a folder made a moment ago isn't spared for being new.
  await using rig = createTestInstallation({ staleSessionMinAgeMs: 0 })
  const binding = await rig.installation.open({ ...session, launch: rig.launchOf('cat') })
  const { orbiter, logDirectory = '', incarnationId } = binding.record
  process.kill(orbiter.pid, 'SIGKILL')
  await waitUntil(() => gone(orbiter.pid), { what: 'the Orbiter to end' })
  await binding.detach()
  const first = await rig.installation.collectGarbage()
  // The lease goes in the first round because its process is dead. The folder stays, because the
  // ledger still has a row for the session.
  expect([first.removedStaleLeases.length, existsSync(logDirectory)]).toEqual([1, true])
  rig.db.deleteOrbiterSession('session', incarnationId)
  // A killed process counts as gone before its last thread has closed its socket, and a socket that answers keeps the folder.
  await vi.waitFor(async () => {
    await rig.installation.collectGarbage()
    expect([rig.leases(), existsSync(dirname(logDirectory))]).toEqual([[], false])
  })
})

test.runIf(process.platform === 'linux')('nobody who lists processes learns how to reach an Orbiter', async () => {
  await using rig = createTestInstallation()
  const { record } = await rig.installation.open({ ...session, launch: rig.launchOf('cat') })
  // Looks at the arguments and the environment of both processes, since a secret handed over in
  // either could be read from `/proc`.
  const seenByOthers = [record.orbiter, record.agent!].flatMap(({ pid }) =>
    ['cmdline', 'environ'].map((file) => readFileSync(`/proc/${pid}/${file}`, 'utf8')),
  )
  expect(seenByOthers.join()).not.toContain(record.bearerToken)
})

test('an Orbiter that does not start says why', async () => {
  await using rig = createTestInstallation()
  const { installation, runtime } = rig
  // The check has to pass first: it publishes the Orbiter whose file is then spoilt, so the
  // failure below comes from starting it.
  await installation.checkRuntime()
  const { digest, path } = rig.publishedOrbiter()
  // Without the execute bit the system refuses to start the file with EACCES.
  chmodSync(path, 0o644)
  const failure: unknown = await installation
    .open({ ...session, launch: rig.launchOf('cat') })
    .catch((err: unknown) => err)
  expect(toLaunchErrorWire(failure)).toMatchObject({
    code: 'orbiter_start_failed',
    orbiter: { stage: 'runtime', code: 'EACCES', cause: 'not-executable', runtimeDigest: digest },
  })
  // Undoes the first fault, so that the second failure can only come from the missing index.
  chmodSync(path, 0o755)
  rmSync(join(runtime.sourceRoot, 'runtimes.json'))
  await expect(installation.open({ ...session, launch: rig.launchOf('cat') })).rejects.toMatchObject({
    name: 'OrbiterLaunchPreparationError',
    step: 'orbiter.read-index',
  })
  // Neither failed launch may leave a session folder behind.
  expect(readdirSync(join(runtime.runtimeRoot, 'sessions'))).toEqual([])
})

test('a shell gets the Orbiter that was started for the next one', async () => {
  await using rig = createTestInstallation({ terminalPool: true, installRoot: '/opt/orvane' })
  const { installation } = rig
  await installation.checkRuntime()
  // `splice(0)` empties the log at each look, so a message counts once. The second wait below
  // therefore needs a new Orbiter and isn't met by the first.
  const isReady = () => rig.lines.splice(0).some(({ message }) => message === 'orbiter: an idle shell orbiter is ready')
  await waitUntil(isReady, { what: 'an Orbiter in the pool' })
  // No shell has been opened yet, so the one lease is that of the Orbiter in the pool.
  const [pooled] = rig.leases()
  const launch = { ...rig.launchOf('sh'), pty: { cols: 80, rows: 24 } }
  const state = { kind: 'pty', mcpToken: 'kept' }
  const shell = await installation.openTerminal({ terminalId: 't1', launch, recovery: { version: 1, state } })
  expect(shell.record).toMatchObject({ ownerKind: 'terminal', orbiter: pooled!.owner, recovery: { state } })
  let output = ''
  await shell.connection.attachPty(
    () => {},
    () => {},
  )
  // The terminal may echo the typed command, but that holds no `42`. Only a shell that has worked
  // out 6 * 7 prints it.
  shell.connection.sendPtyInput('echo $((6 * 7))\n')
  // Output arrives in frames that may break anywhere, so the search runs over all that has come so
  // far.
  while (!output.includes('42')) {
    const frame = await shell.connection.nextPtyFrame()
    if (frame.t === 'pty_output') output += Buffer.from(frame.b64, 'base64').toString()
  }
  await shell.detach()

  // The next one is on its way; when it fails, a shell starts without it.
  await waitUntil(isReady, { what: 'the next Orbiter in the pool' })
  // The lease of the first shell now carries `t1`, which leaves the other one as that of the pool.
  const next = rig.leases().find(({ sessionId }) => sessionId !== 't1')!
  process.kill(next.owner.pid, 'SIGKILL')
  await waitUntil(() => gone(next.owner.pid), { what: 'the Orbiter in the pool to end' })
  const second = await installation.openTerminal({ terminalId: 't2', launch })
  expect(second.record.orbiter.pid).not.toBe(next.owner.pid)
  // Without a `launch` this takes over the first shell, which was detached above and has kept its
  // Orbiter.
  expect((await installation.openTerminal({ terminalId: 't1' })).record.orbiter).toEqual(pooled!.owner)
  await expect(
    installation.openTerminal({ terminalId: 't3', launch: { ...launch, command: '/opt/orvane/sh' } }),
  ).rejects.toThrow('Shell launch still references replaceable installation files')
})
