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
  const vitest = await startVitest('test', filter, { ...options, passWithNoTests: filter.length > 0 })
  const tests = vitest.state.getTestModules().flatMap((module) => [...module.children.allTests()])
  const count = (state: string) => tests.filter((each) => each.result().state === state).length
  const broken = vitest.state.getTestModules().filter((module) => module.errors().length > 0).length
  const failed = count('failed') + broken
  const retried = tests.filter((each) => each.diagnostic()?.flaky)
  await vitest.close()
  for (const each of retried) {
    const { module, fullName } = each
    console.error(`Passed only at the second try, which is a fault to mend: ${module.relativeModuleId} > ${fullName}`)
    const [first] = each.result().errors ?? []
    console.error(`  ${(first?.stack ?? first?.message ?? '').split('\n').slice(0, 4).join('\n  ')}`)
  }
  if (checked !== 0) console.error('Types, lint or format have faults: see above.')
  console.log(`${count('passed')} passed, ${failed} failed, ${count('skipped')} skipped`)
  return checked || Number(process.exitCode ?? 0) || (failed > 0 ? 1 : 0)
}
