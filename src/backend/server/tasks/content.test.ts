/*
 * Tests notes, files and links of tasks against a real test server, through two ways in: the page
 * client and the content port that agents use. `start` gives each test its own server with one
 * task and one plain file. Where time matters, the tests move the clock or a file's date and call
 * the sweeps themselves instead of waiting for them.
 */
import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { removalHoldMs } from '#backend/tasks/content/binding-states.ts'
import { sweepStagedUploads } from '#backend/tasks/content/staged-uploads.ts'
import { createTaskContentPort } from '#backend/tools/ports/content/task-content-port.ts'
import { pageClient } from '#test/kit/requests.ts'
import { startTestServer } from '../testing/test-backend.ts'

vi.setConfig({ testTimeout: 120_000 })

/**
 * The file lies outside the data directory, so the same file can be attached where it is or as a
 * copy.
 */
async function start() {
  const { root, server, signIn, folder } = await startTestServer()
  const { app } = pageClient(server.origin, signIn().token)
  const { id: taskId } = await app.createTask('Task', 'The prompt')
  const file = join(folder, 'plan.md')
  writeFileSync(file, '# Plan')
  return { root, app, folder, file, taskId, port: createTaskContentPort(root) }
}

test('an agent attaches files and links, archives them and takes them off', async () => {
  const { root, app, folder, file, taskId, port } = await start()
  // Six paths make one attachment and four errors. The second mention of the file counts as
  // neither, and the last path is refused because it is the back end's own database.
  const paths = [file, file, 'plan.md', folder, join(folder, 'none'), join(root.dataDir, 'app.db')]
  const bound = await port.fileAttach('s', taskId, { paths })
  expect(bound.attached).toMatchObject([{ name: 'plan.md', path: file }])
  expect(bound.errors.map(({ error }) => error)).toEqual([
    'Not an absolute path.',
    'Not a regular file.',
    'No such file.',
    expect.any(String),
  ])
  expect((await port.fileAttach('s', taskId, { paths: [file] })).unchanged).toEqual([file])
  // A copy is an attachment of its own although its source is already attached. Its path lies in
  // the task's own attachments folder, and a path from there is refused as a new attachment.
  const copy = (await port.fileAttach('s', taskId, { paths: [file], copy: true })).attached[0]!
  expect((await port.fileAttach('s', taskId, { paths: [copy.path] })).errors[0]?.error).toMatch(
    /own attachments folder/,
  )

  const [docs, pr] = ['https://example.com/docs', 'https://github.com/acme/app/pull/7']
  // The third address is a page of the same pull request. It is reduced to the address of that
  // request and therefore reported as unchanged, not attached twice.
  const attach = [{ url: docs }, { url: pr, title: 'Mend' }, { url: `${pr}/files` }, { url: 'javascript:alert(1)' }]
  expect(await port.linkUpdate('s', taskId, { attach })).toMatchObject({
    attached: [
      { url: docs, kind: 'url', title: null },
      { url: pr, kind: 'pr', title: 'Mend', unsynced: true },
    ],
    unchanged: [pr],
    errors: [{ url: 'javascript:alert(1)' }],
  })
  // Attaching a known link fills in a title that was still null, but does not replace one that is
  // set: after 'Docs', 'Other' has no effect.
  const titled = (title: string) => app.addTaskLink(taskId, { url: docs, title })
  expect([await titled('Docs'), await titled('Other')]).toMatchObject([
    { attached: true, title: 'Docs' },
    { attached: false, title: 'Docs' },
  ])
  await expect(app.setAsideTaskLink(taskId, { url: docs })).rejects.toThrow('Only a pull request or an issue')

  const fileId = bound.attached[0]!.id
  // Ids are trimmed and then counted once, so four entries give two applied and one skipped. A
  // link can be named by its address, a file by its id.
  expect(port.resourceArchive('s', taskId, [pr, fileId, ` ${fileId}`, 'nonsense'], false)).toEqual({
    applied: [pr, fileId],
    skipped: [{ id: 'nonsense', reason: 'not-found' }],
  })
  // After archiving, the same path counts as newly attached again, where the earlier call reported
  // it as unchanged.
  expect((await port.fileAttach('s', taskId, { paths: [file] })).attached).toHaveLength(1)
  // The address is named twice in one call: the first mention detaches it, the second finds
  // nothing left to do.
  expect(await port.linkUpdate('s', taskId, { attach: [{ url: pr }], detach: [docs, docs] })).toMatchObject({
    attached: [{ url: pr }],
    detached: [docs],
    unchanged: [docs],
  })

  // The port also takes ids without their `file:` prefix. With `false`, one id that is already
  // detached fails the whole call and the copy stays; with `true` that id is passed over.
  // Detaching deletes the copy from disk but leaves the user's own file.
  const rawIds = [fileId, copy.id].map((id) => id.slice('file:'.length))
  await expect(port.fileDetach(taskId, rawIds, false)).rejects.toThrow(`Already detached: ${fileId}.`)
  expect(await port.fileDetach(taskId, rawIds, true)).toEqual([copy.id])
  expect([existsSync(file), existsSync(copy.path)]).toEqual([true, false])
})

