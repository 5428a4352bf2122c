/*
 * Runs real Orbiters with real programs and checks who may drive them, what a stop ends and when
 * they leave by themselves. Most tests start an Orbiter, connect as a back end, spawn a sleep or a
 * shell, and then look at the system's processes and not only at the reports. Two tests call the
 * process family functions directly, where a reused process id or Windows has to be imitated.
 */
import { existsSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import { endedFileName } from '#common/orbiter/settings.ts'
import { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import { isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { endFamily, listFamily } from './process-family.ts'
import { launchOf, replay, startOrbiter } from './testing/running-orbiter.ts'

test('one back end drives an Orbiter, others may ask who it is or stop it', async () => {
  await using orbiter = await startOrbiter()
  await expect(OrbiterConnection.open({ ...orbiter.settings, token: 'wrong' })).rejects.toMatchObject({
    reason: 'auth',
  })

  const driver = await orbiter.connect()
  // The driver is still connected, so the newcomer waits out the short handover time and is then
  // turned away.
  await expect(orbiter.connect()).rejects.toMatchObject({ reason: 'busy' })
  expect((await OrbiterConnection.open({ ...orbiter.settings, probe: true })).welcome.agentPid).toBeNull()
  // A back end that connects anew isn't kept out by its own old connection.
  driver.close()
  const next = await orbiter.connect()
  expect(next.phase).toBe('ready')

  // The next back end still drives the Orbiter. A link that is refused as busy keeps one right,
  // which is to send a stop.
  const stranger = await OrbiterConnection.open(orbiter.settings, true)
  await stranger.stop()
  await orbiter.ended()
})

test('an Orbiter whose socket was cleaned away is found again', async () => {
  await using orbiter = await startOrbiter({ socketFolder: 'a/b' })
  const connection = await orbiter.connect()
  const { agentPid } = await connection.spawn(launchOf('sleep', '300'))
  // This takes the folder above the socket's own as well, so restoring the socket means making
  // folders again.
  rmSync(dirname(dirname(orbiter.settings.endpoint)), { recursive: true })
  // The end of the driving link makes the Orbiter check its endpoint at once, ahead of the regular
  // check every ten seconds.
  connection.close()
  const isThere = () => existsSync(orbiter.settings.endpoint)
  await waitUntil(isThere, { what: 'the socket' })
  expect((await orbiter.connect()).welcome.agentPid).toBe(agentPid)
})

test('a stop ends all that the program started, also what left its process group', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  // Sleep 301 leaves the group through setsid, and sleep 302 stays in it. The shell and the sleep
  // 303 it starts after the trap ignore SIGTERM, so only the SIGKILL that follows two seconds
  // later ends them.
  const script = 'setsid sleep 301 & sleep 302 & trap "" TERM; while :; do sleep 303; done'
  await connection.spawn(launchOf('sh', '-c', script))
  await replay(connection)
  const listed = async () => {
    connection.requestProcessList()
    const answer = connection.admitLiveFrame(await connection.read())
    // Another frame may come first. It counts as an empty list, and waitUntil asks again.
    return answer.t === 'process_list_result' ? (answer.processes ?? []) : []
  }
  await waitUntil(async () => (await listed()).length === 4, { what: 'all processes' })
  const processes = await listed()
  expect(processes.map(({ command }) => command).toSorted()).toEqual(
    ['sleep 301', 'sleep 302', 'sleep 303', `sh -c ${script}`].toSorted(),
  )

  await connection.stop()
  await orbiter.ended()
  const alive = await Promise.all(processes.map(({ pid }) => isProcessAlive(pid)))
  expect(alive).toEqual([false, false, false, false])
})

// Windows sends no signals: there, both would be gone at once.
test.skipIf(process.platform === 'win32')(
  'a back end that quits while the computer shuts down hears of no end of the program',
  async () => {
    await using orbiter = await startOrbiter()
    const connection = await orbiter.connect()
    const { agentPid } = await connection.spawn(launchOf('sleep', '300'))
    await replay(connection)
    const heard = vi.fn<(report: unknown) => void>()
    // One read stays pending throughout. Both outcomes lead to the same mock, so a report and a
    // lost connection would each show.
    void connection.read().then(heard, heard)
    // In whatever order they come.
    process.kill(agentPid!, 'SIGTERM')
    await waitUntil(async () => !(await isProcessAlive(agentPid!)), { what: 'the program to end' })
    process.kill(orbiter.pid, 'SIGTERM')
    // The file is written once the program has ended, while the Orbiter still waits for its back
    // end to hang up.
    await waitUntil(() => existsSync(join(orbiter.settings.folder, endedFileName)), { what: 'the Orbiter to note it' })
    expect(heard).not.toHaveBeenCalled()
    // This lets the Orbiter exit now; otherwise it would stay for up to ten seconds.
    connection.close()
    await orbiter.ended()
  },
)

test('of a program that has ended, a stop ends what it has left, and nobody who got its number', async () => {
  await using stranger = await startProgram({ command: 'sleep', args: ['305'] })
  // A living process with hasExited set looks just like a stranger that was given the ended
  // leader's number.
  const reused = { pid: stranger.pid, hasExited: true }
  expect(await listFamily(reused)).toEqual([])
  await endFamily(reused, 'SIGTERM')
  expect(await isProcessAlive(stranger.pid)).toBe(true)

  // The shell exits at once and leaves its sleep behind. The dot after the process id shows that
  // the number was printed in full.
  await using leader = await startProgram({ command: 'sh', args: ['-c', 'sleep 306 & echo $!.'] })
  const [, left] = await leader.waitForOutput(/(\d+)\./)
  await leader.exited
  await endFamily({ pid: leader.pid, hasExited: true }, 'SIGTERM')
  expect(await isProcessAlive(Number(left))).toBe(false)
})

test('on Windows a stop waits until all that the program started has ended', async () => {
  await using leader = await startProgram({ command: 'sleep', args: ['307'] })
  const done: string[] = []
  const run = async (_program: string, args: readonly string[]) => {
    // The record is made one turn later, so done would still be empty if endFamily didn't wait for
    // run.
    await new Promise((resolve) => setImmediate(resolve))
    done.push(args.join(' '))
    return { stdout: '', stderr: '', exitCode: 0 }
  }
  await endFamily({ pid: leader.pid, hasExited: false }, 'SIGTERM', { platform: 'win32', run })
  expect(done).toEqual([`/pid ${leader.pid} /t /f`])
})

test('a stop also ends a program that was only being started', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  // The spawn isn't awaited, so that the stop can overtake its result. The connection may close
  // before a report comes, hence the catch.
  const spawned = connection.spawn(launchOf('sleep', '304.5')).catch(() => {})
  await connection.stop()
  await orbiter.ended()
  await spawned
  // No process id is known here; the odd duration makes the program recognizable in the table.
  expect((await readProcessTable()).filter(({ args }) => args === 'sleep 304.5')).toEqual([])
})

test('an Orbiter ends itself when nobody comes for too long, or when it holds nothing', async () => {
  await using left = await startOrbiter({ maxDetachedMs: 300 })
  const connection = await left.connect()
  const { agentPid } = await connection.spawn(launchOf('sleep', '300'))
  connection.close()
  // With a program running, maxDetachedMs sets the limit, here 300 ms after the connection closes.
  await left.ended()
  expect(await isProcessAlive(agentPid)).toBe(false)

  await using empty = await startOrbiter()
  const visitor = await empty.connect()
  await expect(visitor.spawn(launchOf('/no/such/program'))).rejects.toMatchObject({ code: 'ENOENT' })
  // The failed start before this left no program, so the Orbiter accepts another attempt. The
  // folder is checked first, or its absence would look like a missing program.
  await expect(visitor.spawn({ ...launchOf('sh'), cwd: '/no/such/folder' })).rejects.toMatchObject({ code: 'ENOTDIR' })
  visitor.close()
  // Nothing was ever started, so the Orbiter leaves after the grace of one second, although no
  // maxDetachedMs is given.
  await empty.ended()
})
