import { isRecord } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { SlashCommands } from './use-slash-commands.ts'
import { pathToken } from '../editor/markup/tokens.ts'
import type { Suggestion, SuggestionSource } from './suggestion-source.ts'

const maxFiles = 20

/** The folder in which an agent works, or will work. */
interface AgentPlace {
  /** The id of the session; missing before there is one. */
  id?: string
  /** Empty for a folder outside of all repositories. */
  repoId: string
  worktreePath: string
}

/**
 * The place of a session. One that works in a folder outside of all repositories has that folder's id as its worktree
 * id.
 */
export const suggestionPlaceOf = ({ id, repoId, worktreeId, worktreePath }: SessionRecord) => ({
  id,
  repoId: folderIdOfWorktreeId(worktreeId) ? '' : repoId,
  worktreePath,
})

/** Suggests the agent's own commands, and the files of its folder. */
export function createAgentSuggestions(
  { agent, app }: Pick<BackendClient, 'agent' | 'app'>,
  { id, repoId, worktreePath }: AgentPlace,
  { commands, request }: SlashCommands,
): readonly SuggestionSource[] {
  /** Identifies one opening of the list, for which the back end lists the files only once. */
  let openId = crypto.randomUUID()
  return [
    {
      trigger: '/',
      async find(query) {
        request()
        const words = query.toLowerCase()
        return commands
          .flatMap(readCommand)
          .filter(({ label }) => label.toLowerCase().includes(words))
          .toSorted((one, other) => rank(one, words) - rank(other, words))
      },
    },
    {
      trigger: '@',
      async find(query) {
        if (query === '') {
          // An empty query begins another mention, maybe of a file that the agent has written since the last one.
          openId = crypto.randomUUID()
          return []
        }
        if (repoId === '') {
          const found = id === undefined ? [] : await agent.searchSessionFiles(id, query)
          return found.slice(0, maxFiles).map(({ path }) => suggestFile(path))
        }
        const sources = [{ id: worktreePath, kind: 'worktree' as const, root: worktreePath }]
        const { matches } = await app.searchFiles({ openId, sources, query })
        const files = matches.filter(({ kind }) => kind === 'file')
        return files.slice(0, maxFiles).map(({ relPath }) => suggestFile(relPath))
      },
    },
  ]
}

function readCommand(command: unknown): Suggestion[] {
  if (!isRecord(command) || typeof command.name !== 'string') return []
  const { name, description } = command
  return [{ token: `/${name}`, label: `/${name}`, ...(typeof description === 'string' && { detail: description }) }]
}

const rank = ({ label }: Suggestion, words: string) => (label.toLowerCase().startsWith(`/${words}`) ? 0 : 1)

function suggestFile(path: string): Suggestion {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return { token: pathToken(path), label: name, ...(name !== path && { detail: path.slice(0, -name.length - 1) }) }
}
