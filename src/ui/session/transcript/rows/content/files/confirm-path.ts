import { useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSessionFacts } from '#ui/session/transcript/requests/session-record.ts'

/** A path that was no file may be one soon: agents write what they name. */
const freshMs = 15_000
const pathsPerRequest = 64

type AppClient = Pick<BackendClient, 'app'>
type Answer = (path: string | null) => void

/** By client and folder: the paths that were asked for since the page was last idle. */
const waiting = new WeakMap<AppClient, Map<string, Map<string, Answer[]>>>()

/** A message names dozens of files: they are looked up together. Answers null for what is no file. */
export function confirmPath(client: AppClient, folder: string, path: string): Promise<string | null> {
  const { promise, resolve } = Promise.withResolvers<string | null>()
  const folders = waiting.get(client) ?? new Map<string, Map<string, Answer[]>>()
  if (folders.size === 0) {
    waiting.set(client, folders)
    queueMicrotask(() => {
      waiting.delete(client)
      for (const [baseDir, paths] of folders) void askFor(client, baseDir, [...paths])
    })
  }
  const paths = folders.get(folder) ?? new Map<string, Answer[]>()
  folders.set(folder, paths)
  paths.set(path, [...(paths.get(path) ?? []), resolve])
  return promise
}

async function askFor(client: AppClient, baseDir: string, asked: [path: string, answers: Answer[]][]): Promise<void> {
  for (let start = 0; start < asked.length; start += pathsPerRequest) {
    const chunk = asked.slice(start, start + pathsPerRequest)
    const paths = chunk.map(([path]) => path)
    const facts = await client.app.statPaths(paths, baseDir).catch(() => [])
    const files = new Map(facts.filter(({ kind }) => kind === 'file').map((file) => [file.path, file]))
    for (const [path, answers] of chunk) {
      const file = files.get(path)
      answers.forEach((answer) => answer(file?.resolvedPath ?? null))
    }
  }
}

/** The file that a session's agent means by a path; nothing until it is known to be there. */
export function useConfirmedPath(sessionId: string, path: string): string | undefined {
  const client = useBackendClient()
  const folder = useSessionFacts(sessionId, ({ worktreePath }) => worktreePath)
  const { data } = useQuery({
    queryKey: [...queryKeys.fileLocation(path), folder],
    queryFn: () => confirmPath(client, folder ?? '', path),
    enabled: folder !== undefined,
    staleTime: ({ state }) => (state.data ? Infinity : freshMs),
  })
  return data ?? undefined
}
