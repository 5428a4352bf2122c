import { chmodSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { constants, tmpdir } from 'node:os'
import { join } from 'node:path'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import {
  canListProcesses,
  listDescendantsSync,
  readProcessTableSync,
} from '#backend/foundation/processes/process-table.ts'
import { findProcessesNaming } from '#test/kit/processes.ts'

const patienceMs = 10_000
const npmCheckMs = 500
const removal = { recursive: true, force: true, maxRetries: 5, retryDelay: 50 }
const temporaryVariables = process.platform === 'win32' ? ['TEMP', 'TMP'] : ['TMPDIR']
/** A home folder may have to lie outside of the temporary ones. */
const folderElsewhere = /\/var\/tmp\/orvane-test-\w{6}\b/g

/**
 * Runs a command that starts programs which are made to outlive others. Whoever stops it by a signal gets back a machine
 * without any of them. All that it starts gets a temporary folder of this run, which tells them from everybody else's.
 */
export async function runStoppable(work: () => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'orvane-'))
  // As open as the one that it stands in for: some programs run as somebody else.
  chmodSync(folder, 0o1777)
  for (const name of temporaryVariables) process.env[name] = folder

  const stop = (signal: NodeJS.Signals) => {
    endAll(folder)
    // Whatever is to be tidied when this process ends now finds nobody who still writes.
    process.exit(128 + constants.signals[signal])
  }
  // Others listen to these signals, too, and would take their time.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.prependListener(signal, stop)
  process.once('exit', () => rmSync(folder, removal))
  const npm = findNpm()
  if (npm !== undefined) setInterval(() => isPidTaken(npm) || stop('SIGTERM'), npmCheckMs).unref()
  return work()
}

/** A signal to npm alone ends npm and at most the shell in between, which passes none on. */
function findNpm(): number | undefined {
  if (process.env.npm_lifecycle_event === undefined || !canListProcesses(process.platform)) return undefined
  const rows = new Map(readProcessTableSync().map((row) => [row.pid, row]))
  let row = rows.get(process.ppid)
  while (row && !/(^|[/ ])npm(-cli\.js)?( |$)/.test(row.args)) row = rows.get(row.ppid)
  return row?.pid
}

/** Looks again and again: what is ended may have started others meanwhile. */
function endAll(folder: string): void {
  const elsewhere = new Set<string>()
  const deadline = Date.now() + patienceMs
  for (let pids = listStarted(folder); pids.length > 0 && Date.now() < deadline; pids = listStarted(folder)) {
    for (const pid of pids) {
      try {
        for (const [path] of readFileSync(`/proc/${pid}/environ`, 'utf8').matchAll(folderElsewhere)) elsewhere.add(path)
      } catch {
        // Only Linux tells, and only while it runs.
      }
      try {
        process.kill(pid, 'SIGKILL')
      } catch {
        // It ended meanwhile.
      }
    }
    // Nothing else is to happen here any more.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
  }
  for (const path of elsewhere) rmSync(path, removal)
}

function listStarted(folder: string): number[] {
  const below = canListProcesses(process.platform) ? listDescendantsSync(process.pid) : []
  const living = below.filter(({ stat }) => !stat.startsWith('Z')).map(({ pid }) => pid)
  return [...new Set([...living, ...findProcessesNaming(folder)])]
}
