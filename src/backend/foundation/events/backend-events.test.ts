import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { BackendEventEmitter } from './backend-events.ts'

const fail = (message = 'broken') => {
  throw new Error(message)
}

function createBus() {
  const clock = { now: 0 }
  const { logger, lines } = createRecordingLogger()
  const bus = new BackendEventEmitter({ logger, now: () => clock.now })
  const levels = () => lines.splice(0).map(({ level, fields }) => `${level} ${String(fields.count)}`)
  return { bus, clock, lines, levels }
}

test('a failing listener stops neither the others nor the service that emits', async () => {
  const { bus, lines } = createBus()
  const heard: string[] = []
  bus.on('worktree-gone', ({ worktreePath }) => heard.push(worktreePath))
  bus.once('worktree-gone', () => fail('at once'))
  bus.on('worktree-gone', async () => fail('later'))
  bus.on('worktree-gone', () => heard.push('last'))
  expect(bus.emit('worktree-gone', { worktreePath: '/a' })).toBe(true)
  expect(heard).toEqual(['/a', 'last'])
  await vi.waitFor(() => expect(lines).toHaveLength(2))
  expect(lines).toMatchObject(
    ['at once', 'later'].map((message) => ({
      level: 'error',
      message: 'backend event listener failed',
      fields: { event: 'worktree-gone', count: 1, err: { message } },
    })),
  )
  expect(bus.listenerCount('worktree-gone')).toBe(3)
  expect(bus.emit('insights-changed', {})).toBe(false)
})

test('without a logger the first failure is thrown after all listeners ran', () => {
  const bus = new BackendEventEmitter()
  const last = vi.fn<() => void>()
  bus.on('insights-changed', () => fail('first'))
  bus.on('insights-changed', () => fail('second'))
  bus.on('insights-changed', last)
  expect(() => bus.emit('insights-changed', {})).toThrow('first')
  expect(last).toHaveBeenCalledOnce()
})

test('listeners that change during an event count from the next one', () => {
  const { bus } = createBus()
  const late = vi.fn<() => void>()
  const second = vi.fn<() => void>()
  bus.once('insights-changed', () => {
    bus.off('insights-changed', second)
    bus.on('insights-changed', late)
  })
  bus.on('insights-changed', second)
  bus.emit('insights-changed', {})
  bus.emit('insights-changed', {})
  expect([second.mock.calls.length, late.mock.calls.length]).toEqual([1, 1])
})

test('a failure that repeats is an error line now and then', () => {
  const { bus, clock, levels } = createBus()
  bus.on('worktree-gone', ({ worktreePath }) => fail(`no such folder: ${worktreePath}`))
  const emit = (times: number) => {
    for (let n = 0; n < times; n++) bus.emit('worktree-gone', { worktreePath: `/repo/${n}` })
  }
  emit(3)
  expect(levels()).toEqual(['error 1', 'debug 2', 'debug 3'])
  emit(97)
  expect(levels().at(-1)).toBe('error 100')
  clock.now += 11 * 60_000
  emit(2)
  expect(levels()).toEqual(['error 101', 'debug 102'])
})

test('a failure that was forgotten among many others is new again', () => {
  const { bus, levels } = createBus()
  bus.on('worktree-gone', ({ worktreePath }) => fail(worktreePath))
  const words = Array.from({ length: 501 }, (_, n) =>
    n.toString(26).replaceAll(/\d/g, (digit) => 'qrstuvwxyz'[+digit]!),
  )
  for (const worktreePath of [...words, words[500]!, words[0]!]) bus.emit('worktree-gone', { worktreePath })
  expect(levels().slice(-2)).toEqual(['debug 2', 'error 1'])
})

test('an aborted operation is no failure', async () => {
  const { bus, lines } = createBus()
  bus.on('insights-changed', () => AbortSignal.abort().throwIfAborted())
  bus.emit('insights-changed', {})
  expect(lines).toMatchObject([{ level: 'debug', message: 'backend event listener was cancelled' }])
})
