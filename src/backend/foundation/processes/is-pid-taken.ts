import { codeOf } from '../files/error-codes.ts'

/** Some process has the pid now; whose it is has to be found out by other means. */
export function isPidTaken(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (err) {
    return codeOf(err) === 'EPERM'
  }
}
