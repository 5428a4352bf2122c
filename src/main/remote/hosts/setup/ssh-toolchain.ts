import { spawn } from 'node:child_process'
import { tmpdir } from 'node:os'
import type { SshToolchain } from '#common/remote/remote-bridge.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'

const startLimitMs = 3_000

export async function detectSshToolchain(): Promise<SshToolchain> {
  const [ssh, sshKeygen, sshKeyscan] = await Promise.all([
    canStartProgram('ssh', ['-V']),
    // Neither has a switch that only tells its version; both end at once on one that they don't know.
    canStartProgram('ssh-keygen', ['-?']),
    canStartProgram('ssh-keyscan', ['-?']),
  ])
  return { ssh, sshKeygen, sshKeyscan }
}

/** Whether a program can be started. What it answers doesn't matter, and one that waits for input is there, too. */
export const canStartProgram = (program: string, args: readonly string[]): Promise<boolean> =>
  new Promise((resolve) => {
    // Windows looks for a program in the current folder first, which may be anyone's repository.
    const child = spawn(program, args, { cwd: tmpdir(), stdio: 'ignore', windowsHide: true })
    const timer = setTimeout(() => {
      child.kill('SIGKILL')
      resolve(true)
    }, startLimitMs)
    child.once('error', (err) => {
      clearTimeout(timer)
      resolve(codeOf(err) !== 'ENOENT' && codeOf(err) !== 'EACCES')
    })
    child.once('exit', () => {
      clearTimeout(timer)
      resolve(true)
    })
  })
