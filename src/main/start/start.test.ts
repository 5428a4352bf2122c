import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, expect, test, vi } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import type { Secrets } from '#platform/services.ts'
import { localOrigin, type Session } from '#platform/shell.ts'
import type { VoiceRuntime } from '../native/voice-runtime.ts'
import { installSessionServices } from './default-session.ts'
import { installMediaPermissionPolicy } from './media-permissions.ts'
import { killOrphanAgentProcesses, type RunningProcesses } from './orphan-agents.ts'
import { readBootId, readStartTicks } from './process-facts.ts'
import { createTokenEncryptor } from './token-encryptor.ts'

/**
 * A real process that would run on forever, so that only a kill can end it. `afterAll` catches it
 * where the first test is skipped or fails.
 */
const left = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
const leftPid = left.pid!
afterAll(() => void left.kill('SIGKILL'))

/**
 * Each test spreads this and overrides what matters to it. Unless replaced, the owner is pid 7.
 */
const row = { orvanePid: 7, sessionId: 's', adapterId: 'agent', startedAt: '2026-01-01T00:00:00.000Z' }

test.skipIf(process.platform !== 'linux')(
  'an agent that an earlier run left running is ended and forgotten',
  async () => {
    using test = openTestDatabase()
    const { database: db } = test
    // Read from the living child, so the recorded identity matches what the cleanup reads again,
    // and the verdict is `confirmed`.
    const [bootId, startTicks] = [readBootId(), Number(readStartTicks(leftPid))]
    // With our own pid as `orvanePid`, the row doesn't count as owned by another living instance.
    db.recordRunningProcess({ ...row, orvanePid: process.pid, pid: leftPid, terminalId: 't1', bootId, startTicks })
    // The same pid as ours, and another process.
    db.recordRunningProcess({ ...row, orvanePid: process.pid, pid: process.pid, bootId, startTicks: startTicks - 1 })
    // Listens before the kill, or the exit could pass unheard and the test would wait in vain.
    const ended = once(left, 'exit')
    expect(killOrphanAgentProcesses(db, {}, createTestLogger())).toMatchObject({
      killed: 1,
      pidReused: 1,
      goneTerminalIds: ['t1'],
    })
    expect(await ended).toEqual([null, 'SIGKILL'])
    expect(db.getAllRunningProcesses()).toEqual([])
  },
)

test('of what cannot be ended for certain, nothing is', () => {
  using test = openTestDatabase()
  const { database: db } = test
  const identity = (pid: number) => `linux:${pid}`
  // Pids 1 and 2 have a living owner, 3 is from another boot, 4 is dead, 5 has no identity to
  // compare, and 6 has a different one. The rest keep the identity that matches their pid.
  const rows = [
    { pid: 1, orvanePid: 50 },
    { pid: 2, orvanePid: 50 },
    { pid: 3, bootId: 'old' },
    { pid: 4 },
    { pid: 5, startIdentity: null },
    { pid: 6, startIdentity: 'linux:other' },
    { pid: 7 },
    { pid: 8 },
    { pid: 9 },
  ]
  for (const each of rows)
    db.recordRunningProcess({ ...row, startIdentity: identity(each.pid), terminalId: `t${each.pid}`, ...each })
  const asked: number[] = []
  const processes: RunningProcesses = {
    bootId: () => 'new',
    // Notes each question, so the test can count them. Owner 7 reads as dead, which leaves rows 3
    // to 9 without an owner.
    isAlive: (pid) => (asked.push(pid), pid !== 4 && pid !== row.orvanePid),
    startIdentityOf: identity,
  }
  const kill = (pid: number) => {
    if (pid === 7) throw Object.assign(new Error(), { code: 'ESRCH' })
    // Has no `ESRCH` code, so the process may still run: it is logged as an error, and its
    // terminal isn't reported as gone.
    if (pid === 8) throw new Error('not allowed')
  }
  const lines: string[] = []
  const result = killOrphanAgentProcesses(db, { process: { pid: 60, kill }, processes }, createTestLogger(lines))
  // Only pid 9 is killed. Pids 3, 4 and 7 count as already dead, 6 as reused and 5 as unverified.
  // Pid 8 is in no count, and its terminal is missing below, as is that of 5.
  expect(result).toEqual({
    killed: 1,
    alreadyDead: 3,
    skippedOwnedByOther: 2,
    pidReused: 1,
    skippedUnverified: 1,
    goneTerminalIds: ['t3', 't4', 't6', 't7', 't9'],
  })
  // Two rows name owner 50, but its life is asked for once and remembered.
  expect(asked.filter((pid) => pid === 50)).toHaveLength(1)
  // Everything but the owned rows is forgotten, even 5 and 8, which were left running.
  expect(db.getAllRunningProcesses().map(({ pid }) => pid)).toEqual([1, 2])
  // Cuts off the fields and keeps the message; the first line is about pid 5, the second about pid
  // 8.
  expect(lines.map((line) => line.split(' {')[0])).toEqual([
    'orphan left running: the wall clock says it may not be ours',
    'failed to kill orphan',
  ])
})

