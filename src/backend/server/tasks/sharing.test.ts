import { readFileSync } from 'node:fs'
import { Readable } from 'node:stream'
import { expect, onTestFinished, test, vi } from 'vitest'
import { parseTaskShareUrl } from '#common/sharing/share-link.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { startDraftsService } from '#test/kit/drafts-service.ts'
import { openTaskPage, scriptedAdapterId, until } from '../handlers/tasks/testing/task-page.ts'
import { openTestBackend } from '../testing/test-backend.ts'

vi.setConfig({ testTimeout: 180_000 })

test('without a drafts service nothing is listed, offered or shared, whoever is signed in', async () => {
  vi.stubEnv('ORVANE_ACCOUNT_URL', 'https://accounts.example')
  const { root } = openTestBackend()
  expect(await root.handlers.app.getHostCapabilities()).toMatchObject({ taskSharing: false })
  expect(root.taskSharing.listShares()).toEqual([])
  const { id } = await root.tasks.createTask('Mine', '')
  await expect(async () => root.handlers.app.getTaskShareOptions(id)).rejects.toMatchObject({ code: 'unavailable' })
})

test('a task is shared and read over a line that takes minutes for it', async () => {
  using accounts = await startAccountService()
  using service = await startDraftsService()
  vi.stubEnv('ORVANE_ACCOUNT_URL', accounts.url)
  vi.stubEnv('ORVANE_DRAFTS_URL', service.url)
  const { root } = openTestBackend()
  root.accounts.holders.setAccessToken(accounts.addAccount('ada'), null)
  const { id: taskId } = await root.tasks.createTask('Large', '')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  service.onTransfer = () => void vi.advanceTimersByTime(5 * 60_000)

  const request = { taskId, organizationId: null, access: 'public' as const, fileIds: [], sessionIds: [] }
  const { reference } = await root.handlers.app.createTaskShare(request)
  expect(await root.handlers.app.previewTaskShare(reference)).toMatchObject({ notes: [] })
})

test('a shared task is imported once in another profile, until its link is revoked', async () => {
  using accounts = await startAccountService()
  using service = await startDraftsService()
  vi.stubEnv('ORVANE_ACCOUNT_URL', accounts.url)
  vi.stubEnv('ORVANE_DRAFTS_URL', service.url)
  const ada = await openTaskPage()
  await ada.repository.git('remote', 'add', 'upstream', 'https://ada:secret@git.example/acme/app.git')
  const { taskId, place, sessionId } = await ada.prepare('Mend the cart', {
    repos: [ada.newBranch({ baseBranch: 'main' })],
    adapterId: scriptedAdapterId,
    prompt: 'say It is the rounding',
    links: [{ url: 'https://example.com/report', title: 'Report' }],
  })
  await until(() => ada.root.agent.findSessionRecord(sessionId!)?.lastStopReason)
  ada.root.taskContext.addItem(taskId, { title: 'Plan', content: 'Round once' })
  for (const name of ['log.txt', 'private.txt']) {
    await ada.root.taskAttachments.store(taskId, {
      name,
      mimeType: 'text/plain',
      source: Readable.from([Buffer.from(name)]),
    })
  }

  const options = await ada.app.getTaskShareOptions(taskId)
  expect(options).toMatchObject({ noteCount: 1, linkCount: 1, sessions: [{ id: sessionId }] })
  const fileIds = options.files.filter(({ name }) => name === 'log.txt').map(({ id }) => id)
  const request = { taskId, organizationId: 'acme', access: 'public' as const, fileIds, sessionIds: [sessionId!] }
  await expect(ada.app.createTaskShare(request)).rejects.toMatchObject({ code: 'signed-out' })
  ada.root.accounts.holders.setAccessToken(accounts.addAccount('ada'), null)
  const closed = await ada.app.createTaskShare({ ...request, access: 'organization' })
  const reference = parseTaskShareUrl((await ada.app.createTaskShare(request)).url)
  const stored = service.drafts.get(reference.draftId)!
  for (const kept of ['secret', 'private.txt', ada.path]) expect(stored.patch).not.toContain(kept)

  const bob = await openTaskPage()
  await expect(bob.app.previewTaskShare(closed.reference)).rejects.toMatchObject({ code: 'signed-out' })
  const preview = await bob.app.previewTaskShare(reference)
  expect(preview).toMatchObject({
    notes: [{ title: 'Plan', content: 'Round once' }],
    repositories: [{ remoteUrl: 'https://git.example/acme/app.git', branch: place.branch }],
    conversations: [{ content: '## User\n\nsay It is the rounding\n\n## Agent\n\nIt is the rounding\n' }],
  })

  await bob.repository.addBranch(place.branch!, { 'cart.txt': 'mended' })
  const [without, untrusted] = [await bob.addRepository('without'), await bob.addRepository('strange', false)]
  const repoIds = [bob.repoId, without.at.repoId, untrusted.at.repoId]
  const asked = { reference, repoMappings: repoIds.map((repoId) => ({ key: preview.repositories[0]!.key, repoId })) }
  const { patch } = stored
  stored.patch = patch!.replace('Round once', 'Round ever')
  await expect(bob.app.importTaskShare(asked)).rejects.toThrow('SHA-256 does not match')
  stored.patch = patch
  const both = await Promise.all([bob.app.importTaskShare(asked), bob.app.importTaskShare(asked)])
  expect(new Set(both.map(({ alreadyImported }) => alreadyImported)).size).toBe(2)
  expect(bob.root.db.listTaskSummaries()).toHaveLength(1)
  const { task } = both[0]
  expect(task).toMatchObject({ name: 'Mend the cart', prompt: 'say It is the rounding', notStarted: true })
  expect(Object.fromEntries(task.worktreeEntries.map(({ repoId, branch }) => [repoId, branch]))).toEqual({
    [bob.repoId]: place.branch,
    [without.at.repoId]: 'main',
  })
  const resources = bob.root.listTaskResources(task.id)
  expect(resources).toContainEqual(expect.objectContaining({ kind: 'note', title: 'Plan' }))
  expect(resources).toContainEqual(expect.objectContaining({ kind: 'link', title: 'Report' }))
  const contents = resources.flatMap((each) => (each.kind === 'file' ? readFileSync(each.path, 'utf8') : []))
  expect(contents.toSorted()).toEqual([preview.conversations[0]!.content, 'log.txt'])

  await ada.app.revokeTaskShare(reference)
  expect(await ada.app.listTaskShares()).toMatchObject([{ taskId, url: closed.url }])
  await expect(bob.app.previewTaskShare(reference)).rejects.toMatchObject({ code: 'not-found' })
})
