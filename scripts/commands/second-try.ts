import { relative } from 'node:path'
import { startVitest } from 'vitest/node'

interface TestReport {
  passed: number
  skipped: number
  failures: Failure[]
  exitCode: number
}

interface Failure {
  name: string
  reason: string
}

type Options = Parameters<typeof startVitest>[2]

/** How many files are tried again: a busy machine explains no more. */
const mostSecondTries = 30

/**
 * Whoever tests at their desk sees every failure. CI decides on hours of work: files that failed beside all others run once
 * more from their start, nearly alone. That a file left an error behind counts as its failure, even if its tests passed.
 */
export async function runTests(filter: string[], options: Options): Promise<TestReport> {
  const first = await runOnce(filter, options)
  const { failedFiles } = first
  const isWorthAnotherTry = process.env.CI && failedFiles.length > 0 && failedFiles.length <= mostSecondTries
  if (!isWorthAnotherTry) return first
  const second = await runOnce(failedFiles, { ...options, maxWorkers: 2 })
  // An error that no file answers for can't be tried again.
  const failures = [...first.failures.filter(({ file }) => file === undefined), ...second.failures]
  const mended = first.failures.filter((each) => !failures.some(({ name }) => name === each.name))
  for (const { name, reason } of mended) {
    console.error(`Passed only at the second try, which is a fault to mend: ${name}\n  ${reason}`)
  }
  return {
    passed: first.passed + mended.filter(({ isTest }) => isTest).length,
    skipped: first.skipped,
    failures,
    exitCode: second.exitCode || (failures.length > 0 ? 1 : 0),
  }
}

async function runOnce(filter: string[], options: Options) {
  const vitest = await startVitest('test', filter, options)
  const modules = vitest.state.getTestModules()
  const tests = modules.flatMap((module) => [...module.children.allTests()])
  const count = (state: string) => tests.filter((each) => each.result().state === state).length
  const failed = [
    ...tests.filter((each) => each.result().state === 'failed'),
    ...modules.flatMap((module) => [module, ...module.children.allSuites()]).filter((each) => each.errors().length > 0),
  ].map((each) => {
    const [error] = each.type === 'test' ? (each.result().errors ?? []) : each.errors()
    const module = each.type === 'module' ? each : each.module
    const name = each.type === 'module' ? 'the file itself' : each.fullName
    return {
      file: module.moduleId as string | undefined,
      isTest: each.type === 'test',
      name: `${module.relativeModuleId} > ${name}`,
      reason: firstLines(error),
    }
  })
  const stray = vitest.state.getUnhandledErrors().map((each) => {
    const error = each as StrayError
    const file = error.VITEST_TEST_PATH
    const place = file === undefined ? 'the run itself' : relative(vitest.config.root, file)
    return { file, isTest: false, name: `${place} > an error outside of its tests`, reason: firstLines(error) }
  })
  await vitest.close()
  const failures = [...failed, ...stray]
  const exitCode = Number(process.exitCode ?? 0) || (failures.length > 0 ? 1 : 0)
  process.exitCode = 0
  return {
    passed: count('passed'),
    skipped: count('skipped'),
    failedFiles: [...new Set(failures.flatMap(({ file }) => file ?? []))],
    failures,
    exitCode,
  }
}

/** What nothing caught. Vitest names the file that was running then, if there was one. */
interface StrayError {
  message?: string
  stack?: string
  VITEST_TEST_PATH?: string
}

/** A stack may begin with another message: for a test that ran out of time it says nothing of that. */
function firstLines(error: { message?: string; stack?: string } | undefined): string {
  const message = error?.message?.split('\n').slice(0, 3) ?? []
  const places = error?.stack?.split('\n').filter((line) => /^\s+at /.test(line)) ?? []
  return [...message, ...places.slice(0, 3)].join('\n  ')
}
