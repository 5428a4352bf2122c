import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from '#platform/chromium/find-browser.ts'

/** A page without anything on it never reports a paint. */
export const emptyPage = 'data:text/html,<body style="background:silver">'

/** A command that starts the machine's browser so that it tells when it painted, whoever else drives it. */
export function writeWatchedBrowser(folder: string): string {
  const browser = findBrowser()
  if (!browser) throw new Error('This benchmark needs a browser.')
  const command = join(folder, 'watched-browser')
  writeFileSync(command, `#!/bin/sh\nexec ${browser} --remote-debugging-port=0 "$@"\n`)
  chmodSync(command, 0o755)
  return command
}

export function median(values: number[]): number {
  return values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? Number.NaN
}
