import { win32 } from 'node:path'

/**
 * The full path of a program that belongs to Windows. A bare name would first be looked for in the current folder,
 * which may be anyone's repository.
 */
export function windowsSystemProgram(...path: string[]): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', ...path)
}

/**
 * Windows' own `tar`. Git for Windows brings another one, which takes `C:` for the name of a machine, and which its
 * terminal finds first.
 */
export const tarProgram = (): string => (process.platform === 'win32' ? windowsSystemProgram('tar.exe') : 'tar')
