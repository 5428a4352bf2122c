import { createServer, type Server, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { openGitPage } from '#backend/server/handlers/git/testing/git-page.ts'

/** Takes connections and says nothing, until it `wakes`. */
async function startSilentHost() {
  const sockets = new Set<Socket>()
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
      server.on('connection', (socket) => socket.end('HTTP/1.1 404 Not Found\r\n\r\n'))
    },
  }
}

const timed = async (work: Promise<unknown>) => {
  const begun = performance.now()
  const answer = await work.then(
    () => 'ok',
    (err: Error) => err.message,
  )
  return { answer, seconds: (performance.now() - begun) / 1000 }
}

test('a host that takes connections and says nothing is given up, and not waited for again', async () => {
  const { git, repository, path, repoId } = await openGitPage()
  const host = await startSilentHost()
  await repository.addRemote()
  await repository.git('remote', 'add', 'silent', host.url)
  const silence = expect.stringContaining("127.0.0.1 doesn't answer.")
  expect((await timed(git.fetch(path))).answer).toEqual(silence)
  const again = await timed(git.fetch(path))
  expect([again.answer, again.seconds < 8]).toEqual([silence, true])
  // The others are fetched all the same.
  const [outcome] = await git.fetchRepoRemotes([repoId], 'unattended')
  expect(outcome).toMatchObject({ ok: false, failedRemotes: ['silent'] })
  host.wake()
  expect((await timed(git.fetch(path))).answer).toMatch(/not found/i)
})

test('a person can stop a fetch and a clone that hang', async () => {
  const { git, repository, path, folder } = await openGitPage()
  const host = await startSilentHost()
  await repository.git('remote', 'add', 'origin', host.url)
  for (const [place, begin] of [
    [path, () => git.fetch(path)],
    [host.url, () => git.cloneRepo({ url: host.url, parentPath: folder })],
  ] as const) {
    const before = host.connections()
    const hanging = timed(begin())
    await expect.poll(host.connections).toBeGreaterThan(before)
    await git.stopRemoteWork(place)
    expect((await hanging).answer).toBe('It was stopped.')
  }
})
