/*
 * Drives the crash reporter through a fake client, which keeps the options it is started with and
 * the errors it is handed. Most tests call the hooks in those options directly, as the reporting
 * library would, and compare what comes back. The connection behind `reportError` is module state:
 * it outlasts a test, and each new start replaces it.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { RequestContract } from '#contract/index.ts'
import { reportableArguments } from './call-arguments.ts'
import { initCrashReporter, reportError, type CrashReporterOptions, type ReportContext } from './crash-reporter.ts'

const build = { dsn: 'https://key@reports.test/1', environment: 'production', version: '1.2.3' }

function startReporter() {
  let options: CrashReporterOptions | undefined
  const captured: [unknown, ReportContext?][] = []
  const client = {
    start: (given: CrashReporterOptions) => void (options = given),
    capture: (...report: [unknown, ReportContext?]) => void captured.push(report),
  }
  // The empty `env` keeps the test runner's own `NODE_ENV` out of the options. As `dsn` is set,
  // `start` has run before this call returns, which is why `options!` holds below.
  const started = initCrashReporter({ client, build, env: {} })
  return { started, options: options!, captured }
}

test('errors reach the client once the reporter runs, and nothing runs without a service', () => {
  const err = new Error('x')
  const unused = { start: () => expect.fail(), capture: () => expect.fail() }
  // An empty `dsn` returns before the client is touched, so neither `expect.fail` is reached and
  // `reportError` stays unconnected. The next report therefore goes nowhere, and only the later
  // one is captured.
  expect(initCrashReporter({ client: unused, build: { ...build, dsn: '' } })).toBe(false)
  reportError(err)
  const { started, captured } = startReporter()
  reportError(err, { tags: { source: 'logger' } })
  expect(started).toBe(true)
  expect(captured).toEqual([[err, { tags: { source: 'logger' } }]])
})

test('an event leaves the machine without anything personal', () => {
  const { options } = startReporter()
  const secret = 'Bearer abc from me@mail.test in /home/anna/repo'
  const clean = 'Bearer [redacted] from [email] in ~/repo'
  // A function, because scrubbing changes the event in place: with one shared object, the thread's
  // stack would already be clean when its turn came.
  const stacktrace = () => ({ frames: [{ filename: '/Users/anna/app/main.js', lineno: 3, vars: { a: secret } }] })
  const event = {
    server_name: 'annas-laptop',
    message: secret,
    logentry: { message: secret },
    transaction: 'C:\\Users\\anna\\app',
    exception: { values: [{ type: 'Error', value: secret, module: '/home/anna/x', stacktrace: stacktrace() }] },
    threads: { values: [{ stacktrace: stacktrace() }] },
    breadcrumbs: [{ message: secret, data: { url: 'https://u:p@host/a?q=1' } }],
    tags: { note: secret, count: 1 },
    extra: { deep: [{ secret, password: 'x' }] },
    request: { url: 'https://host/home/anna/a?q=1#b', headers: { cookie: 'x' }, cookies: { a: 1 }, data: secret },
    user: { id: 7, email: 'me@mail.test' },
  }
  const cleanStack = { frames: [{ filename: '~/app/main.js', lineno: 3 }] }
  expect(options.beforeSend(event, { originalException: new Error('x') })).toEqual({
    server_name: '<redacted>',
    message: clean,
    logentry: { message: clean },
    transaction: '~\\app',
    exception: { values: [{ type: 'Error', value: clean, module: '~/x', stacktrace: cleanStack }] },
    threads: { values: [{ stacktrace: cleanStack }] },
    breadcrumbs: [{ message: clean, data: { url: 'https://[redacted]@host/a' } }],
    tags: { note: clean, count: 1 },
    extra: { deep: [{ secret: '[redacted]', password: '[redacted]' }] },
    request: { url: 'https://host~/a', headers: { cookie: '[redacted]' }, cookies: {}, data: '[redacted]' },
    user: { id: 7 },
    fingerprint: ['message', 'Error', 'Bearer [redacted] from <email> in <path>'],
  })
  // A user without an id is removed altogether, not left as an empty object.
  expect(options.beforeSend({ user: { email: 'me@mail.test' } })).toEqual({})
  expect(options.beforeSend('no event')).toBe('no event')
})

// The two broken pipes carry the same code. Only the mechanism of an unhandled rejection makes the
// first one expected.
test.each([
  { name: 'an aborted operation', error: AbortSignal.abort().reason as unknown, sent: false },
  { name: 'a lost connection', error: new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } }), sent: false },
  { name: 'a broken pipe that nobody waited for', error: { code: 'EPIPE' }, unhandled: true, sent: false },
  { name: 'a broken pipe in our own work', error: { code: 'EPIPE' }, sent: true },
  { name: 'a fault', error: new TypeError('x is undefined'), sent: true },
])('$name is sent: $sent', ({ error, unhandled, sent }) => {
  const mechanism = unhandled && { type: 'auto.node.onunhandledrejection' }
  const event = { exception: { values: [{ value: 'x', mechanism }] } }
  expect(startReporter().options.beforeSend(event, { originalException: error }) !== null).toBe(sent)
})

/**
 * A real Zod failure, whose message holds the issues as JSON. Its path `users.0.age` is grouped as
 * `users.<n>.age`, so the position in the list makes no difference.
 */
const findings = z.object({ users: z.array(z.object({ age: z.number() })) }).safeParse({ users: [{ age: 'old' }] })
test.each([
  {
    name: 'what varies in a message does not count',
    event: { exception: { values: [{ type: 'Error', value: "open '/home/a/b 1' failed after 20 ms\nmore" }] } },
    expected: ['message', 'Error', 'open <text> failed after <n> ms'],
  },
  {
    name: 'a refused record is grouped by its fields',
    event: { exception: { values: [{ type: 'ZodError', value: findings.error!.message }] } },
    expected: ['invalid record', 'users.<n>.age: invalid_type'],
  },
  { name: 'a fingerprint stays', event: { fingerprint: ['own'], exception: {} }, expected: ['own'] },
])('$name', ({ event, expected }) => {
  expect(startReporter().options.beforeSend(event)).toMatchObject({ fingerprint: expected })
})

test('a span keeps neither what was written nor where exactly it went', () => {
  // `gen_ai.prompt` is deleted for its name alone. `http.url` has its text inside a `value`
  // member, so the scrubber must reach into the wrapper and keep it.
  const attributes = {
    'gen_ai.prompt': 'hello',
    'http.url': { value: 'https://host/a?token=x' },
    'http.method': 'GET',
    retries: 2,
  }
  expect(startReporter().options.beforeSendSpan({ name: 'GET /home/anna/x', attributes })).toEqual({
    name: 'GET ~/x',
    attributes: { 'http.url': { value: 'https://host/a' }, 'http.method': 'GET', retries: 2 },
  })
})

test('the arguments of a failed call are named before they are judged', () => {
  const { app, git, agent } = RequestContract
  expect(
    reportableArguments('git', 'provideGpgPassphrase', git.provideGpgPassphrase, ['s1', 'hunter2']),
  ).toBeUndefined()
  expect(reportableArguments('app', 'setModelKey', app.setModelKey, ['hunter2'])).toBeUndefined()
  // The contract names two arguments here, so the third, at index 2, falls back to `argument 3`.
  // `name` doesn't sound secret, so the token is caught by its text.
  expect(reportableArguments('agent', 'renameSession', agent.renameSession, ['s1', 'Bearer abc', 3])).toEqual({
    sessionId: 's1',
    name: 'Bearer [redacted]',
    'argument 3': 3,
  })
})
