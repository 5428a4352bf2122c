import { writeSync } from 'node:fs'
import { inspect } from 'node:util'

/** Standard error is a file in the Orbiter's log folder, where a back end reads how it ended. */
export function log(what: string, err?: unknown): void {
  try {
    writeSync(2, `${new Date().toISOString()} ${what}${err === undefined ? '' : `: ${inspect(err)}`}\n`)
  } catch {
    // A full disk is no reason to let the agent go.
  }
}
