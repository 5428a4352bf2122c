import { expect, onTestFinished, test, vi } from 'vitest'
import { Stopwatch } from './stopwatch.ts'

test.each([
  { enabled: true, ms: 250, expected: [['debug', 'read [250ms] 3 files']] },
  { enabled: true, ms: 300, expected: [['warn', 'read [300ms] 3 files']] },
  { enabled: false, ms: 300, expected: [] },
])(
  'a stopwatch reports once, and warns only where timings are logged: $ms ms, $enabled',
  ({ enabled, ms, expected }) => {
    vi.useFakeTimers({ toFake: ['performance'] })
    onTestFinished(() => void vi.useRealTimers())
    const lines: string[][] = []
    const stopwatch = new Stopwatch('x', {
      log: { onlyExit: true },
      provider: { enabled: () => enabled, log: (level, _scope, message) => void lines.push([level, message]) },
    })
    vi.advanceTimersByTime(ms)
    stopwatch.stop({ message: 'read', suffix: ' 3 files' })
    stopwatch[Symbol.dispose]()
    expect(lines).toEqual(expected)
  },
)
