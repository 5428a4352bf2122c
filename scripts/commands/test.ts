import { parseCLI } from 'vitest/node'
import { provideSystemPrograms, testPrograms } from '../setup/system-programs.ts'
import check from './check.ts'
import { runTests } from './second-try.ts'
import { runStoppable } from './stoppable.ts'
import { findMissingPath } from './tool.ts'

/** Types, lint and every test, or those of the paths that are named; options such as `-t NAME` go to the test runner. */
export default (args: string[]): Promise<number> => runStoppable(() => test(args))

async function test(args: string[]): Promise<number> {
  const { filter, options } = parseCLI(['vitest', 'run', ...args])
  const missing = findMissingPath(filter)
  if (missing) {
    console.error(`There is no ${missing} in this project.`)
    return 1
  }
  // The checks need none of these programs, and their installation leaves most of the machine idle.
  const checking = check(filter)
  const isProvided = await provideSystemPrograms(testPrograms, 'The tests need programs that this machine lacks.')
  const checked = await checking
  if (!isProvided) return 1
  const { passed, skipped, failures, exitCode } = await runTests(filter, {
    ...options,
    passWithNoTests: filter.length > 0,
  })
  if (checked !== 0) console.error('Types, lint or format have faults: see above.')
  console.log(`${passed} passed, ${failures.length} failed, ${skipped} skipped`)
  return checked || exitCode
}
