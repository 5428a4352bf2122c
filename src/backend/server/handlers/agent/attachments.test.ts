/*
 * Checks uploads, copies of local files and editor drafts through the requests that a page makes.
 * `open` prepares a fresh page with one task and two sessions, one of them in the task, and
 * collects the events about task resources. The tests then compare the answers with the files on
 * disk, the rows in the database and the events.
 */
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { request, type IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { openAgentPage } from './testing/test-agent-page.ts'

const at = '2026-01-01T00:00:00.000Z'

/**
 * Each test gets its own page and data. The listener is added after the task was made, so
 * `announced` holds what the test itself causes.
 */
async function open() {
  const page = await openAgentPage()
  const { root, request } = page
  const { id: taskId } = root.db.createTask({ name: 'Task', prompt: '' })
  const session = { adapterId: 'custom:a', createdAt: at, lastActiveAt: at, label: '' }
  root.db.saveSessionMetadata({ ...session, id: 'alone' })
  root.db.saveSessionMetadata({ ...session, id: 'of-task', taskId })
  const announced: unknown[] = []
  root.events.on('task-resources-changed', (change) => announced.push(change))
  // `target` supplies `kind` and its ids, and may add an `uploadId`. The name, type and
  // description are spread in last and are the same for each upload.
  const upload = (target: Record<string, string>, body = 'bytes') => {
    const query = new URLSearchParams({ ...target, name: 'a b.txt', mimeType: 'text/plain', description: 'Notes' })
    return request(`/api/attachments/upload?${query}`, body)
  }
  return { ...page, taskId, upload, announced }
}

test('files go to where they belong', async () => {
  const { upload, taskId, announced, root, ask } = await open()
  // The terminal has to exist before something can be uploaded to it, and its id is known only
  // from this answer.
  const { terminalId } = await ask<{ terminalId: string }>('/terminal/start', {})
  const targets = [
    { target: { kind: 'staging' }, place: `${root.dataDir}/uploads/` },
    { target: { kind: 'session', sessionId: 'alone' }, place: `${root.dataDir}/attachments/without-task/alone/` },
    { target: { kind: 'session', sessionId: 'of-task' }, place: `${root.dataDir}/attachments/${taskId}/` },
    { target: { kind: 'task', taskId }, place: `${root.dataDir}/attachments/${taskId}/` },
    { target: { kind: 'terminal', terminalId }, place: terminalId },
  ]
  for (const { target, place } of targets) {
    const { answer } = await upload(target as unknown as Record<string, string>)
    expect(answer).toMatchObject({ name: 'a b.txt', mimeType: 'text/plain' })
    const { path } = answer as PromptAttachment
    // For the terminal the place is only its id, so this asks for a path containing the place
    // rather than starting with it.
    expect(path).toContain(place)
    expect(readFileSync(path, 'utf8')).toBe('bytes')
  }
  // Two of the five uploads belong to the task: the one to `of-task` and the one to the task
  // itself. The other three announce nothing.
  expect(announced).toEqual([{ taskId }, { taskId }])
  const files = root.db.getTaskFsResourceBindings(taskId).map(({ resourceId }) => root.db.getFsResource(resourceId))
  // Five bytes is the length of `bytes`. The empty object only asks that there is a second file.
  expect(files).toMatchObject([{ ownerTaskId: taskId, description: 'Notes', sizeBytes: 5 }, {}])

  expect(await upload({ kind: 'session', sessionId: 'none' })).toMatchObject({
    status: 404,
    answer: { code: 'session_not_found' },
  })
  expect(await upload({ kind: 'task', taskId: 'none' })).toMatchObject({ status: 404 })
  expect(await upload({ kind: 'elsewhere' })).toMatchObject({ status: 400 })
}, 60_000)

test('a task gets a file once when its upload is tried again, because the answer was lost', async () => {
  const { upload, taskId, root } = await open()
  const paths: string[] = []
  // The second `one` stands for a retry. `../two` is an id with a path in it, and must neither
  // leave the folder nor fall together with `two`.
  for (const uploadId of ['one', 'one', 'two', '../two']) {
    const { answer } = await upload({ kind: 'session', sessionId: 'of-task', uploadId })
    paths.push((answer as PromptAttachment).path)
  }
  expect(paths[1]).toBe(paths[0])
  expect(paths.map((path) => readFileSync(path, 'utf8'))).toEqual(['bytes', 'bytes', 'bytes', 'bytes'])
  const folder = `${root.dataDir}/attachments/${taskId}`
  // Four uploads with three different ids give three paths, three files in the task's folder and
  // three resources. Counting the folder also shows that `../two` was stored inside it.
  expect([new Set(paths).size, readdirSync(folder).length, root.listTaskResources(taskId).length]).toEqual([3, 3, 3])
})

test('while a file is still on its way, other tasks are announced all the same', async () => {
  const { root, server, page, taskId } = await open()
  const announced: string[] = []
  root.events.on('task-rows-changed', (tasks) => announced.push(...tasks.map(({ name }) => name)))
  const query = new URLSearchParams({ kind: 'task', taskId, name: 'large', mimeType: 'text/plain' })
  const headers = { Authorization: `Bearer ${page.token}` }
  // Made with Node's own `request`, because the body has to stay open while the test looks at
  // something else.
  const uploading = request(`${server.origin}/api/attachments/upload?${query}`, { method: 'POST', headers })
  // Waiting for the response begins before anything is written, so that it can't arrive unheard.
  const answered = once(uploading, 'response') as Promise<[IncomingMessage]>
  uploading.write('first')
  // The task's folder shows that the server has begun to store the file, though the body hasn't
  // ended.
  await expect.poll(() => existsSync(`${root.dataDir}/attachments/${taskId}`)).toBe(true)
  root.db.createTask({ name: 'Other', prompt: '' })
  // This has to come true while the upload is still open; only the next line ends it.
  await expect.poll(() => announced).toEqual(['Other'])
  uploading.end()
  expect((await answered)[0].statusCode).toBe(200)
})

test('a file of this machine is copied, if it is one', async () => {
  const { request, folder } = await open()
  writeFileSync(`${folder}/large`, '')
  // One byte more than the 209715200 that are allowed (200 × 1024 × 1024). `truncateSync`
  // stretches the file to that size, so the test needn't write the content.
  truncateSync(`${folder}/large`, 209_715_201)
  writeFileSync(`${folder}/small`, 'here')
  const copy = async (path: string) =>
    (
      await request('/agent/attachments/from-path', {
        path,
        name: 'x',
        mimeType: 'text/plain',
        target: { kind: 'staging' },
      })
    ).answer as { error?: string; path?: string }
  // `small` does exist in the folder, so it is refused for its relative path and not for being
  // missing.
  expect((await copy('small')).error).toContain('path must be absolute: small')
  expect((await copy(`${folder}/none`)).error).toContain(`does not exist: ${folder}/none`)
  // A folder exists too, but has no content to copy.
  expect((await copy(folder)).error).toContain(`is not a regular file: ${folder}`)
  expect((await copy(`${folder}/large`)).error).toContain('larger than 209715200 bytes')
  expect(readFileSync((await copy(`${folder}/small`)).path!, 'utf8')).toBe('here')
}, 60_000)

test('a draft is told to other windows once it is another one', async () => {
  const { ask, root } = await open()
  const told: unknown[] = []
  root.events.on('editor-draft-changed', (place) => told.push(place))
  const place = { scope: 'session', scopeId: 'alone', field: 'prompt' }
  const read = () => ask(`/api/editor-draft?${new URLSearchParams(place)}`)
  expect(await read()).toBeNull()
  // The same text is saved twice, and only the first save changes anything.
  for (const content of ['Hi', 'Hi']) await ask('/api/editor-draft', { ...place, content })
  // One event for two saves. It names the place but doesn't carry the text.
  expect([await read(), told]).toEqual(['Hi', [place]])
  await ask('/api/editor-draft', { ...place, content: '' })
  // This save is a change, so a second event follows, and reading gives null as it did at the
  // start.
  expect([await read(), told.length]).toEqual([null, 2])
})
