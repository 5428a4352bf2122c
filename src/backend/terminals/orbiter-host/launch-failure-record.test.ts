/*
 * Checks how a failed launch turns into the record that is kept of it. A table runs failures of
 * several kinds through describeLaunchFailure on a given platform, then reads the record back with
 * the shared parser. The last test notes a launch context on an error and follows its error output
 * into the record. The small builders above the table supply a fixed environment and errors with
 * system codes, so no result depends on the machine.
 */
import { expect, test } from 'vitest'
import { parseLaunchFailureRecord } from '#common/records/launch-failure.ts'
import { OrbiterPeerGoneError, OrbiterRejectedError, OrbiterSpawnError } from '../orbiter-link/errors.ts'
import {
  OrbiterClosedBeforeWelcomeError,
  OrbiterExecError,
  OrbiterHostError,
  OrbiterLaunchPreparationError,
} from './errors.ts'
import { noteLaunchContext } from './launch-context.ts'
import { describeLaunchFailure } from './launch-failure-record.ts'

const on = (platform: NodeJS.Platform, homeDirectory = '/home/ann') => ({
  platform,
  arch: 'x64',
  appVersion: '1.2.3',
  homeDirectory,
})
/**
 * The code must be a property, as on Node's own system errors, because the message alone wouldn't
 * carry it into the record.
 */
const systemError = (code: string) => Object.assign(new Error(code), { code })
const exec = (code: string) => new OrbiterExecError(systemError(code))
const inHost = (code: 'startup-failed' | 'busy' | 'spawn-unknown', cause?: Error) =>
  new OrbiterHostError(code, 'no', { cause })

test.each([
  [new OrbiterRejectedError('busy'), 'linux', { stage: 'connect', code: 'rejected-busy' }],
  [new OrbiterClosedBeforeWelcomeError(new OrbiterPeerGoneError('x')), 'linux', { stage: 'connect' }],
  [inHost('busy'), 'linux', { stage: 'connect', code: 'busy' }],
  [inHost('startup-failed', exec('EACCES')), 'linux', { stage: 'orbiter-spawn', cause: 'not-executable' }],
  [inHost('spawn-unknown', systemError('ENOSPC')), 'linux', { stage: 'child-spawn', cause: undefined }],
  [new OrbiterSpawnError('no', 'EACCES'), 'linux', { stage: 'child-spawn', code: 'EACCES', cause: undefined }],
  [exec('ENOENT'), 'win32', { stage: 'runtime', code: 'ENOENT', cause: 'blocked' }],
  [exec('ENOENT'), 'linux', { stage: 'runtime', code: 'ENOENT', cause: undefined }],
  [
    new OrbiterLaunchPreparationError('orbiter.stage-runtime', new Error('x'), 'blocked'),
    'linux',
    { stage: 'runtime', cause: 'blocked', step: 'orbiter.stage-runtime', reason: 'blocked' },
  ],
  [new OrbiterLaunchPreparationError('a', systemError('ENOSPC')), 'darwin', { cause: 'disk-full', reason: undefined }],
  ['just a text', 'linux', { stage: 'runtime', code: 'unknown', cause: undefined }],
  [undefined, 'linux', { stage: 'runtime', code: 'unknown', cause: undefined }],
] as const)('%s on %s is kept as %o', (failure, platform, expected) => {
  const record = describeLaunchFailure(failure, on(platform))
  // The record leaves out a cause or reason that it doesn't have, while toMatchObject wants each
  // expected key to be present, even for undefined. The defaults supply these keys.
  expect({ cause: undefined, reason: undefined, ...record }).toMatchObject(expected)
  expect(parseLaunchFailureRecord(record)).toEqual(record)
})

test('what the Orbiter wrote goes along without secrets and the name of the home', () => {
  const failure = new OrbiterHostError('startup-failed', 'no')
  // The context is noted on the inner error but looked up from the outer one, so the search has to
  // follow the cause.
  const wrapped = new Error('outer', { cause: failure })
  const tailOf = (stderrTail: string) => {
    noteLaunchContext(failure, { stderrTail, runtimeDigest: 'd', exitSignal: 'SIGKILL' })
    return describeLaunchFailure(wrapped, on('win32', 'C:\\Users\\Ann')).stderrTail
  }
  expect(tailOf('at c:/users/ann/x.js and C:\\Users\\Ann\\y\r\nAPI_KEY=abc123')).toBe(
    'at ~/x.js and ~\\y\nAPI_KEY=[redacted]',
  )
  // Output of nothing but white space leaves no tail at all, not an empty one.
  expect(tailOf('\n  \n')).toBeUndefined()
  // The context of the last tailOf call still holds, and on macOS its SIGKILL is what makes the
  // cause 'blocked'.
  expect(describeLaunchFailure(failure, on('darwin'))).toMatchObject({ cause: 'blocked', runtimeDigest: 'd' })
  expect(Object.keys(failure)).not.toContain('stderrTail')
})
