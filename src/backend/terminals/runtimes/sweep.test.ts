/*
 * Sweeps real folders and sockets in temporary places and checks which of them go and which stay.
 * File times are left as they are; age comes from moving the clock that the sweep is given.
 * Sockets that answer belong to a server in this process, and those that refuse were left by a
 * child process.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { sessionsOf } from './session-folders.ts'
import { allocateSocketPath } from './socket-folders.ts'
import { sweepSessionFolders, sweepSocketFolders, type SweepSettings } from './sweep.ts'

const hourMs = 3_600_000
const installId = 'ours'

/** Leaves a socket file whose owner was killed. */
async function leaveSocket(path: string): Promise<void> {
  // `JSON.stringify` turns the path into a valid string literal for the script. The socket file
  // outlives the process, since a killed one doesn't close its server, and connecting to it is
  // then refused.
  const script = `require('net').createServer().listen(${JSON.stringify(path)}, () => console.log('listening'))`
  await using program = await startProgram({ command: process.execPath, args: ['-e', script] })
  await program.waitForOutput(/listening/)
}

async function listen(path: string): Promise<AsyncDisposable> {
  // Accepting the connection is enough for the probe, so it can be dropped at once.
  const server = createServer((socket) => socket.destroy()).listen(path)
  await once(server, 'listening')
  return { [Symbol.asyncDispose]: () => new Promise((resolve) => server.close(() => resolve())) }
}

test('a session folder goes when it is old, of this data folder, and nobody answers there', async () => {
  using root = temporaryFolder()
  using bases = temporaryFolder()
  const sockets = { candidates: [bases.path] }
  mkdirSync(sessionsOf(root.path), { mode: 0o700 })
  // `null` leaves the marker out, whereas `undefined` would bring in the default owner.
  const make = (owner: string | null = installId) => {
    const folder = join(sessionsOf(root.path), randomUUID())
    mkdirSync(folder, { mode: 0o700 })
    if (owner) writeFileSync(join(folder, 'owner'), owner)
    return folder
  }
  const pointTo = (folder: string, socket: string) => {
    writeFileSync(join(folder, 'socket'), socket)
    return folder
  }

  const answering = make()
  await using _server = await listen(join(answering, 's'))
  const refusing = make()
  await leaveSocket(join(refusing, 's'))
  // Allocated but never listened on: the folder exists and holds no socket. That may be an Orbiter
  // about to start, so its session folder stays.
  const pointed = pointTo(make(), await allocateSocketPath(installId, sockets))
  const refusedElsewhere = await allocateSocketPath(installId, sockets)
  await leaveSocket(refusedElsewhere)
  const goneElsewhere = await allocateSocketPath(installId, sockets)
  // Only the random folder goes. The user's folder above it must remain, because the sweep accepts
  // a pointer to a missing folder only when that one is there and private.
  rmSync(dirname(goneElsewhere), { recursive: true })
  const folders = {
    'only marked': make(),
    'marked by others': make('theirs'),
    empty: make(null),
    'unmarked with files': join(make(null), '.'),
    'its socket answers': answering,
    'its socket refuses': refusing,
    'its socket elsewhere was never made': pointed,
    'its socket elsewhere refuses': pointTo(make(), refusedElsewhere),
    'its socket elsewhere is gone': pointTo(make(), goneElsewhere),
    'it has ended, and wrote of itself': make(),
    'it has not, and wrote of itself': make(),
    'its socket lies anywhere': pointTo(make(), '/tmp/some/s'),
    'still known': make(),
    'just being made': make(),
  }
  writeFileSync(join(folders['unmarked with files'], 'x'), '')
  writeFileSync(join(folders['it has ended, and wrote of itself'], 'ended'), '')
  // The log gives both folders more than a marker, so they aren't treated as unused. Only the
  // `ended` file then tells them apart.
  for (const name of ['it has ended, and wrote of itself', 'it has not, and wrote of itself'] as const) {
    writeFiles(folders[name], { 'log/stderr': '' })
  }

  const settings: SweepSettings = {
    installId,
    sockets,
    referencedFolders: new Set([folders['still known']]),
    protectedPaths: new Set([folders['just being made']]),
  }
  // With no `minAgeMs` the limit is 24 hours, so 23 is too early for all of them and 24.1 is
  // enough.
  const sweepAfter = (hours: number) =>
    sweepSessionFolders(root.path, { ...settings, now: () => Date.now() + hours * hourMs })
  expect(await sweepAfter(23)).toEqual({ removed: [], failed: [] })
  const { removed, failed } = await sweepAfter(24.1)
  expect(failed).toEqual([])
  // Goes through the folders in the order of their declaration, because the sweep meets the random
  // names in any order.
  const names = Object.entries(folders).flatMap(([name, folder]) => (removed.includes(folder) ? name : []))
  expect(names).toEqual([
    'only marked',
    'empty',
    'its socket refuses',
    'its socket elsewhere refuses',
    'its socket elsewhere is gone',
    'it has ended, and wrote of itself',
  ])
  expect(removed.filter((folder) => existsSync(folder))).toEqual([])
})

test('a short socket folder goes under the same rules', async () => {
  using bases = temporaryFolder()
  const sockets = { candidates: [bases.path] }
  const make = () => allocateSocketPath(installId, sockets)
  const [unused, theirs, answering, refusing, known] = [
    await make(),
    await allocateSocketPath('theirs', sockets),
    await make(),
    await make(),
    await make(),
  ]
  await using _server = await listen(answering)
  await leaveSocket(refusing)
  // Names the folder, not the socket in it; the sweep looks for both.
  const settings = { installId, sockets, referencedFolders: new Set([dirname(known)]) }
  expect(await sweepSocketFolders(settings)).toEqual({ removed: [], failed: [] })
  const { removed, failed } = await sweepSocketFolders({ ...settings, now: () => Date.now() + 25 * hourMs })
  expect([removed.toSorted(), failed]).toEqual([[dirname(unused), dirname(refusing)].toSorted(), []])
  // Of five folders two went. Those of the other owner, of the answering socket and of the known
  // one remain.
  expect(readdirSync(dirname(dirname(theirs)))).toHaveLength(3)
})
