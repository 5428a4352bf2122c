/*
 * Runs the agent-facing tools for notes, files, links and review comments against a real backend,
 * then once more against the built server. In the first test an agent acts freely on its own task,
 * while changes to another task's notes return a pending request that the test settles through
 * `approve`. Between question and approval the test often alters the target, expecting the status
 * `changed` and the target left as it was. Steps build on each other: note versions, files on disk
 * and the review comment carry over from one expectation to the next. The second test drives a
 * scripted agent from a launched task and reads the results through the page's client.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import { openAgentsOnTasks, rawOf } from './testing/agent-on-task.ts'

vi.setConfig({ testTimeout: 180_000 })

/**
 * Matches an approval that was granted but not carried out, because the target no longer was what
 * the question described.
 */
const changed = (sentence: string) => ({ status: 'changed', reason: expect.stringContaining(sentence) })

test("an agent keeps its task's notes, files, links and review comments, and asks before it touches another's", async () => {
  const { root, app, launch, prepare, approve } = await openAgentsOnTasks()
  const { db } = root
  const { record, text, list, taskId, place, sessionId } = await launch('Mine')
  const other = await prepare('Theirs')

  const { id: noteId } = await record('task_note_write', {
    title: 'Plan',
    content: '## Steps\n\nOne\n\n## Risks\n\nNone',
  })
  // Replaces the body under one heading and makes version 2; the Risks section is not part of the
  // section read that follows.
  await record('task_note_write', { noteId, section: 'Steps', content: 'Two' })
  expect(await text('task_note_read', { noteId, section: 'Steps' })).toMatch(/"version":2.*\n## Steps\n\nTwo$/)
  // The user's edit makes version 3. From here the agent's last known version, 2, is stale, so
  // replacing the whole note is refused both without a version and with `expectedVersion: 2`.
  await app.updateTaskContextItem(taskId, rawOf(noteId), { content: 'By the user' })
  await expect(text('task_note_write', { noteId, content: 'Mine' })).rejects.toThrow('needs expectedVersion')
  await expect(text('task_note_write', { noteId, content: 'Mine', expectedVersion: 2 })).rejects.toThrow(
    'at version 3 now',
  )
  // Appending overwrites nothing, so it needs no expected version. It also does not count as
  // having seen the user's edit: the version noted for the session stays 2.
  await record('task_note_write', { noteId, content: 'More', append: true })
  expect(db.getSessionMetadata(sessionId)!.contextNotifiedItems?.[rawOf(noteId)]).toBe(2)
  expect(await text('task_note_read', { noteId })).toMatch(/\nBy the user\n\nMore$/)
  await record('task_note_delete', { noteId })
  await expect(text('task_note_read', { noteId })).rejects.toThrow('was deleted')
  expect((await list('task_note_history', { noteId })).rows[0]).toMatchObject({ deleted: true })
  // Versions so far: 1 created, 2 section replaced, 3 the user's text, 4 the appended line.
  // Restoring 3 therefore brings back the user's text without "More", and also undoes the
  // deletion.
  expect(await record('task_note_restore', { noteId, version: 3 })).toMatchObject({ status: 'restored' })
  expect(db.findNoteHead(rawOf(noteId))).toMatchObject({ content: 'By the user', deleted: false })

  const theirs = await app.addTaskContextItem(other.taskId, { content: 'First' })
  const edit = (content: string) => app.updateTaskContextItem(other.taskId, theirs.id, { content })
  await edit('Second')
  // Even an append, the mildest write, is refused outright on a note outside the family, whereas a
  // restore or an archive there becomes a question for the user.
  await expect(text('task_note_write', { noteId: theirs.id, content: '!', append: true })).rejects.toThrow(
    'outside your family',
  )
  const restore = () => record('task_note_restore', { noteId: theirs.id, version: 1 })
  // Asked while the note reads "Second". The edit to "Third" makes the question outdated, so
  // approving it must not put "First" over text the user was never asked about.
  const overtaken = await restore()
  await edit('Third')
  expect(await approve(overtaken)).toMatchObject(changed('changed since the user was asked'))
  expect(db.findNoteHead(theirs.id)!.content).toBe('Third')
  expect(await approve(await restore())).toMatchObject({ status: 'approved' })
  expect(db.findNoteHead(theirs.id)!.content).toBe('First')

  // The same note is given twice, once with a leading space. The later expectation of a
  // one-element list shows that ids are trimmed and duplicates dropped.
  const archive = () =>
    record('task_resource_archive', { taskId: other.taskId, ids: [`note:${theirs.id}`, ` note:${theirs.id}`] })
  const late = await archive()
  await root.tasks.archiveTask(other.taskId)
  expect([await approve(late), db.findNoteHead(theirs.id)!.archived]).toMatchObject([changed('archived'), false])
  // This question is asked after the task was archived, so nothing changed in between and it goes
  // through. The quotes are escaped because the outcome carries its result as JSON text inside a
  // string.
  expect(JSON.stringify(await approve(await archive()))).toContain(`[\\"note:${theirs.id}\\"]`)
  expect(db.findNoteHead(theirs.id)!.archived).toBe(true)

  for (const name of ['a.txt', 'b.txt']) writeFileSync(join(place.worktreePath, name), name)
  const attached = await record('task_file_attach', { paths: ['a.txt', 'b.txt', 'none.txt'], copy: true })
  expect(attached.errors).toMatchObject([{ error: 'No such file.' }])
  const [a, b] = attached.attached as { id: string; path: string }[]
  // With this file gone when the question is asked, its later return changes what detaching would
  // destroy. The whole request is then dropped, so the other file stays on disk too.
  rmSync(a!.path)
  const detaching = await record('task_file_detach', { fileIds: [a!.id, b!.id] })
  writeFileSync(a!.path, 'Back')
  expect(await approve(detaching)).toMatchObject(changed('is back on disk now: a.txt.'))
  expect(existsSync(b!.path)).toBe(true)
  expect(await approve(await record('task_file_detach', { fileIds: [b!.id] }))).toMatchObject({ status: 'approved' })
  // Polled, because the file may disappear only after the approval has been reported.
  await expect.poll(() => existsSync(b!.path)).toBe(false)

  const url = 'https://example.com/design'
  // Entries are judged one by one: the unusable address is reported under `errors` while the good
  // one is still attached.
  expect(await record('task_link_update', { attach: [{ url }, { url: 'javascript:1' }] })).toMatchObject({
    attached: [{ url, kind: 'url' }],
    errors: [{ url: 'javascript:1' }],
  })
  expect(await record('task_link_update', { detach: [url] })).toEqual({ detached: [url] })

  const comment = {
    taskId,
    kind: 'comment',
    homeKey: 'h',
    worktreeId: '',
    root: null,
    path: 'a.txt',
    side: 'deletions',
  } as const
  // Fourteen quoted lines are more than a listing carries: the row below reports `more: 2`,
  // leaving 12 shown.
  const lines = { startLine: 3, endLine: 3, quoted: Array<string>(14).fill('x'), scope: 'working' } as const
  const { id } = root.reviewItems.create({
    ...comment,
    ...lines,
    id: randomUUID(),
    body: 'Why?',
    originSessionId: null,
  })
  const reply = { commentId: `comment:${id}`, body: 'It was dead.', resolve: true }
  // The array's calls run in order. The repeated reply reports `unchanged` and adds nothing, which
  // the single entry in `replies` confirms further down.
  expect([await record('review_comment_reply', reply), await record('review_comment_reply', reply)]).toMatchObject([
    { status: 'resolved', replied: true },
    { unchanged: true },
  ])
  expect((await list('review_comment_list')).rows).toEqual([])
  expect((await list('review_comment_list', { status: 'all' })).rows).toMatchObject([
    {
      path: 'a.txt',
      lines: '3',
      side: 'removed',
      more: 2,
      answered: true,
      replies: [{ author: 'agent', body: 'It was dead.' }],
    },
  ])
})

test('on the built server, what an agent writes reaches the page', async () => {
  // Disposal runs in reverse order of declaration, so the server is stopped before the agent it
  // runs is removed.
  using agent = scriptedAgent({ opened: [] })
  await using server = await startServer()
  const { app } = await pageClientAt(server.signInAddress)
  const { command, args } = agent
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  // The setting comes before the note on purpose for the checks below: once the note shows up by
  // polling, the setting is read a single time without waiting.
  const prompt = promptOf(
    { do: 'call', tool: 'settings_set', args: { id: 'appearance.mode', value: 'dark' } },
    { do: 'call', tool: 'task_note_write', args: { title: 'Findings', content: 'None' } },
  )
  const { task } = await app.launchTask({ taskName: 'Look', adapterId: 'custom:a', prompt, repos: [] })
  await expect
    .poll(() => app.listTaskNoteHistories(task.id), { timeout: 120_000, interval: 250 })
    .toContainEqual(expect.objectContaining({ title: 'Findings', addedBy: 'agent' }))
  expect(await app.getSettings()).toContainEqual({ key: 'themeMode', value: 'dark' })
})
