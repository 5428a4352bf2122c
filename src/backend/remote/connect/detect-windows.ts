import type { SshCommandExecutor } from '../ssh/ssh-executor.ts'

/** Runs a command that prints its version on Windows alone, whichever shell receives it. */
export async function detectWindows(executor: Pick<SshCommandExecutor, 'execRaw'>): Promise<boolean> {
  const { stdout, stderr, exitCode } = await executor.execRaw('cmd /d /c ver')
  // The client's own failure says nothing of the host.
  if (exitCode === 255) throw new Error(stderr.trim() || 'The host cannot be reached.')
  return /Microsoft Windows/i.test(stdout)
}
