/*
 * Gathers requests for the diffs of single files and reads them with few backend calls. Requests
 * are grouped by repository and source, cut into runs, and read at the same time. Each request
 * gets a slot holding its diff or its error, and the slot is turned into an answer or a throw for
 * that request alone. Callers share one batcher for each client.
 */
import type { Diff, DiffFileReference, DiffSource } from '#common/git/diffs.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createRequestBatcher, type RequestBatcher } from '#ui/foundation/client/request-batcher.ts'

export interface DiffFileRequest {
  repoPath: string
  source: DiffSource
  file: DiffFileReference
}

/**
 * Errors travel as values, so that one failed run doesn't reject the whole send.
 */
type DiffSlot = { diff: Diff } | { error: unknown }

type DiffClient = { git: Pick<BackendClient['git'], 'diffFiles'> }

const filesPerCall = 32
const maxRequests = 512

/** Reads the diffs of single files: those that are asked for together are read in few calls. */
export const createDiffFileBatcher = ({ git }: DiffClient): RequestBatcher<DiffFileRequest, Diff> =>
  createRequestBatcher<DiffFileRequest, DiffFileRequest, DiffSlot, Diff>({
    keyOf: ({ repoPath, source, file }) => JSON.stringify(queryKeys.gitDiffFile(repoPath, source, file)),
    toWire: (request) => request,
    send: (requests, signal) => readDiffs(withAbortSignal(git, { signal }), requests),
    toAnswer(slot) {
      if ('error' in slot) throw slot.error
      return slot.diff
    },
    maxRequests,
    label: 'diff file',
  })

/** A call that fails concerns only the files that it asked for. */
async function readDiffs(
  git: DiffClient['git'],
  requests: readonly DiffFileRequest[],
): Promise<(DiffSlot | undefined)[]> {
  const slots: (DiffSlot | undefined)[] = requests.map(() => undefined)
  const places = requests.map((request, index) => ({ ...request, index }))
  // One call can name only one repository and source, so mixed requests are parted first; `index`
  // remembers where each one's answer belongs.
  const groups = Map.groupBy(places, ({ repoPath, source }) => JSON.stringify([repoPath, source]))
  // 70 files of one group make three runs: 0 to 31, 32 to 63 and 64 to 69.
  const calls = [...groups.values()].flatMap((group) =>
    Array.from({ length: Math.ceil(group.length / filesPerCall) }, (_, run) =>
      group.slice(run * filesPerCall, (run + 1) * filesPerCall),
    ),
  )
  await Promise.all(
    calls.map(async (run) => {
      // Runs are never empty, and all their requests share repository and source, so the first
      // speaks for them.
      const { repoPath, source } = run[0]!
      try {
        const diffs: unknown = await git.diffFiles(repoPath, { source, files: run.map(({ file }) => file) })
        if (!Array.isArray(diffs)) throw new Error('The batched diff file read did not return a list')
        // Answers are matched by position, so the backend must keep the order of the files. A
        // missing or null entry leaves the slot undefined.
        for (const [place, { index }] of run.entries()) {
          const diff = diffs[place] as Diff | null | undefined
          slots[index] = diff ? { diff } : undefined
        }
      } catch (error) {
        for (const { index } of run) slots[index] = { error }
      }
    }),
  )
  return slots
}

const batchers = new WeakMap<DiffClient, RequestBatcher<DiffFileRequest, Diff>>()

/** The page's one batcher. */
export const diffFileBatcherOf = (client: DiffClient): RequestBatcher<DiffFileRequest, Diff> =>
  batchers.getOrInsertComputed(client, createDiffFileBatcher)
