/*
 * Runs shell programs under a running orbiter and checks what a back end finds when it connects,
 * leaves, dies and comes back. Lines are counted from 1 in each direction, `rx` for what the agent
 * prints and `tx` for what it is sent. `welcome` tells the highest number of each, and `attach`
 * and `replay` take the last numbers already held, so that what follows them is delivered. Probe
 * connections read `welcome` while a test waits for output.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import type { OrbiterSettings } from '#common/orbiter/settings.ts'
import { launchOf, replay, startOrbiter } from '../testing/running-orbiter.ts'

const echo = launchOf('sh', '-c', 'while read -r line; do echo "heard $line"; done')

test('a back end that comes back gets each line that it has not stored, once and in order', async () => {
  await using orbiter = await startOrbiter()
  const first = await orbiter.connect()
  await first.spawn(echo)
  await first.attach({ rx: 0, tx: 0 }, () => {})
  for (const line of ['a', 'b', 'c']) await first.send(line)
  for (let seq = 1; seq <= 3; seq += 1) first.admitLiveFrame(await first.read())
  await first.ack({ rx: 1, tx: 2 })
  first.close()

  const second = await orbiter.connect()
  expect(second.welcome).toMatchObject({ rx: { hwm: 3 }, tx: { hwm: 3 } })
  expect((await replay(second, 1, 2)).toSorted()).toEqual(['rx 2 heard b', 'rx 3 heard c', 'tx 3 c'])
  await second.send('d')
  expect(second.admitLiveFrame(await second.read())).toMatchObject({ dir: 'rx', seq: 4, line: 'heard d' })
})

test('an agent goes on when the back end that started it is killed with its whole process group', async () => {
  const script = 'read -r line; i=0; while [ $i -lt 300 ]; do i=$((i+1)); echo $i; sleep 0.001; done; read -r line'
  const backEnd = await startProgram({
    command: process.execPath,
    args: [`${import.meta.dirname}/../testing/doomed-back-end.ts`, JSON.stringify(launchOf('sh', '-c', script))],
  })
  const settings = JSON.parse((await backEnd.waitForOutput(/\{.*\}/))[0]) as OrbiterSettings
  try {
    const before = await OrbiterConnection.open({ ...settings, probe: true })
    await backEnd.kill()
    const next = await OrbiterConnection.open(settings)
    expect(next.welcome.processIdentity).toEqual(before.welcome.processIdentity)
    await replay(next)
    await next.send('go')
    // Closed at once, so that the 300 lines are awaited through probes alone.
    next.close()

    await waitUntil(async () => (await OrbiterConnection.open({ ...settings, probe: true })).welcome.rx.hwm === 300, {
      what: 'all lines',
    })
    const numbers = Array.from({ length: 300 }, (_, index) => `rx ${index + 1} ${index + 1}`)
    expect(await replay(await OrbiterConnection.open(settings), 0, 1)).toEqual(numbers)
  } finally {
    // The agent outlives the back end that started it, so it is ended by its folder, also after a
    // failed check.
    endProcessesNaming(settings.folder)
  }
})

test('a program that prints much and ends at once loses nothing, also while nobody reads', async () => {
  await using orbiter = await startOrbiter()
  const first = await orbiter.connect()
  // More than is kept in memory, so that part of it waits on the disk.
  const line = 'x'.repeat(1000)
  await first.spawn(launchOf('sh', '-c', `yes ${line} | head -n 6000; printf last; echo no >&2; exit 3`))
  first.close()
  await waitUntil(
    async () => (await OrbiterConnection.open({ ...orbiter.settings, probe: true })).welcome.rx.hwm > 6000,
    {
      what: 'the last line',
    },
  )
  const seen = await replay(await orbiter.connect())
  // 6000 long lines, the unterminated `last`, one piece of standard error and the exit.
  expect(seen).toHaveLength(6003)
  expect(seen.slice(0, 2)).toEqual(['stderr 1 no\n', `rx 1 ${line}`])
  expect(seen.slice(-3)).toEqual([`rx 6000 ${line}`, 'rx 6001 last', 'exit 3'])
  expect(readdirSync(orbiter.settings.folder)).not.toContain('unstored-lines')
  expect(orbiter.log).toBe('')
})

test('standard error is kept in part, and the back end learns what it missed', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  await connection.spawn(launchOf('sh', '-c', 'yes complaint | head -c 3000000 >&2; echo done'))
  const probe = () => OrbiterConnection.open({ ...orbiter.settings, probe: true })
  await waitUntil(async () => (await probe()).welcome.rx.hwm === 1, { what: 'the end' })
  // The connection fails when a number is missing without a gap that names it.
  const gaps: unknown[] = []
  await connection.attach({ rx: 0, tx: 0 }, (frame) => {
    if (frame.t === 'stderr' && frame.gap) gaps.push(frame.gap)
  })
  expect(gaps).toHaveLength(1)
})

test('an agent that writes a message too large to store is ended, and its next back end learns why', async () => {
  await using orbiter = await startOrbiter()
  const first = await orbiter.connect()
  // The zero bytes hold no line break and so form one message. The `sleep` keeps the shell from
  // ending by itself just after.
  const { agentPid } = await first.spawn(launchOf('sh', '-c', 'echo fine; head -c 9000000 /dev/zero; sleep 60'))
  first.close()
  await waitUntil(async () => !(await isProcessAlive(agentPid)), { what: 'the agent to end' })

  const next = await orbiter.connect()
  const news: unknown[] = []
  next.onStatusChanged((reason) => news.push(reason))
  await next.attach({ rx: 0, tx: 0 }, (frame) => void news.push(frame.t))
  // The exit may arrive during the attach or after it. Reading when it is already there would wait
  // for a frame that need not come.
  if (news.length < 3) news.push((await next.read()).t)
  expect(news).toEqual(['record-too-large', 'frame', 'exit'])
})

test('the token stays out of everything that other programs can see', async () => {
  await using orbiter = await startOrbiter()
  const connection = await orbiter.connect()
  const { agentPid } = await connection.spawn(launchOf('sleep', '60'))
  for (const pid of [orbiter.pid, agentPid]) {
    for (const file of ['cmdline', 'environ']) {
      expect(readFileSync(`/proc/${pid}/${file}`, 'utf8')).not.toContain(orbiter.settings.token)
    }
  }
  // In `environ` each variable ends with a zero byte, so this is an environment of `PATH` alone.
  expect(readFileSync(`/proc/${agentPid}/environ`, 'utf8')).toBe(`PATH=${process.env.PATH}\0`)
})
