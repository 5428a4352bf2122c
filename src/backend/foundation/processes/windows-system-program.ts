import { win32 } from 'node:path'

/** By its full path: a bare name would first be looked for in the current folder, which may be anyone's repository. */
export function windowsSystemProgram(...path: string[]): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', ...path)
}

/** Git for Windows brings a `tar` that takes `C:` for another machine, and its terminal finds that one first. */
export const tarProgram = (): string => (process.platform === 'win32' ? windowsSystemProgram('tar.exe') : 'tar')
