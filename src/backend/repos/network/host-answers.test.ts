/*
 * Runs the program's own fetch, clone and task start against a local host that accepts connections
 * and stays mute, until `wake` makes it answer with a 404. What came of it is read from the error
 * messages, which `answerOf` turns into plain values, and from the git commands in the log.
 */
import { createServer, type Server, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { openTaskPage } from '#backend/server/handlers/tasks/testing/task-page.ts'
import { openGitPage } from '#backend/server/handlers/git/testing/git-page.ts'

/** Takes connections and says nothing, until it `wakes`. */
async function startSilentHost() {
  const sockets = new Set<Socket>()
  // A socket that is reset emits an error, which would be thrown as uncaught if nobody listened.
  const server: Server = createServer((socket) => void sockets.add(socket.on('error', () => {})))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    for (const socket of sockets) socket.destroy()
    server.close()
  })
  const { port } = server.address() as { port: number }
  return {
    url: `http://127.0.0.1:${port}/app.git`,
    connections: () => sockets.size,
    wake() {
      for (const socket of sockets) socket.end('HTTP/1.1 404 Not Found\r\n\r\n')
      // Listeners add up: a later connection is still recorded by the first one, then answered
      // here.
      server.on('connection', (socket) => socket.end('HTTP/1.1 404 Not Found\r\n\r\n'))
    },
  }
}

const answerOf = (work: Promise<unknown>): Promise<string> =>
  work.then(
    () => 'ok',
    (err: Error) => err.message,
  )

test('a host that takes connections and says nothing is given up, and not waited for again', async () => {
  const { git, repository, path, repoId, lines } = await openGitPage()
  const host = await startSilentHost()
  await repository.addRemote()
  await repository.git('remote', 'add', 'silent', host.url)
  const silence = expect.stringContaining("127.0.0.1 doesn't answer.")
  const countWhole = () => lines.filter((line) => /\] git fetch .*--all/.test(JSON.stringify(line))).length
  // The count stays at 1 after the second fetch, so that one reported the silence without running
  // git for all remotes again.
  expect([await answerOf(git.fetch(path)), countWhole()]).toEqual([silence, 1])
  expect([await answerOf(git.fetch(path)), countWhole()]).toEqual([silence, 1])
  // The others are fetched all the same.
  const [outcome] = await git.fetchRepoRemotes([repoId], 'unattended')
  expect(outcome).toMatchObject({ ok: false, failedRemotes: ['silent'] })
  host.wake()
  expect(await answerOf(git.fetch(path))).toMatch(/not found/i)
})

test('only the first task that starts from a silent host waits for it', async () => {
  const { repository, prepare, lines } = await openTaskPage()
  const host = await startSilentHost()
  await repository.addRemote()
  await repository.git('remote', 'set-head', 'origin', 'main')
  await repository.git('remote', 'set-url', 'origin', host.url)
  const countFetches = () => lines.filter((line) => JSON.stringify(line).includes('] git fetch ')).length
  await prepare('First')
  await expect.poll(countFetches).toBe(1)
  await prepare('Second')
  expect(countFetches()).toBe(1)
})

test('a person can stop a fetch and a clone that hang', async () => {
  const { git, repository, path, folder } = await openGitPage()
  const host = await startSilentHost()
  await repository.git('remote', 'add', 'origin', host.url)
  // A clone has no repository folder yet, so its address is what it is stopped by.
  for (const [place, begin] of [
    [path, () => git.fetch(path)],
    [host.url, () => git.cloneRepo({ url: host.url, parentPath: folder })],
  ] as const) {
    // Sockets stay in the set, so the clone has to wait for a number above what the fetch left.
    // Without the wait, the stop could come before anything hangs.
    const before = host.connections()
    const hanging = answerOf(begin())
    await expect.poll(host.connections).toBeGreaterThan(before)
    await git.stopRemoteWork(place)
    expect(await hanging).toBe('It was stopped.')
  }
})
