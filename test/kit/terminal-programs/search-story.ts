/*
 * Takes one conversation on disk through opening, closing and restarting the search. It lays out a
 * throwaway home, has the adapter's writer fill a conversation up to the wanted size, and ties it
 * to a saved session through `resumeHandle`. Only then is the search opened and waited for. The
 * second word is written between close and restart, so it can't be found before the next start.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import { listBuiltInAgents } from '#backend/agents/adapters/built-in.ts'
import { startConversationReading } from '#backend/agents/conversations/conversation-reader.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'
import { temporaryFolder } from '../folders.ts'
import { waitUntil } from '../processes.ts'
import { writtenConversations } from './written-conversations.ts'

const turnBytes = 20_000
/**
 * The sentence has 55 characters, so 364 repeats make 20,020 bytes, just over `turnBytes`.
 */
const answer = 'The parser went on to the next file and ran its tests. '.repeat(Math.ceil(turnBytes / 55))

/**
 * A word at the beginning of a conversation of this size, and one that was said while Orvane was closed, are both found after
 * the next start. Answers how often each was found.
 */
export async function findWordsAfterStart(adapterId: string, megabytes: number): Promise<number[]> {
  using folder = temporaryFolder()
  const [home, work] = [join(folder.path, 'home'), join(folder.path, 'work')]
  for (const path of [home, work, join(folder.path, 'data')]) mkdirSync(path)
  const host = { accountEnv: () => ({ HOME: home, USERPROFILE: home }), resolveProgram: () => null }
  const [createAdapter] = listBuiltInAgents({ ORVANE_AGENTS: adapterId })
  const adapter = createAdapter!(host as unknown as AdapterHost)
  const conversation = writtenConversations[adapterId]!({ home, folder: work })
  conversation.add([['Where is the white elephant?', 'Nowhere']])
  const turns = Math.ceil((megabytes * 1024 * 1024) / turnBytes)
  // One megabyte is 53 turns, 100 are 5,243: ten batches of 500 and a last one of 243. Batches
  // keep the new text of one `add` near 10 MB.
  for (let written = 0; written < turns; written += 500) {
    conversation.add(Array.from({ length: Math.min(500, turns - written) }, () => ['Go on', answer]))
  }

  const { logger, lines } = createRecordingLogger()
  const conversations = startConversationReading({ file: entryFile('conversations'), logger })
  await using fixture = openTestSearch({
    folder: join(folder.path, 'data'),
    conversations,
    findLocator: () => ({ locate: adapter.externalTranscripts!.locate! }),
  })
  const at = new Date().toISOString()
  const session = { id: 's', adapterId, worktreePath: work, createdAt: at, lastActiveAt: at }
  fixture.database.saveSessionMetadata({ ...session, strategy: 'terminal', resumeHandle: conversation.id })
  const count = async (word: string) =>
    (await fixture.search.matchSessions({ queries: [word] })).answers[0]?.sessions[0]?.hitCount ?? 0
  const waitFor = (word: string) =>
    waitUntil(async () => (await count(word)) > 0, {
      what: () => `${adapterId} to have said "${word}": ${JSON.stringify([...lines, ...fixture.lines].slice(-3))}`,
      timeoutMs: 60_000 + megabytes * 5000,
    })

  await fixture.search.opened()
  await waitFor('elephant')
  // Finding the first word only shows that the beginning was read. Closing sooner could leave old
  // turns for the next start as well.
  await waitUntil(() => !fixture.search.status().backfill.running, { what: 'all of it to be read' })
  await fixture.search.close()
  conversation.add([['And the purple giraffe?', 'Here']])
  await fixture.restart()
  await fixture.search.opened()
  await waitFor('giraffe')
  // Counting the first word again after the restart shows whether it was lost or read twice.
  const found = [await count('elephant'), await count('giraffe')]
  await conversations.close()
  return found
}
