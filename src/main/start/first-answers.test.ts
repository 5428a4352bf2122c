/*
 * Checks the answers that are read ahead for the first page, with a real test backend behind them.
 * A counter around `listTasks` tells an answer that was kept from one that was read anew. The list
 * read ahead serves one request, and is dropped before that by a change or by the end of the
 * start.
 */
import { expect, test } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { createIpc } from '#platform/chromium/ipc.ts'
import { cloneText, writeOutcome } from '#platform/chromium/outcome-text.ts'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import { Events } from '#platform/events.ts'
import type { OpenedAppWindow } from '../windows/app-windows.ts'
import { readFirstAnswers } from './first-answers.ts'

/** A start whose first window has just got its document. */
async function openFirstPage() {
  const { root } = openTestBackend()
  let reads = 0
  const listTasks = () => {
    reads++
    return root.handlers.app.listTasks()
  }
  const handlers = { ...root.handlers, app: { ...root.handlers.app, listTasks } }
  const events = new Events<{ opened: [OpenedAppWindow]; committed: [] }>()
  const shown = Promise.withResolvers<void>()
  const answers = readFirstAnswers({
    root: { handlers, events: root.events },
    ipc: createIpc(createTestLogger()),
    windows: { onOpened: (listener) => events.on('opened', listener) },
    afterStart: shown.promise,
  })
  // Calls the listener whatever event it was registered for, so the name of that event isn't
  // checked here.
  const page = { on: (_: string, listener: () => void) => events.on('committed', listener) }
  events.emit('opened', { window: { page }, kind: 'main', connection: { kind: 'local' } } as unknown as OpenedAppWindow)
  events.emit('committed')
  // Waits for the read that nobody asked for, so each test begins with a count of one.
  await expect.poll(() => reads).toBe(1)
  return { root, answers, reads: () => reads, finish: shown.resolve }
}

test('the first page gets a list that was read ahead, and whoever asks again a new one', async () => {
  const { answers, reads } = await openFirstPage()
  const list = await answers.app.listTasks()
  expect(reads()).toBe(1)
  // The kept list must also survive the way to a page: written as the text of reply 7 and read
  // back, it is still the same.
  expect(cloneText.read(writeOutcome([true, list], 7))).toEqual(['reply', 7, true, list])
  await answers.app.listTasks()
  expect(reads()).toBe(2)
})

test.each(['a change', 'the end of the start'])('after %s, the list is read anew', async (what) => {
  const { root, answers, reads, finish } = await openFirstPage()
  // The event has nothing to do with tasks, yet it is enough to drop the list.
  if (what === 'a change') root.events.emit('settings-changed', [])
  else finish()
  // Gives listeners of the resolved `shown` promise their turn before the list is asked for.
  await Promise.resolve()
  await answers.app.listTasks()
  expect(reads()).toBe(2)
})