test('an agent in its Orbiter outlives every run', () => {
  const deleteRunningProcesses = vi.fn<(pids: number[]) => void>()
  const running = { ...row, terminalId: null, bootId: null, startTicks: null, startIdentity: 'x' }
  const db = {
    getAllRunningProcesses: () => [1, 2].map((pid) => ({ ...running, pid })),
    // One row matches as the Orbiter and the other as its agent. Either match is enough, and it is
    // found before anything is asked about the real processes with these pids.
    listOrbiterSessionOwnerPids: () => [{ sessionId: 's', orbiterPid: 1, agentPid: 2, stopped: false }],
    deleteRunningProcesses,
  }
  expect(killOrphanAgentProcesses(db, {}, createTestLogger()).skippedOwnedByOther).toBe(2)
  expect(deleteRunningProcesses).toHaveBeenCalledWith([])
})

test('what was marked is written before the keyring may hang', async () => {
  const done: string[] = []
  const safeStorage = {
    // `push` returns the new length, so this notes the call and answers true in one go.
    available: () => done.push('asked') > 0,
    encrypt: (text: string) => Buffer.from(text),
  } as unknown as Secrets
  const { tokenEncryptor } = await createTokenEncryptor({
    safeStorage,
    mark: (name) => void done.push(name),
    flushMarks: async () => void done.push('written'),
  })
  // `written` must stand before `asked`: should the keyring block, the mark that the check has
  // begun is already in the log.
  expect(done).toEqual(['safe storage check start', 'written', 'asked', 'safe storage checked'])
  expect([tokenEncryptor.isGuardedBySystem, tokenEncryptor.encrypt('a').toString()]).toEqual([true, 'a'])
})

test('the services of pages start in their order, whatever the old GPU profile says', async () => {
  const done: string[] = []
  const note = (what: string) => () => void done.push(what)
  const lines: string[] = []
  const services = {
    defaultSession: { onPermissionCheck: note('permissions') },
    isConnected: () => false,
    logger: createTestLogger(lines),
    mark: (name: string) => void done.push(name),
    createVoiceRuntime: () => ({}) as VoiceRuntime,
    // The migration fails on purpose. The steps after it must still run, and the failure must show
    // as the one line in the log.
    migrateGpuProfile: () => Promise.reject(new Error('damaged')),
    mirrorVoiceRuntime: note('mirror'),
    installArtifactPreview: note('artifacts'),
    registerVoiceRuntimeIpc: note('channels'),
  }
  await installSessionServices(services)
  const [first, last] = [['permissions', 'media permission policy installed'], 'voice runtime installed']
  // The permission policy has to be the first thing installed, and the closing mark comes only
  // after the channels are registered.
  expect(done).toEqual([...first, 'mirror', 'artifacts', 'channels', last])
  expect(lines).toMatchObject([expect.stringContaining('failed to migrate desktop GPU profile')])
})

test('our own pages and those of connected machines hear the person, and none sees them', () => {
  // Starts out allowing everything, so the expected refusals can only come from the handler that
  // the policy installs.
  let mayUse: Parameters<Session['onPermissionCheck']>[0] = () => true
  const session = { onPermissionCheck: (handler: typeof mayUse) => void (mayUse = handler) }
  installMediaPermissionPolicy(session, (origin) => origin === 'http://far.test', createTestLogger())
  const given = [localOrigin, 'http://far.test', 'http://other.test'].map((origin) =>
    (['microphone', 'camera', 'local-fonts'] as const).filter((permission) => mayUse(permission, origin)),
  )
  // The camera is refused to all three. The connected machine gets the microphone but not the
  // fonts, and an origin without a connection gets nothing.
  expect(given).toEqual([['microphone', 'local-fonts'], ['microphone'], []])
})
