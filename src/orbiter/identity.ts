import { codeOf } from '#backend/foundation/files/error-codes.ts'
import {
  noSuchProcessExitCode,
  probeProcessIdentity,
  type ProcessProbe,
} from '#backend/foundation/processes/identity.ts'

/** Answers the exit code. Nobody may take a process for dead that just could not be seen. */
export async function printIdentity(pid: string): Promise<number> {
  const probe = /^\d+$/.test(pid) ? (askWindows(Number(pid)) ?? (await probeProcessIdentity(Number(pid)))) : null
  if (probe?.status === 'found') {
    process.stdout.write(`${probe.identity.startIdentity}\n`)
    return 0
  }
  if (probe?.status === 'dead') return noSuchProcessExitCode
  process.stderr.write(`${probe?.reason ?? 'Usage: orvane-orbiter --identity PID'}\n`)
  return 1
}

/** Windows itself answers at once, PowerShell after a second. Null when it does not tell, and on other systems. */
function askWindows(pid: number): ProcessProbe | null {
  if (process.platform !== 'win32') return null
  try {
    process.kill(pid, 0)
  } catch (err) {
    if (codeOf(err) === 'ESRCH') return { status: 'dead' }
  }
  try {
    const { dlopen, getRawPointer } = process.getBuiltinModule('node:ffi')
    const { functions } = dlopen('kernel32.dll', {
      OpenProcess: { arguments: ['uint32', 'int32', 'uint32'], return: 'pointer' },
      GetProcessTimes: { arguments: ['pointer', 'pointer', 'pointer', 'pointer', 'pointer'], return: 'int32' },
    })
    const queryLimitedInformation = 0x1000
    const handle = functions.OpenProcess(queryLimitedInformation, 0, pid)
    // When it started and ended, and how long it worked in and outside of Windows.
    const times = new BigUint64Array(new ArrayBuffer(32))
    const at = getRawPointer(times.buffer)
    if (!handle || !functions.GetProcessTimes(handle, at, at + 8n, at + 16n, at + 24n)) return null
    // Windows counts from the year 1601, and PowerShell, whose answers are stored too, from the year 1.
    const ticks = times[0]! + 504_911_232_000_000_000n
    return { status: 'found', identity: { pid, startIdentity: `win32:${ticks}` } }
  } catch {
    return null
  }
}
