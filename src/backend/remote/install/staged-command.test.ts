import { afterEach, expect, test, vi } from 'vitest'
import { openLocalHost } from '../testing/local-host.ts'
import { buildHeartbeatFragment, buildHeartbeatStopFragment } from './stage-markers.ts'
import { createStallDeadline } from './stall-deadline.ts'
import { runStagedCommand } from './staged-command.ts'

afterEach(() => void vi.useRealTimers())

test('a limit stands still while the person is asked', async () => {
  vi.useFakeTimers()
  const listeners = new Set<() => void>()
  let isOpen = false
  const hold = (open: boolean) => {
    isOpen = open
    listeners.forEach((listener) => listener())
  }
  const promptHold = {
    isOpen: () => isOpen,
    watch: (listener: () => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  const deadline = createStallDeadline({ stallMs: 100, ceilingMs: 1100, promptHold })
  for (const _beat of Array(8)) {
    await vi.advanceTimersByTimeAsync(90)
    deadline.touch()
  }
  hold(true)
  await vi.advanceTimersByTimeAsync(5000)
  hold(false)
  expect(deadline.settled).toBe(false)
  await vi.advanceTimersByTimeAsync(90)
  deadline.touch()
  await vi.advanceTimersByTimeAsync(90)
  deadline.touch()
  await vi.advanceTimersByTimeAsync(99)
  expect(deadline.settled).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  await expect(deadline.expiry).rejects.toMatchObject({ reason: 'stall', limitMs: 100 })
  expect(listeners.size).toBe(0)
})

test.skipIf(process.platform === 'win32')('a command that says nothing, or never ends, is ended', async () => {
  using host = openLocalHost()
  const run = (script: string, limits: { stallMs: number; ceilingMs?: number }, signal?: AbortSignal) => {
    const child = host.executor.spawn('sh', ['-c', script], { stdio: ['pipe', 'pipe', 'pipe'] })
    return runStagedCommand(child, { ...limits, signal })
  }
  await expect(run('exec sleep 60', { stallMs: 200 })).rejects.toMatchObject({ reason: 'stall' })
  const talk = 'while :; do echo x; sleep 0.1; done'
  await expect(run(talk, { stallMs: 60_000, ceilingMs: 500 })).rejects.toMatchObject({ reason: 'ceiling' })
  await expect(run(talk, { stallMs: 60_000 }, AbortSignal.abort(new Error('closed')))).rejects.toThrow('closed')

  const beats = `${buildHeartbeatFragment('extracting', 'beat')}read -r line; ${buildHeartbeatStopFragment('beat')} echo "$line" >&2; exit 3`
  const child = host.executor.spawn('sh', ['-c', beats], { stdio: ['pipe', 'pipe', 'pipe'] })
  const stages: unknown[] = []
  const options = { stallMs: 60_000, input: 'hello\n', onProgress: (progress: unknown) => void stages.push(progress) }
  expect(await runStagedCommand(child, options)).toEqual({ code: 3, stdout: '', stderrTail: 'hello\n' })
  expect(stages).toEqual([{ stage: 'extracting' }])
})
