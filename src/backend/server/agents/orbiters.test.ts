/*
 * Checks the two refusals that guard the start of a program: one for a command that names files of
 * the installation, one for a back end that is ending. A start that succeeds lies between them, so
 * the second refusal can only come from the abort.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { createRuntimeSettings } from '#backend/terminals/runtimes/runtime-settings.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming } from '#test/kit/processes.ts'
import { createOrbiters } from './orbiters.ts'

test('no program is started any more once the back end ends, nor from files that an update replaces', async () => {
  using folder = temporaryFolder({ 'installed/tool': '' })
  const { path } = folder
  const db = openAppDatabase(join(path, 'app.db'))
  const background = new AbortController()
  const settings = createRuntimeSettings({ sourceFolder: join(path, 'none'), dataDir: path, isSourceRun: true })
  const orbiters = createOrbiters({
    agentRuntime: { sourceRoot: '', packaged: false },
    background: background.signal,
    dataDir: path,
    db,
    installRoot: join(path, 'installed'),
    logger: createRecordingLogger().logger,
    // Nothing is released by itself here, so the finally block has to clean up.
    onRelease: () => {},
    orbiterRuntime: { ...settings, runtimeRoot: join(path, 'runtimes') },
    started: Promise.resolve(),
  })
  const start = (...args: string[]) =>
    orbiters.openTerminal({
      terminalId: 'terminal',
      launch: { command: '/bin/sh', args, env: { PATH: '/usr/bin:/bin' }, cwd: path, pty: { cols: 80, rows: 24 } },
    })
  try {
    await expect(start(join(path, 'installed/tool'))).rejects.toThrow('references replaceable installation files')
    // Without arguments the shell reads from its terminal and stays alive until it is stopped.
    const orbiter = await start()
    await orbiter.stop()
    background.abort()
    await expect(start()).rejects.toThrow('Orvane is shutting down')
    // The refused start has left nothing behind under this id.
    expect(await orbiters.retireIfDead('terminal')).toBe('absent')
  } finally {
    // The pool goes first, then any process that still names the folder, then the database. The
    // folder itself is deleted last, when `using` leaves the scope.
    await orbiters.disposeTerminalPool()
    endProcessesNaming(path)
    db.close()
  }
})
