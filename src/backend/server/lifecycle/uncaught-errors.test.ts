/*
 * Runs the filter in a separate Node process, because errors that nobody caught would otherwise
 * reach the test runner's own handlers.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

/**
 * The logger's `error` throws on purpose, so the filter must also survive a broken log. The inner
 * `setImmediate` is queued before the throw, so 'alive' is printed only if the process outlasts
 * it.
 */
const program = `
  import { installUncaughtErrorFilter } from '${new URL('uncaught-errors.ts', import.meta.url).href}'
  const at = (scope) => ({
    child: at,
    debug: (message) => console.log(scope, message),
    error(message, { err }) {
      console.log(message, '|', err.message)
      throw new Error('The log is broken, too')
    },
  })
  installUncaughtErrorFilter(at(''))
  Promise.reject(AbortSignal.abort().reason)
  Promise.reject(Object.assign(new Error('gone'), { code: 'ECONNRESET' }))
  setImmediate(() => {
    setImmediate(() => console.log('alive'))
    throw 'a text'
  })
`

test('what nobody caught is logged by its kind, and the process goes on', () => {
  const output = execFileSync(process.execPath, ['--input-type=module', '--eval', program], { encoding: 'utf8' })
  expect(output.trim().split('\n')).toEqual([
    'git swallowed benign git cancellation (unhandledRejection)',
    'net swallowed transient network error (unhandledRejection)',
    "uncontrolled exception (uncaughtException): not exiting, surface bug at source | uncaughtException: 'a text'",
    'alive',
  ])
})
