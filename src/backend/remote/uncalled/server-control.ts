/*
 * Checks, reads and starts a server in a folder on a host, by sending small shell scripts through
 * the executor. Starting launches the server unless one is already owned, then polls the stamps
 * until they parse or the time runs out. The stamps are the pid, port, token and host, and they
 * count only if the same script confirms that the process belongs to that folder.
 */
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { RemoteExecutor } from '../remote-executor.ts'
import {
  buildClearStaleStampsFragment,
  buildLaunchFragment,
  confirmOwnServerFragment,
  readStamp,
  type DaemonStartOptions,
} from '../install/posix/running-server.ts'
import { parseDaemonStamps, type DaemonStamps } from '../install/probe.ts'
import { remoteDaemonPaths, type RemoteRootOptions } from '../install/server-layout.ts'

const startBudgetMs = 90_000
const pollMs = 250
const separator = '---'

type HostShell = Pick<RemoteExecutor, 'execFile'>

const runShell = (executor: HostShell, script: string) => executor.execFile('sh', ['-c', script])

/** Whether the process is the server of that folder, and runs. */
export async function isOwnServerAlive(
  executor: HostShell,
  pid: number,
  options: RemoteRootOptions = {},
): Promise<boolean> {
  const check = confirmOwnServerFragment('pid', 'owned', remoteDaemonPaths(options))
  // The fragment sits between the two statements with nothing added, so its own text has to
  // separate them.
  const { stdout } = await runShell(executor, `pid=${pid}${check}echo "$owned"`)
  return stdout.trim() === '1'
}

/** How to reach the server of a folder; nothing unless it runs. */
export async function readDaemonStamps(
  executor: HostShell,
  options: RemoteRootOptions = {},
): Promise<DaemonStamps | undefined> {
  const paths = remoteDaemonPaths(options)
  const { pidFile, portFile, tokenFile, hostFile } = paths
  // The `echo` after each `cat` puts the next separator on a line of its own, even if the file
  // lacks a final line break or does not exist.
  const script = `
${readStamp('pid', pidFile)}
${confirmOwnServerFragment('pid', 'owned', paths)}
echo "$pid"
${[portFile, tokenFile, hostFile].map((file) => `echo ${separator}\ncat ${file} 2>/dev/null\necho`).join('\n')}
echo ${separator}
echo "$owned"
`
  const { stdout, exitCode } = await runShell(executor, script)
  if (exitCode !== 0) return undefined
  // Output such as `42`, `---`, `8080` and so on splits into five parts, the last being the
  // ownership flag. Output that was cut short leaves `owned` undefined, which counts as not
  // running.
  const [pid = '', port = '', token = '', host = '', owned] = stdout.split(`${separator}\n`).map((part) => part.trim())
  return owned === '1' ? parseDaemonStamps({ pid, port, token, host }) : undefined
}

/** Starts an installed server, and answers once it can be reached. A running server is answered as it is. */
export async function startRemoteDaemon(
  executor: HostShell,
  timeoutMs: number = startBudgetMs,
  { remoteRoot, ...options }: DaemonStartOptions & RemoteRootOptions = {},
): Promise<DaemonStamps> {
  const root = remoteRoot === undefined ? {} : { remoteRoot }
  const paths = remoteDaemonPaths(root)
  // With `set -e` a failing setup step ends the script with an error instead of going on to the
  // launch. The umask comes before `mkdir`, so a folder made here is closed to other users.
  const launch = await runShell(
    executor,
    `set -e
umask 077
mkdir -p ${paths.dataDir}
${buildClearStaleStampsFragment(paths)}
if [ "$server_owned" = 0 ]; then
${buildLaunchFragment(paths, options)}
fi`,
  )
  if (launch.exitCode !== 0)
    throw new Error(`The server could not be started on the host: ${launch.stderr.trim().slice(-500)}`)
  // The time starts after the launch script has returned. With the defaults that allows at most
  // 360 rounds, and a slow last read can overrun the deadline.
  const deadline = Date.now() + timeoutMs
  while (Date.now() < deadline) {
    await sleep(pollMs)
    const stamps = await readDaemonStamps(executor, root)
    if (stamps) return stamps
  }
  const { stdout } = await runShell(executor, `tail -n 40 ${paths.logFile} 2>/dev/null`)
  throw new Error(
    `orvane-server daemon did not become ready within ${timeoutMs}ms. Server log tail:\n${stdout.trimEnd() || '(empty)'}`,
  )
}
