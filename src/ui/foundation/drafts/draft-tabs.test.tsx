/*
 * Checks that a damaged tab layout is read without its bad parts, that a new tab's draft starts
 * from the last settings, and that a rendered hook follows layout writes from this window and from
 * another one.
 */
import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { emptyDraft } from './composer-draft.ts'
import { openDraftTab, readStoredTabLayout, rememberDraftSettings, useStoredTabLayout } from './draft-tabs.ts'
import { keyOf } from './local-drafts.ts'
import { taskDrafts } from './task-drafts.ts'

test.each([
  ['{"ids":["a","","a",7,"b"],"activeId":"c"}', ['a', 'b']],
  ['{"activeId":"a"}', []],
  ['{', []],
])('the layout %s has no active tab', (raw, ids) => {
  // In the first row the empty id, the second "a" and the number 7 drop out, and "c" is not among
  // the remaining ids, so it can't be active.
  expect(readStoredTabLayout('task', raw)).toEqual({ ids, activeId: null })
})

test('a new tab begins with the last settings, and every window follows the layout', async () => {
  const taskId = crypto.randomUUID()
  const { result } = await renderHook(() => useStoredTabLayout(taskId))
  const value = { strategy: 'main', branch: null, worktree: false, branchName: '' } as const
  const last = { agent: { modelId: 'm' }, workdirKey: 'here', branchTarget: { repoId: 'r', value } }
  rememberDraftSettings(taskId, { ...emptyDraft, ...last, strategy: 'terminal' })
  openDraftTab(taskId, 'a', undefined, 'last')
  openDraftTab(taskId, 'b', 'there', 'default')
  // The layout already lists 'a', so this only makes it active again: its draft keeps the folder
  // 'here'.
  openDraftTab(taskId, 'a', 'ignored', 'last')
  expect(['a', 'b'].map((draftId) => taskDrafts.local.read(keyOf({ taskId, draftId })))).toEqual([
    { ...emptyDraft, ...last, strategy: 'terminal' },
    { ...emptyDraft, workdirKey: 'there', strategy: 'terminal' },
  ])
  await expect.poll(() => result.current).toEqual({ ids: ['a', 'b'], activeId: 'a' })

  // Storage events reach only windows other than the writing one, so the write goes through the
  // iframe's own window.
  const other = document.body.appendChild(document.createElement('iframe'))
  other.contentWindow!.localStorage.setItem(`orvane.draftTabs.${taskId}`, '{"ids":["b"],"activeId":"b"}')
  await expect.poll(() => result.current).toEqual({ ids: ['b'], activeId: 'b' })
})
