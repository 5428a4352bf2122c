/*
 * Checks what the server gives away at its door and how it behaves when its data folder is in
 * trouble. Some tests talk to a running server over HTTP and WebSocket; the others start one as a
 * child process on a spoilt folder and read its exit code and its error output. Each test makes
 * its own server or folder, so none depends on another.
 */
import { execFile, execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { linkSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { acquireBackendDatabaseLock, BackendDatabaseOwnedError } from '#backend/storage/app-database.ts'
import { temporaryFolder } from './kit/folders.ts'
import { signInAt } from './kit/requests.ts'
import { newcomersHome } from './kit/newcomers-home.ts'
import { startServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'

test('no name leads a page to the databases, locks and keys, and the lock holds afterwards', async () => {
  await using server = await startServer()
  const request = await signInAt(server.signInAddress)
  const own = (name: string) => join(server.dataDir, name)
  // A symbolic link and a hard link give the private files harmless names in the home folder.
  // Comparing path names alone would not catch the hard link, which has no target to resolve.
  symlinkSync(own('app.db'), join(server.home, 'linked.txt'))
  linkSync(own('app.db.backend-lock'), join(server.home, 'twin.txt'))

  const paths = ['app.db', 'app.db-wal', 'app.db-shm', 'app.db.backend-lock'].map(own)
  for (const path of [...paths, join(server.home, 'linked.txt'), join(server.home, 'twin.txt')]) {
    const read = request('/api/read-file', { path, range: { start: 0, maxBytes: 16 } })
    await expect(read).rejects.toThrow(/403.*own data files/)
  }
  // A process loses its POSIX record locks on a file when it closes any descriptor of that file,
  // so reading a lock file can release it. With no waiting time, the attempt must fail at once if
  // the server still holds the lock.
  expect(() => acquireBackendDatabaseLock(own('app.db'), { waitMs: 0 })).toThrow(BackendDatabaseOwnedError)
})

test('before sign-in, the server reads little, from its own pages only, and lets nobody frame it', async () => {
  await using server = await startServer()
  const exchange = async (body: string, headers = {}) =>
    (await fetch(`${server.origin}/api/auth/exchange`, { method: 'POST', body, headers })).status
  const bootstrap = new URL(server.signInAddress).searchParams.get('bootstrap')

  // 4200 bytes of valid but deeply nested JSON. The expected 413 means it is turned away for its
  // size.
  expect(await exchange('['.repeat(2100) + ']'.repeat(2100))).toBe(413)
  // The right secret from a foreign origin is refused. The next line succeeds with the same
  // secret, so the refusal has not used it up.
  expect(await exchange(JSON.stringify({ bootstrap }), { Origin: 'http://127.0.0.1:1' })).toBe(403)
  expect(await exchange(JSON.stringify({ bootstrap }), { Origin: server.origin })).toBe(200)
  expect((await fetch(server.origin)).headers.get('content-security-policy')).toContain("frame-ancestors 'none'")
})

test.skipIf(process.platform === 'win32')('the data folder and its logs are their owner’s alone', async () => {
  // Of a newcomer: Orvane itself makes the folder.
  using home = newcomersHome()
  await using server = await startServer({ newcomersHome: home.path })
  // The mask removes the file type and leaves the nine permission bits. Folders need the execute
  // bit to be entered, hence 0o700 for them and 0o600 for the log.
  const modes = ['.', 'logs', 'logs/server.log'].map((path) => statSync(join(server.dataDir, path)).mode & 0o777)
  expect(modes).toEqual([0o700, 0o700, 0o600])
})

test('on a full disk a page that was never here before still gets in, reads and listens', async ({ skip }) => {
  skipWithout('prlimit', skip)
  await using server = await startServer()
  const bootstrap = new URL(server.signInAddress).searchParams.get('bootstrap')
  const exchanged = await fetch(`${server.origin}/api/auth/exchange`, {
    method: 'POST',
    body: JSON.stringify({ bootstrap }),
  })
  const { token } = (await exchanged.json()) as { token: string }
  // Without a body this reads the settings, and with one it writes. JSON.stringify(undefined)
  // gives undefined, so the GET carries no body, which fetch would reject.
  const ask = async (body?: object) => {
    const init = {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    }
    return (await fetch(`${server.origin}/api/settings`, init)).status
  }
  // Changes the limit on file size for the server while it runs, so its writes fail as they would
  // on a full disk without filling one.
  const limitFiles = (size: string) => execFileSync('prlimit', ['--pid', `${server.program.pid}`, `--fsize=${size}`])

  // Only the soft limit drops to one byte. The hard limit stays unlimited, so the soft one can be
  // raised again later.
  limitFiles('1:unlimited')
  // The token travels in the address because this WebSocket constructor is given no headers.
  // Waiting for a message proves more than an open connection would.
  const socket = new WebSocket(`${server.origin.replace('http', 'ws')}/ws?token=${token}`)
  await once(socket, 'message')
  socket.close()
  expect([await ask(), await ask({ key: 'themeMode', value: 'dark' })]).toEqual([200, 503])
  limitFiles('unlimited')
  // The same write that got 503 now succeeds, so the server recovers without a restart.
  expect(await ask({ key: 'themeMode', value: 'dark' })).toBe(200)
})

/**
 * A non-zero exit makes execFile reject with an error that carries `code` and `stderr`, and the
 * catch turns it into an ordinary result. A server that exits with 0 yields no `code`, so the
 * expectations of 1 still fail. The script's path is relative and needs the project's root as
 * working folder.
 */
const serveIn = (dataDir: string, home: string) =>
  promisify(execFile)(process.execPath, ['src/server/server.ts', '--data-dir', dataDir], {
    env: { ...process.env, HOME: home, USERPROFILE: home },
  }).catch((failure: { code: number; stderr: string }) => failure)

// Both patterns span the entire output and allow one line break, at its end. A stack trace after
// the message would fail them.
test.each([
  { file: 'app.db', says: /^\S+app\.db is damaged.*backup[^\n]*\n$/ },
  { file: 'app.db.backend-lock', says: /^\S+app\.db\.backend-lock is damaged.*delete it[^\n]*\n$/ },
])('a damaged $file is named with its remedy, and left as it is', async ({ file, says }) => {
  using folder = temporaryFolder()
  const dataDir = join(folder.path, 'data')
  const content = 'This was a database once. '.repeat(500)
  mkdirSync(dataDir)
  writeFileSync(join(dataDir, file), content)

  const outcome = await serveIn(dataDir, folder.path)
  expect(outcome).toMatchObject({ code: 1, stderr: expect.stringMatching(says) })
  expect(readFileSync(join(dataDir, file), 'utf8')).toBe(content)
  // SQLite's side files, such as app.db-wal, must not appear next to the damaged file. The lock's
  // name continues with a dot and so isn't counted.
  expect(readdirSync(dataDir).filter((name) => name.startsWith('app.db-'))).toEqual([])
})

test('a database that another program holds is named with its remedy', async () => {
  using folder = temporaryFolder()
  const path = join(folder.path, 'app.db')
  using database = new DatabaseSync(path)
  // The journal mode comes first because it can't be switched to WAL inside a transaction. BEGIN
  // IMMEDIATE then takes the write lock at once, without waiting for a first write.
  database.exec('PRAGMA journal_mode = WAL; BEGIN IMMEDIATE')
  expect(await serveIn(folder.path, folder.path)).toMatchObject({
    code: 1,
    stderr: `Another program is using ${path}. Close that program, and start again.\n`,
  })
})

test('a data folder that can’t be written is named with its remedy', async () => {
  using folder = temporaryFolder({ taken: 'A file stands where the folder should be.' })
  // A folder can't be made below something that is a file, so this fails whatever rights the user
  // running the test has.
  const outcome = await serveIn(join(folder.path, 'taken', 'data'), folder.path)
  expect(outcome).toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Orvane can't write to \S+app\.db\. Make .*\n$/),
  })
})
