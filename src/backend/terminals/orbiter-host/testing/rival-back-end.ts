import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { OrbiterHostError } from '../errors.ts'
import { openTestInstallation } from './test-installation.ts'

/** For tests: a back end of the given folder that tries to take a session's Orbiter over, and keeps what it got. */
const [, , folder = '', sessionId = ''] = process.argv
const { installation } = openTestInstallation(folder, createRecordingLogger())
console.log('ready')
process.stdin.once('data', () => {
  void installation.open({ sessionId, adapterId: 'codex' }).then(
    ({ record }) => console.log(`got ${record.agent?.pid}`),
    (err: unknown) => console.log(`failed ${err instanceof OrbiterHostError ? err.code : String(err)}`),
  )
})
