import { hasSystemProgram, type SystemProgramName } from '../../scripts/setup/system-programs.ts'

/**
 * Why a test that needs this program is skipped, or nothing. CI skips none: there the test runs, and fails.
 *
 *     test('…', ({ skip }) => { skipWithout('gpg', skip); … })
 */
export function missingProgram(name: SystemProgramName): string | undefined {
  return process.env.CI || hasSystemProgram(name) ? undefined : `${name} is not installed`
}

export function skipWithout(name: SystemProgramName, skip: (condition: boolean, note?: string) => void): void {
  const reason = missingProgram(name)
  skip(reason !== undefined, reason)
}
