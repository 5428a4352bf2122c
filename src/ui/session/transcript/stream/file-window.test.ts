/*
 * Drives `readTranscriptWindow` against a made-up file whose reads stay pending until a test
 * answers them, so that answers can arrive in any order. The results are read back from the query
 * cache, where the windows, the anchor and the identity of the opening are kept together. The
 * tests cover the numbering of neighbouring windows, answers that come too late, and a file that
 * changes between two reads.
 */
import { expect, test } from 'vitest'
import type { FileWindowRequest, TranscriptFileWindow } from '#common/transcript-search/records.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { readTranscriptWindow, type TranscriptFileWindowState } from './file-window.ts'
import { numbered, say } from './testing/test-updates.ts'

/** A file of a hundred lines of ten bytes, of which each read brings five. */
function openFile() {
  const queryClient = createPageQueryClient()
  const file = { size: 1000, headHash: 'h' }
  const answers: (() => void)[] = []
  const read = ({ offset, direction }: FileWindowRequest): TranscriptFileWindow => {
    const first = Math.max(0, offset / 10 - { around: 2, before: 5, after: 0 }[direction])
    const last = direction === 'before' ? offset / 10 : Math.min(100, first + 5)
    const updates = numbered(
      Array.from({ length: last - first }, (_, line) => say(`${first + line}`)),
      0,
    )
    return {
      history: { epoch: 'e', updates },
      anchorSeq: direction === 'around' ? offset / 10 - first : null,
      earlier: first > 0 ? { fileId: 1, beforeOffset: first * 10 } : null,
      later: last < 100 ? { fileId: 1, afterOffset: last * 10 } : null,
      identity: { ...file },
    }
  }
  const readTranscriptFileWindow = async (_: string, request: FileWindowRequest) => {
    // The answer is worked out when the request is made, with a copy of the file's identity. Later
    // changes to `file` don't reach a pending answer.
    const answer = read(request)
    await new Promise<void>((resolve) => answers.push(resolve))
    return answer
  }
  const agent = { readTranscriptFileWindow } as unknown as BackendClient['agent']
  const state = () =>
    queryClient.getQueryData<TranscriptFileWindowState | null>(queryKeys.transcriptFileWindows('session'))
  const ask = (direction: FileWindowRequest['direction'], offset: number) =>
    readTranscriptWindow(queryClient, agent, 'session', { fileId: 1, offset, direction })
  const askAndAnswer = (...request: Parameters<typeof ask>) => {
    const asked = ask(...request)
    // Takes the newest pending read, which must have begun before `ask` returned. There is none
    // when the request is refused without reading.
    answers.pop()?.()
    return asked
  }
  return { file, answers, state, ask, askAndAnswer, queryClient }
}

/**
 * The number of the first update in the window that opens the file. Earlier windows count down
 * from it.
 */
const base = 999_999_999

test('windows are numbered in both directions from where the file was opened', async () => {
  const { state, askAndAnswer } = openFile()
  await expect(askAndAnswer('after', 50)).resolves.toBe('stale')
  await expect(askAndAnswer('around', 50)).resolves.toBe('read')
  expect(state()?.anchorSeq).toBe(base + 2)
  await askAndAnswer('before', 30)
  await askAndAnswer('after', 80)
  expect(state()?.windows.map(({ firstSeq, history }) => [firstSeq, history.updates.length])).toEqual([
    [base - 3, 3],
    [base, 5],
    [base + 5, 5],
  ])
  expect([state()?.windows[0]?.earlier, state()?.anchorSeq]).toEqual([null, base + 2])
})

test('only the last of several openings counts, and one that finds nothing closes the file', async () => {
  const { state, ask, askAndAnswer, answers } = openFile()
  const [first, second] = [ask('around', 20), ask('around', 50)]
  // The later opening is answered first, so the earlier one comes back when its place is already
  // taken.
  answers[1]!()
  await expect(second).resolves.toBe('read')
  const { openedAs } = state()!
  answers[0]!()
  await expect(first).resolves.toBe('stale')
  expect(state()?.openedAs).toBe(openedAs)

  const before = ask('before', 30)
  await askAndAnswer('around', 70)
  // Also calls the resolvers used above, which has no effect on a settled promise. Only the
  // `before` read is still waiting, and its file has been opened anew since.
  answers.forEach((answer) => answer())
  await expect(before).resolves.toBe('stale')
  expect(state()?.windows).toHaveLength(1)
  // Offset 1020 lies past the end: `first` and `last` are both 100, so the window has no updates.
  await expect(askAndAnswer('around', 1020)).resolves.toBe('stale')
  expect(state()).toBeNull()
})

test.each([
  { name: 'has grown', size: 2000, headHash: 'h', windows: 2 },
  { name: 'was written anew', size: 1000, headHash: 'other', windows: 1 },
])('a file that $name meanwhile', async ({ size, headHash, windows }) => {
  const { file, state, askAndAnswer } = openFile()
  await askAndAnswer('around', 50)
  const { openedAs } = state()!
  Object.assign(file, { size, headHash })
  await askAndAnswer('after', 80)
  expect(state()?.windows).toHaveLength(windows)
  // The same head with a larger size keeps the opening and adds a window. Another head leaves one
  // window, and `openedAs` changes by a tilde.
  expect(state()?.openedAs).toBe(windows === 1 ? `${openedAs}~` : openedAs)
})
