import { codeOf } from '../files/error-codes.ts'

/** Whether some process has the pid now. It may be another one than the caller knows. */
export function isPidTaken(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (err) {
    return codeOf(err) === 'EPERM'
  }
}
