import { isRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { printTerminalText } from '#common/text/terminal-escapes.ts'
import { fatalExitCode } from '../process/errors.ts'

/** What git printed when it failed, found in the failure itself or in the one that it wraps. */
export function failureOutput(failure: unknown): { stdout: string; stderr: string } {
  if (!isRecord(failure)) return { stdout: '', stderr: '' }
  const { stdout, stderr, original } = failure
  if (typeof stdout !== 'string' && typeof stderr !== 'string') return failureOutput(original)
  return {
    stdout: typeof stdout === 'string' ? stdout : '',
    stderr: typeof stderr === 'string' ? printTerminalText(stderr) : '',
  }
}

/** Whether git itself failed: it ends with 128 where it can't go on. After a hook that refuses, it ends with 1. */
export function isFatal(failure: unknown): boolean {
  if (!isRecord(failure)) return true
  const { exitCode, original } = failure
  return typeof exitCode === 'number' ? exitCode === fatalExitCode : original === undefined || isFatal(original)
}

/**
 * The text of both outputs, since git reports conflicts on the one and most failures on the other; else the message.
 */
export function failureText(failure: unknown): string {
  const { stdout, stderr } = failureOutput(failure)
  return stdout || stderr ? `${stderr}\n${stdout}` : errorMessage(failure)
}
