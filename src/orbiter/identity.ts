import { noSuchProcessExitCode, probeProcessIdentity } from '#backend/foundation/processes/identity.ts'

/** Answers the exit code. Nobody may take a process for dead that just could not be seen. */
export async function printIdentity(pid: string): Promise<number> {
  const probe = /^\d+$/.test(pid) ? await probeProcessIdentity(Number(pid)) : null
  if (probe?.status === 'found') {
    process.stdout.write(`${probe.identity.startIdentity}\n`)
    return 0
  }
  if (probe?.status === 'dead') return noSuchProcessExitCode
  process.stderr.write(`${probe?.reason ?? 'Usage: orvane-orbiter --identity PID'}\n`)
  return 1
}
