/*
 * Runs the open file watch against real files in a temporary folder and records each
 * `file-changed` as a short text, such as `a.txt 2` for a size of two bytes or `a.txt gone`. The
 * tests wait for a certain text to be the latest, then compare the recorded list.
 */
import { renameSync, rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createOpenFileWatch } from './open-files.ts'

function startWatch() {
  const events = new BackendEventEmitter()
  const changes: string[] = []
  events.on('file-changed', ({ path, exists, sizeBytes }) =>
    changes.push(`${basename(path)} ${exists ? sizeBytes : 'gone'}`),
  )
  const watch = createOpenFileWatch({ events, logger: createRecordingLogger().logger, writerOf: () => null })
  onTestFinished(() => watch.dispose())
  return { events, watch, changes, until: (change: string) => vi.waitFor(() => expect(changes.at(-1)).toBe(change)) }
}

test('a file is followed through saves by rename, and through the loss of its folder', async () => {
  using folder = temporaryFolder()
  const { watch, changes, until } = startWatch()
  const file = `${folder.path}/sub/a.txt`
  writeFiles(folder.path, { 'sub/a.txt': '' })
  await watch.setFileWatch('view', [file])
  // The texts differ in length, so the recorded size tells which save was announced.
  for (const text of ['1', '22']) {
    writeFiles(folder.path, { 'sub/a.new': text })
    renameSync(`${folder.path}/sub/a.new`, file)
    await until(`a.txt ${text.length}`)
  }
  rmSync(`${folder.path}/sub`, { recursive: true })
  await until('a.txt gone')
  writeFiles(folder.path, { 'sub/a.txt': '333' })
  await until('a.txt 3')
  // The order is exact only up to the loss; the file's return is checked by the last entry alone.
  expect(changes.slice(0, 3)).toEqual(['a.txt 1', 'a.txt 2', 'a.txt gone'])
})

test('nothing is said of a write that was announced, nor after a lease has run out', async () => {
  using folder = temporaryFolder()
  const { events, watch, changes, until } = startWatch()
  const [saved, forgotten, marker] = ['saved', 'forgotten', 'marker'].map((name) => `${folder.path}/${name}`) as [
    string,
    string,
    string,
  ]
  // The lease's expiry is set on the fake clock, so advancing by `leaseMs` ends it at once. Real
  // timers must be back before the next lease, whose debouncing has to run.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { leaseMs } = await watch.setFileWatch('closed page', [forgotten])
  vi.advanceTimersByTime(leaseMs)
  vi.useRealTimers()
  await watch.setFileWatch('view', [saved], [marker])

  writeFiles(folder.path, { saved: '1', forgotten: '1', marker: '1' })
  const { mtimeMs } = statSync(saved)
  // The recorder hears this event too, which accounts for the one `saved 1`. Size and time match
  // the disk, so the watcher finds nothing new.
  events.emit('file-changed', {
    path: saved,
    exists: true,
    sizeBytes: 1,
    mtimeMs,
    changedBySessionId: null,
    gitAnnounced: true,
  })
  // Silence can't be awaited, so a third file that must be announced marks the end of the wait.
  await until('marker 1')
  expect(changes).toEqual(['saved 1', 'marker 1'])
})
