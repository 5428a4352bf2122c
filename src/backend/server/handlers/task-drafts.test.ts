/*
 * Walks one task draft through saving, a stale write, reading, an invalid write and deletion over
 * HTTP. Each write names the revision it builds on, and the events collected along the way show
 * which requests announced a change.
 */
import { expect, test } from 'vitest'
import type { PutTaskDraftResult } from '#common/records/task-draft.ts'
import { startTestServer } from '../testing/test-backend.ts'

test('devices write the draft of a task in turn, and hear of each other', async () => {
  const { signIn, root } = await startTestServer()
  const page = signIn()
  const told: unknown[] = []
  root.events.on('task-draft-changed', (place) => told.push(place))
  const ask = async <Answer>(path: string, body?: unknown) => {
    const response = await page.request(`/api/task-drafts${path}`, { body })
    return (await response.json()) as Answer
  }
  const place = { taskId: root.db.createTask({ name: 'Fix it', prompt: '' }).id, draftId: '' }
  const draft = { text: 'Fix', metadata: { mode: 'plan' }, attachments: [{ name: 'a.png' }] }
  // Varies only the text and the base revision; a null base means that the writer knows of no
  // draft yet.
  const put = (text: string, baseRev: number | null) =>
    ask<PutTaskDraftResult>('/put', { ...place, draft: { ...draft, text }, baseRev })

  const saved = await put('Fix', null)
  // If the save failed, -1 stands in as the revision and the comparisons below fail.
  const stored = { ...place, ...draft, rev: saved.status === 'saved' ? saved.rev : -1 }
  // A draft exists by now, so a null base is stale. The answer carries the stored draft, and
  // 'Mend' isn't kept.
  expect(await put('Mend', null)).toEqual({ status: 'stale', current: stored })
  expect(await ask(`?taskId=${place.taskId}`)).toEqual([stored])
  expect(await ask(`/one?${new URLSearchParams(place)}`)).toEqual(stored)
  expect(await ask('/put', { ...place, draft: 'Fix', baseRev: stored.rev })).toMatchObject({ code: 'invalid_request' })
  // One event so far: the stale and the invalid write announced nothing.
  expect(told).toEqual([place])

  expect(await ask('/delete', { ...place, baseRev: stored.rev })).toEqual({ status: 'deleted' })
  expect(await ask('/delete', { ...place, baseRev: stored.rev })).toEqual({ status: 'absent' })
  // Only the first deletion added an event.
  expect(told).toEqual([place, place])
})
