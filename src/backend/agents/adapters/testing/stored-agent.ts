/*
 * Builds an adapter over a temporary home folder, so that tests can replay stored transcripts,
 * hook events and requests without the agent's program. The adapter's environment and the returned
 * paths share one home. Whoever opens it must dispose of it, best with `using`.
 */
import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { JsonRecord } from '#common/json/read.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, type Files } from '#test/kit/folders.ts'
import { readConversation, readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import type { AdapterFactory, AdapterHost } from '../adapter-host.ts'
import { parseNativeHookEvent } from '../hooks/native-hook-event.ts'

export const jsonLines = (...records: unknown[]) => records.map((record) => `${JSON.stringify(record)}\n`).join('')

/** An adapter whose program is not installed, over a home folder with these files. */
export function openStoredAgent(create: AdapterFactory, files: Files = {}, host: Partial<AdapterHost> = {}) {
  const folder = temporaryFolder(files)
  // The real path is taken because a system's temporary folder can itself be a link, and paths
  // that an adapter has resolved would then differ from `home`.
  const home = realpathSync(folder.path)
  const env = { HOME: home, USERPROFILE: home }
  const { logger, lines } = createRecordingLogger()
  // Members in `host` replace these defaults, as they are spread last. The cast hides what neither
  // gives: an adapter that uses such a member finds it undefined.
  const adapter = create({
    resolveProgram: () => null,
    programVersion: async () => null,
    accountEnv: () => env,
    fetch: () => Promise.reject(new Error('Tests reach no service')),
    ...host,
  } as AdapterHost)

  return {
    adapter,
    home,
    env,
    logged: lines,
    stores: [{ accountId: null, env }],
    async replay(pathInHome: string, sessionId = 's1', capBytes?: number) {
      const conversation = { adapterId: adapter.id, conversationId: sessionId, path: join(home, pathInHome) }
      // Without `capBytes` the limit is 8 MiB; a small cap lets a test reach it with a short file.
      const end = { limitBytes: capBytes ?? 8 * 1024 * 1024, windowBytes: 2 * 1024 * 1024 }
      const { updates, ...result } = await readConversation(conversation, { end }, readerHere(logger))
      return { ...result, updates: updates.map((entry) => ('update' in entry ? entry.update : entry) as JsonRecord) }
    },
    // The event's own `sessionId` wins over `s1`.
    signalOf: (event: object) =>
      adapter.hooks!.parseNativeHookPayload!(parseNativeHookEvent({ sessionId: 's1', ...event })!),
    /** What a chat makes of one of the agent's own requests. */
    readRequest(method: string, params: unknown) {
      const read = adapter.acpExtensions!.requests[method]!.read(params, 's1')
      return read as { request?: JsonRecord; markdown?: string; wire(answer: unknown): unknown } | null
    },
    // The adapter lets go of its history before the folder under it is disposed of.
    [Symbol.dispose]() {
      adapter.disposeHistory?.()
      folder[Symbol.dispose]()
    },
  }
}
