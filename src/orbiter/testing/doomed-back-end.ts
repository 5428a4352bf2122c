/** For tests: a back end that starts the program it is given in an Orbiter, prints how to reach it, and waits for its end. */
import type { HostedLaunch } from '#common/orbiter/frames.ts'
import { startOrbiter } from './running-orbiter.ts'

const orbiter = await startOrbiter()
const connection = await orbiter.connect()
await connection.spawn(JSON.parse(process.argv[2]!) as HostedLaunch)
console.log(JSON.stringify(orbiter.settings))
