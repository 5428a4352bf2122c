/*
 * Checks that a line copy keeps its beginning while a conversation grows and gets a new one when
 * earlier content changes.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createSessionFolders } from '../session-folders.ts'
import { createLineCopier } from './line-copies.ts'

test('a copy grows with its conversation, and begins otherwise when what it held has changed', async () => {
  using root = temporaryFolder({})
  let said: string[] = []
  const copy = createLineCopier(
    async (_path, _id, _logger, emit) => {
      // Reads `said` at the time of the call, so one copier sees a different conversation on each
      // copy.
      for (const text of said) emit({ type: 'user_prompt', text } as SessionUpdate)
      return { status: 'ok', count: said.length, truncated: false }
    },
    { folders: createSessionFolders(root.path), logger: createRecordingLogger().logger },
  )
  async function copyOf(...texts: string[]) {
    said = texts
    const conversation = { sessionId: 's', adapterId: 'a', platformSessionId: '../c', accountId: null }
    return readFileSync((await copy(conversation, 'store'))!, 'utf8')
  }
  // The order matters: each copy is compared with the file the previous one left.
  const [first, grown, changed] = [await copyOf('a'), await copyOf('a', 'b'), await copyOf('a', 'c')]
  expect([grown.startsWith(first), changed.startsWith(first)]).toEqual([true, false])
  // A new head line plus 'a' and 'c'; the old 'b' is gone.
  expect(changed.trim().split('\n')).toHaveLength(3)
})
