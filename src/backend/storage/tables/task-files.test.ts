/*
 * Checks notes, attachments and bindings of tasks against a test database, and the comparison of
 * texts that finds mere ticks. Each database test opens its own fixture with `using`, which
 * disposes of it when the test ends. The steps within such a test build on one another, so the
 * version numbers expected later depend on how many writes came before.
 */
import { expect, test } from 'vitest'
import { isCheckboxOnlyChange } from './note-changes.ts'
import { openTestDatabase } from './testing/test-database.ts'

const user = { kind: 'user', sessionId: null }
const agent = { kind: 'agent', sessionId: 's' }

test('a note keeps every version, also over its deletion', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t', 'u')
  const { id } = database.addTaskFile({ taskId: 't', kind: 'markdown', title: 'Plan', content: '- [ ] one' })
  const save = (content: string, expectedVersion?: number) =>
    database.saveTaskNote('t', id, { content, expectedVersion }, agent)
  // Adding the note made version 1, so this edit matches and makes version 2. It names no title,
  // and 'Plan' stays.
  expect(save('- [x] one', 1)).toMatchObject({ status: 'saved', note: { version: 2, title: 'Plan' } })
  // The same text again writes nothing, so the version stays at 2.
  expect(save('- [x] one')).toMatchObject({ status: 'saved', note: { version: 2 } })
  expect(save('late', 1)).toMatchObject({ status: 'conflict', current: { version: 2, content: '- [x] one' } })
  // The task 'u' exists, but the note belongs to 't'.
  expect(database.saveTaskNote('u', id, { content: 'x' }, user)).toEqual({ status: 'missing' })

  // The first deletion makes version 3; the second finds the note deleted already and adds none.
  expect([database.deleteTaskFile('t', id, user), database.deleteTaskFile('t', id, user)]).toEqual([true, false])
  expect(save('x')).toEqual({ status: 'missing' })
  expect([database.listTaskFiles('t'), database.findTaskFileTask(id)]).toEqual([[], undefined])
  expect(database.findNoteHead(id)).toMatchObject({ deleted: true, archived: false })
  expect(database.listNoteHistorySummaries('t')).toMatchObject([
    { id, deleted: true, revisionCount: 3, lastActorKind: 'user', lastActorSessionId: null },
  ])

  // Takes the text of version 1 and expects version 3, the one that the deletion left. Restoring
  // doesn't turn the count back but adds version 4.
  expect(database.restoreNoteRevision('t', id, 1, 3, agent)).toMatchObject({
    status: 'saved',
    note: { version: 4, deleted: false, content: '- [ ] one' },
  })
  // Each version is compared with the one before. Only version 2 differs by a mere tick: version 3
  // changes the deleted flag, and so does version 4. The list leaves out the texts, but `size`
  // still counts the 9 characters of '- [x] one'.
  expect(database.listNoteRevisions('t', id)).toMatchObject([
    { version: 4, checkboxOnly: false, deleted: false, content: '', actorKind: 'agent', actorSessionId: 's' },
    { version: 3, checkboxOnly: false, deleted: true },
    { version: 2, checkboxOnly: true, size: 9, baseline: false },
    { version: 1, checkboxOnly: false, baseline: true },
  ])
  expect(database.getNoteRevision('t', id, 2)).toMatchObject({ content: '- [x] one', checkboxOnly: true })
  expect(database.getNoteRevision('u', id, 2)).toBeUndefined()
  // A note without any revision stays in the summaries, with a count of 0.
  fixture.sql('DELETE FROM task_note_revisions')
  expect(database.listNoteHistorySummaries('t')).toMatchObject([{ revisionCount: 0, lastActorKind: null }])
})

// Ticking and unticking both count, but not when other text changes too, when the brackets stand
// outside a list item or belong to a link, or when nothing changes.
test.each([
  ['- [ ] a\n- [x] b', '- [x] a\n- [ ] b', true],
  ['1. [ ] a', '1. [X] a', true],
  ['- [ ] a', '- [x] b', false],
  ['see [ ] here', 'see [x] here', false],
  ['- [ ](link)', '- [x](link)', false],
  ['same', 'same', false],
])('%j to %j only ticks boxes: %s', (before, after, expected) => {
  expect(isCheckboxOnlyChange(before, after)).toBe(expected)
})

