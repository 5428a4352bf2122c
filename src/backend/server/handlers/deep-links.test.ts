/*
 * Takes deep links the whole way: each one is parsed, and its intent goes through the app's
 * handler on a started server, which knows two repositories on disk. The steps build on each
 * other, so their order matters. One conversation is looked up with the setting off, then from its
 * transcript, then as a session with a task, and that task serves the later links. A second
 * conversation becomes known only through a hook.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseDeepLink } from '#common/links/parse-deep-link.ts'
import { startTerminalServer } from '#backend/agents/terminal/testing/test-terminal-server.ts'
import { answer, prompt, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'

const issue = 'https://github.com/acme/shop/issues/7'
/**
 * Ids in the form of a UUID, `11111111-0000-…` and `22222222-0000-…`. The first gets a transcript
 * on disk, the second none.
 */
const [stored, running] = ['1', '2'].map((digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`)

test('links name repositories, tasks and the conversations of agents', async () => {
  using shop = await createRepository()
  using fork = await createRepository()
  // Both repositories have a remote for acme/shop, and the fork is added first. The link must
  // still find this one, whose remote is called origin and whose owner is `acme`, both but for
  // case.
  await shop.git('remote', 'add', 'ORIGIN', 'git@github.com:Acme/shop.git')
  await fork.git('remote', 'add', 'upstream', 'https://github.com/acme/shop')
  await fork.git('remote', 'add', 'azure', 'git@ssh.dev.azure.com:v3/acme/site/web')
  await using server = await startTerminalServer()
  const { app, home } = server
  const resolve = (link: string) => app.resolveDeepLink(parseDeepLink(`orvane://${link}`)!.intent)
  const cwd = shop.path
  for (const { path } of [fork, shop]) {
    await app.addLocationByPath(path)
    await app.addTrustedFolder(path)
  }
  const repoId = (await app.getRepos()).find(({ path }) => path === cwd)!.id

  expect(await resolve(`task/new?url=${issue}&prompt=Go&start=1`)).toEqual({
    target: 'task-new',
    repo: { status: 'known', repoId },
    repoIsItemRepo: true,
    link: { kind: 'issue', url: issue, provider: 'github', identifier: '7' },
    existingTaskIds: [],
    prompt: 'Go',
    start: true,
  })
  // The path lies below the repository and decides which one is meant. The pull request belongs to
  // acme/other, so nothing may say that the repository is the item's own.
  const elsewhere = await resolve(`task/new?url=https://github.com/acme/other/pull/1&repoPath=${cwd}/deep`)
  expect(elsewhere).toMatchObject({ repo: { repoId } })
  expect(elsewhere).not.toHaveProperty('repoIsItemRepo')
  expect(await resolve('task/new?url=https://gitlab.com/a/b/-/merge_requests/1')).toMatchObject({
    repo: { status: 'unknown', url: 'https://gitlab.com/a/b', owner: 'a', name: 'b' },
  })
  // On Azure the project counts as part of the owner. The SSH remote of `site` matches this HTTPS
  // form, while `web` in the project `api` is another repository.
  const inProject = (name: string) => resolve(`task/new?url=https://dev.azure.com/acme/${name}/_git/web/pullrequest/3`)
  expect(await inProject('site')).toMatchObject({ repo: { status: 'known' }, repoIsItemRepo: true })
  expect(await inProject('api')).toMatchObject({ repo: { status: 'unknown', owner: 'acme/api', name: 'web' } })
  expect(await resolve('task/new')).toMatchObject({ repo: { status: 'absent' } })
  expect(await resolve('note/none')).toMatchObject({ note: { status: 'unknown' } })
  await expect(resolve('settings')).rejects.toThrow('settings links are not resolved by the backend')

  const conversation = (id = stored, agent = 'claude-code') => resolve(`session/${id}?agent=${agent}&cwd=${cwd}`)
  expect(await conversation()).toMatchObject({ session: { status: 'detection-off' } })
  await app.setSetting('externalSessions.enabled', 'true')
  expect(await conversation(stored, 'nobody')).toMatchObject({ session: { status: 'unknown' } })
  const transcript = toLines({ ...prompt('Mend the cart'), cwd }, answer('Done'))
  // The folder is named by the path with a hyphen for each character that is no letter or digit:
  // `/tmp/a.b` becomes `-tmp-a-b`.
  writeFiles(home, { [`.claude/projects/${cwd.replace(/[^a-z\d]/gi, '-')}/${stored}.jsonl`]: transcript })
  const found = await conversation()
  if (found.target !== 'session-agent' || found.session.status !== 'discovered') throw new Error('Not discovered.')
  const { task, sessionId } = await app.orvaneizeStoredSession({ ...found.session.session, title: 'Cart' })
  const known = { session: { status: 'known', sessionId, taskId: task.id } }
  expect(await conversation()).toMatchObject(known)
  expect(await resolve(`session/${sessionId}`)).toMatchObject(known)

  await app.addTaskLink(task.id, { url: issue, kind: 'issue' })
  expect(await resolve(`session/new?url=${issue}`)).toMatchObject({
    task: { taskId: task.id },
    worktree: { status: 'known', repoId, worktreePath: cwd },
  })
  // The id of a task decides alone. The issue is linked to a task by now, but does not stand in
  // for an id that is unknown.
  expect(await resolve(`task/none?url=${issue}`)).toMatchObject({ task: { status: 'unknown' } })

  const endpoint = readFileSync(join(home, '../data/hooks/endpoint.json'), 'utf8')
  const { port, token } = JSON.parse(endpoint) as { port: number; token: string }
  await fetch(`http://127.0.0.1:${port}/agents/hooks`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ providerId: 'claude-code', event: 'UserPromptSubmit', sessionId: running, cwd }),
  })
  // The request may be answered before the session can be found, so the link is asked for again
  // until it can.
  await expect.poll(() => conversation(running), { timeout: 60_000 }).toMatchObject({ session: { status: 'tracked' } })
}, 240_000)
