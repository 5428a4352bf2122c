import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { isInstanceRunning, sendToInstance } from '#platform/single-instance.ts'
import { launchCommand } from '#platform/updater/release.ts'

const pollMs = 50

/** Polls until the check holds; false when the time is over first. */
export async function pollUntil(check: () => boolean, limitMs: number): Promise<boolean> {
  for (const giveUpAt = performance.now() + limitMs; !check(); await wait(pollMs)) {
    if (performance.now() > giveUpAt) return false
  }
  return true
}

/** Starts Orvane on a data folder, in a process that outlives this one. */
export function startInstance(dataFolder: string, args: readonly string[]): { hasFailed: () => boolean } {
  const { path, args: base } = launchCommand()
  let hasFailed = false
  const child = spawn(path, [...base, `--user-data-dir=${dataFolder}`, ...args], {
    // The folder that this instance was started in may go.
    cwd: homedir(),
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
  })
  child.once('error', () => (hasFailed = true))
  child.once('exit', (code) => (hasFailed = code !== 0))
  child.unref()
  return { hasFailed: () => hasFailed }
}

/** Hands arguments to the instance of a data folder, and starts one where none runs. */
export async function reachInstance(dataFolder: string, args: readonly string[]): Promise<void> {
  const isTaken = isInstanceRunning(dataFolder) && (await sendToInstance(dataFolder, args))
  if (!isTaken) startInstance(dataFolder, args)
}
