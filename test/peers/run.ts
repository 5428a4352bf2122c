import { discover } from '#test/discover.ts'

/** A run against real outside programs that are too large for `npm test`. It installs them into `.cache` itself. */
export interface Peer {
  what: string
  /** Throws when Orvane and the program don't work together. */
  run(): Promise<void>
}

/** Runs every `NAME.peer.ts` of this folder, or those that are named. */
export default async function runPeers(names: string[]): Promise<number> {
  let failed = 0
  for (const { name, load } of discover(import.meta.url, '.peer.ts', names)) {
    const peer = await load<Peer>()
    console.log(`${name}: ${peer.what}`)
    try {
      await peer.run()
      console.log('  works')
    } catch (err) {
      failed++
      console.error('  FAILED', err)
    }
  }
  return failed === 0 ? 0 : 1
}