test('agents are told of live notes and whole files, in the order of the task', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t', 'u')
  fixture.sql(`UPDATE tasks SET prompt = 'do it'`)
  const note = database.addTaskFile({ taskId: 't', kind: 'markdown', content: 'do it', origin: 'prompt' })
  const image = { filename: 'a.png', mimeType: 'image/png', sizeBytes: 5, storageKey: 'k' }
  const file = database.addTaskFile({ taskId: 't', kind: 'image', ...image })
  // Lacks a type, a size and a storage key, so it is stored but not among the context items below.
  database.addTaskFile({ taskId: 't', kind: 'pdf', filename: 'half.pdf' })
  const aside = database.addTaskFile({ taskId: 't', kind: 'markdown', content: 'aside' })
  database.setNoteBindingState('t', aside.id, 'archived')
  // Names only the image, which moves ahead; the others follow in their old order.
  database.reorderTaskFiles('t', [file.id])
  expect(database.renameTaskFile('t', file.id, 'Picture')).toBe(true)

  // The image is at version 2 because of its new title; the move didn't count as a change.
  expect(database.getTask('t')!.contextItems).toEqual([
    { id: file.id, type: 'image', version: 2, title: 'Picture', origin: 'user', ...image },
    { id: note.id, type: 'markdown', version: 1, title: null, origin: 'prompt', content: 'do it' },
  ])
  expect(database.listTasksMissingPromptItem()).toEqual([{ id: 'u', prompt: 'do it' }])
  expect(database.listTaskFileSummaries('t').map(({ id, bindingState }) => [id, bindingState])).toContainEqual([
    aside.id,
    'archived',
  ])
  // An id can't be used twice, not even in another task.
  expect(() => database.addTaskFile({ taskId: 'u', kind: 'markdown', id: note.id })).toThrow('already')
})

test('what is held for its removal is listed until it is live again', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('t')
  const resourceId = database.addFsResource({ kind: 'folder', path: '/f', name: 'f' }).id
  const noteId = database.addTaskFile({ taskId: 't', kind: 'markdown', content: '' }).id
  expect(database.bindTaskFsResource('t', resourceId)).toEqual({ added: true, revived: false })
  database.attachTaskLink('t', { url: 'https://x/1' })
  const linkId = database.listTaskLinks('t')[0]!.id

  expect([
    database.setFsBindingState('t', resourceId, 'removing'),
    database.setLinkBindingState('t', linkId, 'removing'),
    database.setNoteBindingState('t', noteId, 'removing'),
    database.setFsBindingState('t', 'gone', 'removing'),
  ]).toEqual([true, true, true, false])
  expect(database.listRemovingBindings()).toEqual([
    { taskId: 't', id: `t:${resourceId}`, kind: 'folder' },
    { taskId: 't', id: linkId, kind: 'link' },
    { taskId: 't', id: noteId, kind: 'note' },
  ])
  // The given time is itself excluded: a state that began exactly then isn't listed, one that
  // began a day earlier is.
  fixture.sql(`UPDATE task_links SET binding_state_at = '2026-01-01'`)
  expect(database.listRemovingBindings('2026-01-01')).toEqual([])
  expect(database.listRemovingBindings('2026-01-02')).toMatchObject([{ id: linkId }])

  // Deleting the note also ends its hold, and a deleted note can't be given a state any more.
  expect(database.isNoteHeldForRemoval('t', noteId)).toBe(true)
  database.deleteTaskFile('t', noteId, user)
  expect([database.isNoteHeldForRemoval('t', noteId), database.setNoteBindingState('t', noteId, 'live')]).toEqual([
    false,
    false,
  ])
  // Binding a folder that is held for removal revives the binding it has instead of adding
  // another.
  expect(database.bindTaskFsResource('t', resourceId)).toEqual({ added: false, revived: true })
  expect(database.getTaskFsResourceBindings('t')).toMatchObject([{ bindingState: 'live', bindingStateAt: null }])
  database.setLinkBindingState('t', linkId, 'live')
  expect(database.listRemovingBindings()).toEqual([])
  expect([database.getTaskIdsForFsResource(resourceId), database.unbindTaskFsResource('t', resourceId)]).toEqual([
    ['t'],
    true,
  ])
})
