import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { configureLogFile, type LogConfig, type LogMessage } from './log.ts'
import { maxLogFileBytes, probeLogFile, rotatedLogPath } from './log-file.ts'

const newConfig = (): LogConfig => ({
  filePath: join(temporaryFolder().path, 'logs', 'main.log'),
  level: 'info',
  mirrorConsoleLevel: false,
  channel: 'stable',
  version: '1.2.3',
})

function openLog(config = newConfig()) {
  const log = configureLogFile(config, probeLogFile(config.filePath))
  return { ...log, ...config, read: () => readFileSync(config.filePath, 'utf8') }
}

/** Logs from a process of its own: errors among other lines, in bursts and one by one, every third with a secret. */
const flood = (config: LogConfig, lineCount: number) => `
  const { configureLogFile } = await import('#backend/foundation/logging/log.ts')
  const { probeLogFile } = await import('#backend/foundation/logging/log-file.ts')
  const config = ${JSON.stringify(config)}
  const { logger } = configureLogFile(config, probeLogFile(config.filePath))
  const levels = ['info', 'warn', 'error', 'info', 'info']
  const secrets = [
    { accessToken: 'hunter2' },
    { err: new Error('fetch https://me:hunter2@host/x failed', { cause: { password: 'hunter2' } }) },
    { command: 'tool --token hunter2 --verbose', headers: 'Bearer hunter2' },
  ]
  for (let n = 0; n < ${lineCount}; n++) {
    logger[levels[n % levels.length]]('line', { n, filler: 'é'.repeat(n % 180), ...(n % 3 === 0 && secrets[n % 9 / 3]) })
    if (n % 700 === 0) await new Promise((resolve) => setTimeout(resolve, 1))
  }
  await logger.flush(30000)
`

test('a flood of 15 MB leaves each line once in the log and its rotated copy, and no secret', async () => {
  const config = newConfig()
  const lineCount = 50_000
  const { stderr, exitCode } = await runExecFile(process.execPath, [
    '--input-type=module',
    '-e',
    flood(config, lineCount),
  ])
  expect({ stderr, exitCode }).toEqual({ stderr: '', exitCode: 0 })

  const files = [rotatedLogPath(config.filePath), config.filePath]
  const sizes = files.map((file) => statSync(file).size)
  expect(Math.max(...sizes)).toBeLessThanOrEqual(maxLogFileBytes)
  expect(sizes[0]! + sizes[1]!).toBeGreaterThan(15_000_000)

  const text = files.map((file) => readFileSync(file, 'utf8')).join('')
  expect(text).not.toContain('hunter2')
  const numbers = text
    .trimEnd()
    .split('\n')
    .map((line) => (JSON.parse(line.slice(line.indexOf('{'))) as { n: number }).n)
  expect(numbers.toSorted((a, b) => a - b)).toEqual(Array.from({ length: lineCount }, (_, n) => n))
})

test('a line shows time, level, scope, text and fields, and stays one line', async () => {
  const { logger, read } = openLog()
  logger.info('started')
  logger.child('a').child('b').withFields({ repoId: 1, size: 10n }).warn('moved\nby hand', { repoId: 2 })
  logger.info('update available', { version: '2' })
  logger.debug('below the level')
  await logger.flush()
  const lines = read().replaceAll(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\]/gm, '[time]')
  expect(lines).toBe(
    [
      '[time] [info] started {"channel":"stable","version":"1.2.3"}\n',
      '[time] [warn] [a:b] moved\\nby hand {"repoId":2,"size":"10","channel":"stable","version":"1.2.3"}\n',
      '[time] [info] update available {"version":"2","channel":"stable"}\n',
    ].join(''),
  )
})

test('an error is in the file when the call returns, and moves a full log aside first', () => {
  const { logger, filePath, read } = openLog()
  writeFileSync(filePath, 'x'.repeat(maxLogFileBytes))
  logger.error('disk gone', { err: new Error('no such device') })
  expect(read()).toMatch(/^\[[^\]]+\] \[error\] disk gone \{"err":\{"name":"Error","message":"no such device"/)
  expect(statSync(rotatedLogPath(filePath)).size).toBe(maxLogFileBytes)
})

test('a cleared log holds one line about it and has no copy', async () => {
  const { logger, filePath, read } = openLog()
  writeFileSync(rotatedLogPath(filePath), 'old')
  logger.info('private')
  logger.error('private')
  await logger.clear()
  await logger.flush()
  expect(read()).toMatch(/^\[[^\]]+\] \[info\] log cleared by user \{"reason":"manual",.*\}\n$/)
  expect(existsSync(rotatedLogPath(filePath))).toBe(false)
})

test('a log that cannot be written fails nobody', async () => {
  const config = newConfig()
  writeFileSync(join(config.filePath, '../..', 'logs'), 'a file where the folder should be')
  const { logger } = openLog(config)
  expect(logger.diagnostics()).toMatchObject({ writable: false, reason: expect.stringContaining('EEXIST') })
  logger.error('lost')
  await logger.clear()
  await logger.flush()
})

test('hooks see every message once with the values of the caller, and may fail', () => {
  const { logger, addMessageHook } = openLog()
  const seen: LogMessage[] = []
  addMessageHook(() => {
    throw new Error('broken hook')
  })
  const remove = addMessageHook((message) => void seen.push(message))
  const err = new Error('x')
  logger.child('git').error('failed', { err })
  remove()
  logger.error('failed again')
  expect(seen).toMatchObject([{ level: 'error', scope: 'git', data: ['failed', { err }] }])
  expect((seen[0]!.data[1] as { err: unknown }).err).toBe(err)
})
