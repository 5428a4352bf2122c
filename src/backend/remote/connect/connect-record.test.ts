import { expect, test } from 'vitest'
import { StallDeadlineError } from '../install/stall-deadline.ts'
import { SshAuthNeededError, SshBinaryMissingError } from '../ssh/ssh-errors.ts'
import { RemoteForwardingRefusedError, RemoteServerStoppedError } from './connect-errors.ts'
import { remoteFailureCode } from './failure-code.ts'
import { createStageTimer } from './stage-timer.ts'
import { planRemoteStart } from './start-plan.ts'

test.each([
  [new StallDeadlineError('stall', 1, 'probe'), 'stall'],
  [new StallDeadlineError('ceiling', 1, 'upload'), 'ceiling'],
  [new SshBinaryMissingError('scp', 'scp not found'), 'ssh-binary-missing'],
  [new SshAuthNeededError('no'), 'auth-needed'],
  [new RemoteServerStoppedError('host'), 'server-stopped'],
  [new RemoteForwardingRefusedError('administratively prohibited').message, 'forwarding-refused'],
  [new Error('what else'), 'other'],
])('%s is recorded as %s', (failure, code) => {
  expect(remoteFailureCode(failure)).toBe(code)
})

test('stretches of one stage are added up, in the order in which the stages came', () => {
  let now = 0
  const timer = createStageTimer(() => now)
  for (const [at, stage] of [
    [0, 'detecting'],
    [10.4, 'probing'],
    [20, 'probing'],
    [30.4, 'detecting'],
    [35, 'waiting-lock'],
  ] as const) {
    now = at
    timer.enter(stage)
  }
  now = 40
  const { fields, summary } = timer.finish()
  expect(summary).toBe('detecting 15ms, probing 20ms, waiting-lock 5ms')
  expect(fields).toMatchObject({ detectingMs: 15, probingMs: 20, waitingLockMs: 5, uploadingMs: null })
  expect(createStageTimer().finish().summary).toBe('')
})

const daemon = { pid: 1, port: 2, token: 't', host: '127.0.0.1' }
const prepared = {
  needsInstall: true,
  probeVersion: 'old',
  incomingDirName: '.incoming-x',
  layerFiles: [],
  spent: false,
  consume: () => true,
  discard: async () => {},
}

test.each([
  { name: 'an empty host', probe: {}, options: {}, kind: 'install' },
  { name: 'the right build, not running', probe: { installedVersion: 'new' }, options: {}, kind: 'spawn' },
  { name: 'a booting server', probe: { installedVersion: 'new', daemonBooting: true }, options: {}, kind: 'spawn' },
  { name: 'a server of another build', probe: { installedVersion: 'old', daemon }, options: {}, kind: 'warm' },
  {
    name: 'a server to replace',
    probe: { installedVersion: 'old', daemon },
    options: { replaceRunning: true },
    kind: 'install',
  },
  {
    name: 'a server to restart',
    probe: { installedVersion: 'new', daemon },
    options: { replaceRunning: true },
    kind: 'spawn',
  },
  { name: 'a prepared update', probe: { installedVersion: 'old', daemon }, options: { prepared }, kind: 'install' },
  {
    name: 'an update that was used up',
    probe: { installedVersion: 'old', daemon },
    options: { prepared: { ...prepared, spent: true }, replaceRunning: true },
    kind: 'warm',
  },
])('$name leads to $kind', ({ probe, options, kind }) => {
  const nothing = { os: 'Linux', arch: 'x86_64', installedVersion: undefined, daemon: undefined, daemonBooting: false }
  const found = { ...nothing, stoppedOnPurpose: false, pwshPath: undefined, layerStamps: {}, ...probe }
  expect(planRemoteStart(found, 'new', options).kind).toBe(kind)
})