test('a held removal can be undone, and is carried out when it is finalized or runs out', async () => {
  const { root, app, file, taskId, port } = await start()
  const { path } = (await port.fileAttach('', taskId, { paths: [file], copy: true })).attached[0]!
  // The sender chooses the id, which lets a repeated request be recognised and answered with the
  // same note instead of a second one.
  const sent = { id: 'chosen', title: 'Note', content: 'Keep me' }
  const note = await app.addTaskContextItem(taskId, sent)
  // Its answer was lost, and it is sent again.
  expect(await app.addTaskContextItem(taskId, sent)).toEqual(note)
  const listed = await app.listTaskResources(taskId)
  const copyId = listed.find(({ kind }) => kind === 'file')!.id
  const promptId = (await app.getTaskContext(taskId)).items.find(({ origin }) => origin === 'prompt')!.id

  // The prompt is a context item too, but it cannot be put on hold for removal. It is skipped
  // while the others are applied.
  const held = await app.setTaskResourceState(taskId, [copyId, note.id, promptId], 'removing')
  expect(held).toMatchObject({ applied: [copyId, note.id], skipped: [{ id: promptId }] })
  await app.setTaskResourceState(taskId, [note.id], 'live')
  expect(await app.finalizeTaskResourceRemovals(taskId, [note.id])).toMatchObject({ skipped: [{ reason: 'not-held' }] })

  // Leaving the test disposes this, so the real clock comes back even when an expectation fails.
  using _clock = { [Symbol.dispose]: vi.useRealTimers }
  // With a hold of H, the renewal at H/2 moves the end to 1.5 H. The sweep at 1.5 H - 1 ms must
  // keep the copy, though the first hold would have ended at H; the one at 1.5 H + 1 ms deletes
  // it. Only `Date` is faked, so requests still run on real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + removalHoldMs / 2 })
  await app.renewTaskResourceHolds(taskId, [copyId])
  vi.setSystemTime(Date.now() + removalHoldMs - 1)
  await root.bindingStates.sweep()
  expect(existsSync(path)).toBe(true)
  vi.setSystemTime(Date.now() + 2)
  await root.bindingStates.sweep()
  expect(existsSync(path)).toBe(false)

  await app.setTaskResourceState(taskId, [note.id], 'removing')
  await app.finalizeTaskResourceRemovals(taskId, [note.id])
  expect(await app.listTaskNoteHistories(taskId)).toContainEqual(
    expect.objectContaining({ id: note.id, deleted: true }),
  )
  // The id of a deleted note is not used again: the same request now makes a new note under
  // another id.
  expect((await app.addTaskContextItem(taskId, sent)).id).not.toBe(note.id)
  // With the extra 1 the restore ends in a version conflict. Without it, revision 1 comes back and
  // the deleted note is live again.
  await expect(app.restoreTaskNoteRevision(taskId, note.id, 1, 1)).rejects.toMatchObject({ code: 'version_conflict' })
  expect(await app.restoreTaskNoteRevision(taskId, note.id, 1)).toMatchObject({
    content: 'Keep me',
    bindingState: 'live',
  })
})

test('a session is not told of its own note, and stale uploads are swept', async () => {
  const { root, taskId } = await start()
  const at = new Date().toISOString()
  root.db.saveSessionMetadata({ id: 's', adapterId: 'agent', createdAt: at, lastActiveAt: at, label: 's', taskId })
  const author = { addedBy: 'agent', sessionId: 's' } as const
  // The author's session is marked as having seen version 1 of its own note. The second note asks
  // for no such mark, so only the first id is in the record.
  const { id } = root.taskNotes.add(taskId, { content: 'Found it' }, author)
  root.taskNotes.add(taskId, { content: 'For me too' }, author, { ackAuthor: false })
  expect(root.db.getSessionMetadata('s')?.contextNotifiedItems).toEqual({ [id]: 1 })

  const { staging } = root.attachmentFolders
  const uploads = ['old', 'new'].map((name) => join(staging, name))
  for (const upload of uploads) mkdirSync(upload, { recursive: true })
  // This dates the folder to one second after the epoch, far beyond the limit of one hour, while
  // the other has just been made.
  utimesSync(uploads[0]!, 1, 1)
  await sweepStagedUploads(staging, root.logger, 3_600_000, Date.now())
  expect(uploads.map((upload) => existsSync(upload))).toEqual([false, true])
})
