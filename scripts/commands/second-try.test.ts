/*
 * Checks how runTests treats an error that belongs to no test, at a desk and in CI. Each case
 * writes two test files into a temporary folder and runs them in a Node.js process of its own,
 * which prints the result as one line of JSON.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'

/** A file whose test passes, and which leaves an error behind whenever it runs, or only for the first time. */
const strayError = (isRepeated: boolean) => `
  import { appendFileSync, readFileSync } from 'node:fs'
  test('passes', async () => {
    const runs = new URL('runs', import.meta.url)
    appendFileSync(runs, '.')
    const isThrown = ${isRepeated} || readFileSync(runs, 'utf8') === '.'
    setImmediate(() => { if (isThrown) throw new Error('Left behind') })
    await new Promise((resolve) => setImmediate(resolve))
  })`

// The stray file adds a dot to the file runs each time. After the first run it holds one dot and
// the error is thrown; after the second it holds two, and only a repeated error comes again.
test.each([
  { name: 'an error that came once is named, and lets CI pass', repeated: false, ci: '1', failed: 0, named: true },
  { name: 'an error that comes again fails CI', repeated: true, ci: '1', failed: 1, named: false },
  { name: 'at a desk, an error that came once fails the run', repeated: false, ci: undefined, failed: 1, named: false },
])('$name', async ({ repeated, ci, failed, named }) => {
  using folder = temporaryFolder({ 'stray.test.js': strayError(repeated), 'fine.test.js': `test('passes', () => {})` })
  const options = { root: folder.path, config: false, globals: true, watch: false }
  const program = `
    import { runTests } from ${JSON.stringify(new URL('second-try.ts', import.meta.url).href)}
    const { passed, failures, exitCode } = await runTests([], ${JSON.stringify(options)})
    console.log(JSON.stringify({ passed, failed: failures.length, exitCode }))`
  await using run = await startProgram({
    command: process.execPath,
    args: ['--input-type=module', '--eval', program],
    env: { CI: ci, VITEST: undefined },
  })
  // Both tests pass in every case, as the error is outside of them. One failure goes with exit
  // code 1, none with 0.
  await run.waitForOutput(new RegExp(JSON.stringify({ passed: 2, failed, exitCode: failed })))
  const notice =
    'Passed only at the second try, which is a fault to mend: stray.test.js > an error outside of its tests'
  expect(run.output.includes(notice)).toBe(named)
})
