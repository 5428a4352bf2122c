import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { BackendEventEmitter, type BusEventName, type BusPayloads } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder, writeFiles, type Files } from '#test/kit/folders.ts'
import { createAgentLaunching } from '../agent-launching.ts'
import { quietLaunchingOptions } from './quiet-launching.ts'

/** The launch services of a back end with these agents, in a home of its own whose `bin` is on the search path. */
export function openTestLaunching(adapters: Partial<AgentAdapter>[], files: Files = {}, inherited = {}) {
  const stored = openTestDatabase()
  // The login shell would put the machine's own programs first, and a test's `npm` must never be the real one.
  const home = temporaryFolder({ '.profile': 'PATH="$HOME/bin:$PATH"\n', ...files })
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  const db = stored.database
  const launching = createAgentLaunching({
    ...quietLaunchingOptions,
    dataDir: join(home.path, 'data'),
    db,
    events,
    logger,
    cipher: { encrypt: (text: string) => text, decrypt: (text: string) => text, unlock: async () => true } as never,
    env: {
      HOME: home.path,
      SHELL: '/bin/sh',
      npm_config_offline: 'true',
      PATH: `${join(home.path, 'bin')}:/usr/bin:/bin`,
      ...inherited,
    },
    builtIn: adapters.map((adapter) => () => ({
      id: 'a',
      name: 'Agent',
      command: 'made-up-agent',
      args: [],
      ...adapter,
    })),
  })
  onTestFinished(async () => {
    await Promise.all([launching.signIns.shutdown(), launching.installs.cancelAllMutations(), launching.endProbes()])
    launching.installs.dispose()
    stored[Symbol.dispose]()
    home.remove()
  })
  return {
    ...launching,
    db,
    events,
    logger,
    lines,
    home: home.path,
    writeProgram(this: void, name: string, script: string) {
      writeFiles(home.path, { [`bin/${name}`]: `#!/bin/sh\n${script}\n` })
      chmodSync(join(home.path, 'bin', name), 0o755)
    },
    /** A list that fills with the payloads of an event. */
    collect<Name extends BusEventName>(this: void, name: Name) {
      const payloads: BusPayloads[Name][] = []
      events.on(name, (payload) => payloads.push(payload))
      return payloads
    },
  }
}
