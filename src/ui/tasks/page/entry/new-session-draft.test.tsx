/*
 * Checks which draft the next session's composer opens with, and what a continued session takes
 * over. The tests seed settings or drafts where they need them, call one of the two preview
 * functions, and read the draft behind the returned id from the local store. Random task ids keep
 * the tests apart, as they share the stores of drafts, remembered settings and starts.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { emptyDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { rememberDraftSettings } from '#ui/foundation/drafts/draft-tabs.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import { continuationDraftPreview, nextDraftPreview } from './new-session-draft.ts'

const value = { strategy: 'new-branch', branch: 'main', worktree: true, branchName: '' } as const

/**
 * Throws on an id that is no draft's, so that a wrong kind of preview fails here.
 */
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

  // Gives the task's first draft a branch as its place. Naming `first` must then replace this
  // target, not stand beside it.
  taskDrafts.update({ taskId, draftId: '' }, (draft) => ({ ...draft, branchTarget: { repoId: 'shop', value } }))
  expect(next('first')).toEqual({ ...emptyDraft, strategy: 'terminal', workdirKey: 'first' })
})

test('a new session leads to what was begun on another device, and not to what is starting already', () => {
  const taskId = crypto.randomUUID()
  const next = () => draftOf(nextDraftPreview(taskId, 'last-used', () => false))?.text
  for (const draftId of ['', 'of the phone']) {
    taskDrafts.update({ taskId, draftId }, (draft) => ({ ...draft, text: `Mend the cart ${draftId}` }))
  }
  // Takes the first draft out of the choice, though its text is still stored. Once both are
  // starting, a new empty draft is made.
  draftStarts.begin({ taskId, draftId: '' })
  expect(next()).toBe('Mend the cart of the phone')
  draftStarts.begin({ taskId, draftId: 'of the phone' })
  expect(next()).toBeUndefined()
})

test('whoever asks for a new session again and again sees all that was begun, and then an empty composer', () => {
  const taskId = crypto.randomUUID()
  for (const draftId of ['', 'second']) {
    taskDrafts.update({ taskId, draftId }, (draft) => ({ ...draft, text: draftId || 'first' }))
  }
  let shown = ''
  // `shown` still holds the previous preview while the call asks what is open, so each draft takes
  // the place of the last.
  const next = () => draftOf((shown = nextDraftPreview(taskId, 'last-used', (previewId) => previewId === shown)))?.text
  // With the first draft open the turn is 0, so `second` at 1 follows. With that one open nothing
  // written comes after 1, so an empty draft is made; from there the round starts over.
  expect([next(), next(), next(), next()]).toEqual(['first', 'second', undefined, 'first'])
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
  // `direct:docs` loses its prefix, so the key ends in `docs`. The remembered `elsewhere` must not
  // win over the source's place.
  expect(draft).toMatchObject({ workdirKey: `${taskId}:${key}`, source: { sessionId: source.id } })
  expect(draft).not.toHaveProperty('branchTarget')
})

test('a session that goes on from another one begins with the mode and the model of that, unless its agent is another', () => {
  const source = {
    id: crypto.randomUUID(),
    label: 'Cart',
    adapterId: 'a',
    accountId: null,
    strategy: 'acp',
    worktreeId: 'tree',
    overrides: { modeId: 'plan', modelId: 'small' },
  } as SessionRecord
  const agentFor = (adapterId: string) =>
    draftOf(continuationDraftPreview(crypto.randomUUID(), source, { adapterId, accountId: null }))?.agent
  expect(agentFor('a')).toEqual({ adapterId: 'a', accountId: null, modeId: 'plan', modelId: 'small' })
  // Mode and model were picked for adapter `a`, so `b` gets neither.
  expect(agentFor('b')).toEqual({ adapterId: 'b', accountId: null })
})
