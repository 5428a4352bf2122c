import { parseCLI, startVitest } from 'vitest/node'
import { provideSystemPrograms, testPrograms } from '../setup/system-programs.ts'
import check from './check.ts'
import { findMissingPath } from './tool.ts'

/** Types, lint and every test, or those of the paths that are named; options such as `-t NAME` go to the test runner. */
export default async function test(args: string[]): Promise<number> {
  const { filter, options } = parseCLI(['vitest', 'run', ...args])
  const missing = findMissingPath(filter)
  if (missing) {
    console.error(`There is no ${missing} in this project.`)
    return 1
  }
  if (!(await provideSystemPrograms(testPrograms))) return 1
  const checked = await check(filter)
  const first = await runTests(filter, { ...options, passWithNoTests: filter.length > 0 })
  // Whoever tests at their desk sees every failure. CI decides on hours of work: files that failed beside all others run
  // once more from their start, nearly alone.
  const isWorthAnotherTry =
    process.env.CI && first.failedFiles.length > 0 && first.failedFiles.length <= mostSecondTries
  const second = isWorthAnotherTry ? await runTests(first.failedFiles, { ...options, maxWorkers: 2 }) : null
  const failures = second?.failures ?? first.failures
  for (const { name, reason } of first.failures.filter((each) => !failures.some(({ name }) => name === each.name))) {
    console.error(`Passed only at the second try, which is a fault to mend: ${name}\n  ${reason}`)
  }
  if (checked !== 0) console.error('Types, lint or format have faults: see above.')
  const passed = first.passed + first.failures.length - failures.length
  console.log(`${passed} passed, ${failures.length} failed, ${first.skipped} skipped`)
  return checked || (first.hasStrayErrors ? 1 : (second ?? first).exitCode)
}

/** More than a busy machine explains. */
const mostSecondTries = 30

async function runTests(filter: string[], options: Parameters<typeof startVitest>[2]) {
  const vitest = await startVitest('test', filter, options)
  const modules = vitest.state.getTestModules()
  const tests = modules.flatMap((module) => [...module.children.allTests()])
  const count = (state: string) => tests.filter((each) => each.result().state === state).length
  const failed = [
    ...tests.filter((each) => each.result().state === 'failed'),
    ...modules.flatMap((module) => [module, ...module.children.allSuites()]).filter((each) => each.errors().length > 0),
  ]
  const hasStrayErrors = vitest.state.getUnhandledErrors().length > 0
  await vitest.close()
  const exitCode = Number(process.exitCode ?? 0) || (failed.length > 0 ? 1 : 0)
  process.exitCode = 0
  return {
    passed: count('passed'),
    skipped: count('skipped'),
    failedFiles: modules.filter((module) => module.state() === 'failed').map((module) => module.moduleId),
    failures: failed.map((each) => {
      const [error] = each.type === 'test' ? (each.result().errors ?? []) : each.errors()
      const module = each.type === 'module' ? each : each.module
      const name = each.type === 'module' ? 'the file itself' : each.fullName
      const reason = (error?.stack ?? error?.message ?? '').split('\n').slice(0, 4).join('\n  ')
      return { name: `${module.relativeModuleId} > ${name}`, reason }
    }),
    hasStrayErrors,
    exitCode,
  }
}
