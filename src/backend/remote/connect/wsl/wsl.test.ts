import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { createLoopbackForwards } from '#backend/remote/forward/loopback-forward.ts'
import { packSmallBuild, smallBuildFiles } from '#backend/remote/install/testing/small-build.ts'
import { createUpdateLockClient } from '#backend/remote/install/update-lock.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming } from '#test/kit/processes.ts'
import { parseWslDistroList } from './wsl-distros.ts'
import { decodeWslOutput } from './wsl-executor.ts'
import { WslResolver } from './wsl-resolver.ts'

/**
 * Stands for `wsl.exe`: takes its arguments as one line, quoted as Windows programs quote, and lets a shell of the
 * distribution read that line.
 */
const standIn = (home: string) => String.raw`#!/bin/sh
[ "$1 $2 $3" = '-d Ubuntu 24 --' ] || exit 9
shift 3
line=
for word in "$@"; do
  case "$word" in
    '' | *[[:space:]\"]*) word="\"$(printf %s "$word" | sed 's/"/\\"/g')\"" ;;
  esac
  line="$line $word"
done
cd /tmp
exec env -i HOME='${home}' PATH=/usr/bin:/bin sh -c "$line"
`

test.skipIf(process.platform === 'win32')('a distribution serves its page on a local port', async () => {
  const folder = temporaryFolder()
  const home = join(folder.path, 'a home')
  mkdirSync(home)
  const program = join(folder.path, 'wsl.exe')
  writeFileSync(program, standIn(home))
  chmodSync(program, 0o755)
  const layers = packSmallBuild(folder.path, smallBuildFiles())
  const forwards = createLoopbackForwards({
    settings: {
      mode: () => 'host',
      serveDesktopPage: async (_path, _request, response) => void response.end(),
      onRecord() {},
      onSocketLost() {},
      desktopId: 'desk',
    },
    ports: { read: () => ({}), write: () => {} },
    bytes: null,
  })
  onTestFinished(async () => {
    await forwards.dispose()
    endProcessesNaming(folder.path)
    folder.remove()
  })
  const resolver = new WslResolver({
    forwards,
    forwardKey: ({ id }) => id,
    source: {
      resolveLayers: async () => layers,
      ensureLayersDownloaded: async (_key, some) => [...some],
      cdnLayerUrl: () => undefined,
      availableBuildId: () => 'first',
      watchAvailableBuildId: () => () => {},
    },
    schemaVersion: 3,
    remoteDirName: () => defaultServerDirName,
    start: {},
    program,
  })
  const config: ConnectionConfig = { id: 'wsl', name: '', type: 'wsl', wslDistro: 'Ubuntu 24' }
  const { signal } = new AbortController()
  const connection = await resolver.start(config, {}, signal, () => {}, {})
  expect(connection).toMatchObject({ token: 'secret-token', uiMode: 'host' })
  const ask = async () => (await fetch(`http://127.0.0.1:${connection.localPort}/`)).json()
  expect(await Promise.all([ask(), ask(), ask()])).toEqual(
    [1, 2, 3].map(() => expect.objectContaining({ build: 'first' }) as object),
  )
  // A second window neither cuts the connections of the first one when it opens, nor takes its server along.
  const target = () => forwards.find(config.id)?.targetPort
  const before = target()
  const second = await resolver.start(config, {}, signal, () => {}, {})
  expect([second.localPort, target()]).toEqual([connection.localPort, before])
  await second.cleanup()
  expect([await ask(), target()]).toEqual([expect.objectContaining({ build: 'first' }), before])
  const prepared = await resolver.prepareUpdate(config, {}, signal, () => {}, {})
  expect(prepared.needsInstall).toBe(false)
  const lock = createUpdateLockClient((...request) => resolver.runUpdateLockOp(...request))
  expect(await lock.tryAcquire(config, {}, { owner: 'ada', host: "Ada's", startedAt: '' })).toEqual({ acquired: true })
  await lock.release(config, {}, 'ada')
  await resolver.stopServer(config, {}, undefined, {})
  await expect(fetch(`http://127.0.0.1:${connection.localPort}/api/health`)).rejects.toThrow('fetch failed')
  await connection.cleanup()
})

test('of all distributions, those that can hold a server are found', () => {
  const list = [
    '  NAME                   STATE           VERSION',
    '* Ubuntu 24              Running         2',
    '  Old one                Stopped         1',
    '  docker-desktop         Running         2',
    '  Debian                 Stopped         2',
    '',
  ].join('\r\n')
  const found = parseWslDistroList(decodeWslOutput(Buffer.from(list, 'utf16le')))
  expect(found.map(({ label, detail }) => [label, detail])).toEqual([
    ['Ubuntu 24', 'running'],
    ['Debian', 'stopped'],
  ])
  expect(parseWslDistroList(Buffer.from(list, 'utf16le').toString('latin1'))).toEqual(found)
})
