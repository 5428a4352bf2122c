import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { emptyDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { rememberDraftSettings } from '#ui/foundation/drafts/draft-tabs.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { parsePreviewId } from '../preview-ids.ts'
import { continuationDraftPreview, nextDraftPreview } from './new-session-draft.ts'

const value = { strategy: 'new-branch', branch: 'main', worktree: true, branchName: '' } as const

function draftOf(previewId: string) {
  const target = parsePreviewId(previewId)
  if (target?.kind !== 'draft') throw new Error(`${previewId} is no draft`)
  const { taskId, draftId = '' } = target
  return taskDrafts.local.read(keyOf({ taskId, draftId }))
}

test('a new session begins where the last one was, and one that a place is named for begins there', () => {
  const taskId = crypto.randomUUID()
  const next = (workdirKey?: string) => draftOf(nextDraftPreview(taskId, 'last-used', () => false, workdirKey))
  rememberDraftSettings(taskId, { ...emptyDraft, strategy: 'terminal', workdirKey: 'second' })
  expect(next()).toEqual({ ...emptyDraft, strategy: 'terminal', workdirKey: 'second' })

  taskDrafts.update({ taskId, draftId: '' }, (draft) => ({ ...draft, branchTarget: { repoId: 'shop', value } }))
  expect(next('first')).toEqual({ ...emptyDraft, strategy: 'terminal', workdirKey: 'first' })
})

test('a new session leads to what was begun on another device', () => {
  const taskId = crypto.randomUUID()
  taskDrafts.update({ taskId, draftId: 'of the phone' }, (draft) => ({ ...draft, text: 'Mend the cart' }))
  expect(draftOf(nextDraftPreview(taskId, 'last-used', () => false))).toMatchObject({ text: 'Mend the cart' })
})

test.each([
  ['a worktree', 'tree', 'tree'],
  ['a folder', 'direct:docs', 'docs'],
])('a session that goes on from another one works in the same place: %s', (_what, worktreeId, key) => {
  const taskId = crypto.randomUUID()
  rememberDraftSettings(taskId, { ...emptyDraft, workdirKey: 'elsewhere', branchTarget: { repoId: 'shop', value } })
  const source = {
    id: crypto.randomUUID(),
    label: 'Cart',
    adapterId: 'a',
    accountId: null,
    worktreeId,
  } as SessionRecord
  const draft = draftOf(continuationDraftPreview(taskId, source))
  expect(draft).toMatchObject({ workdirKey: `${taskId}:${key}`, source: { sessionId: source.id } })
  expect(draft).not.toHaveProperty('branchTarget')
})
