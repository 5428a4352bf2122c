import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { OrbiterHostError } from '../errors.ts'
import { openTestInstallation } from './test-installation.ts'

/**
 * For tests: a back end of the given folder that tries to take over a session's Orbiter, and stays connected to it.
 * With a command it starts that in a new Orbiter instead, and is killed just before the Orbiter is told to start it.
 */
const [, , folder = '', sessionId = '', command] = process.argv
const { db, installation } = openTestInstallation(folder, createRecordingLogger())
console.log('ready')
process.stdin.once('data', () => {
  const launch = command === undefined ? undefined : { command, args: [], env: {}, cwd: '/' }
  const assertLaunchCurrent = () => {
    if (db.getOrbiterSession(sessionId)) process.kill(process.pid, 'SIGKILL')
  }
  void installation.open({ sessionId, adapterId: 'codex', ...(launch && { launch, assertLaunchCurrent }) }).then(
    ({ record }) => console.log(`got ${record.agent?.pid}`),
    (err: unknown) => console.log(`failed ${err instanceof OrbiterHostError ? err.code : String(err)}`),
  )
})
