import { parseCLI } from 'vitest/node'
import { provideSystemPrograms, testPrograms } from '../setup/system-programs.ts'
import { findChangedTests } from './changed-tests.ts'
import check from './check.ts'
import { runTests } from './second-try.ts'
import { runStoppable } from './stoppable.ts'
import { findMissingPath } from './tool.ts'

/**
 * Types, lint and every test, or those of the paths that are named. `--changed` leaves out the tests that nothing reaches
 * which differs from where the branch left `main`, or from a revision: `--changed=HEAD~3`. Options such as `-t NAME` go to
 * the test runner.
 */
export default (args: string[]): Promise<number> => runStoppable(() => test(args))

async function test(args: string[]): Promise<number> {
  const { filter: paths, options: given } = parseCLI(['vitest', 'run', ...args])
  const { changed: since, ...options } = given
  const missing = findMissingPath(paths)
  if (missing) {
    console.error(`There is no ${missing} in this project.`)
    return 1
  }
  const changed = since === undefined || since === false ? null : findChangedTests(since, paths)
  // The checks need none of these programs, and their installation leaves most of the machine idle.
  const checking = check(paths)
  const isProvided = await provideSystemPrograms(testPrograms, 'The tests need programs that this machine lacks.')
  const checked = await checking
  if (!isProvided) return 1
  if (changed?.length === 0) {
    console.log('No test is reached by what has changed.')
    return checked
  }
  const filter = changed ?? paths
  const { passed, skipped, failures, exitCode } = await runTests(filter, {
    ...options,
    passWithNoTests: filter.length > 0,
  })
  if (checked !== 0) console.error('Types, lint or format have faults: see above.')
  console.log(`${passed} passed, ${failures.length} failed, ${skipped} skipped`)
  return checked || exitCode
}
