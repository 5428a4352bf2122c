import { isRecord } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import type { SlashCommands } from '#ui/tasks/composer/commands/use-slash-commands.ts'
import { pathToken } from '../editor/markup/tokens.ts'
import type { Suggestion, SuggestionSource } from './suggestion-source.ts'

const maxFiles = 20

/** Where an agent works, or is to work. */
interface AgentPlace {
  /** Of the session that is there. */
  id?: string
  /** Empty for a folder that is in no repository. */
  repoId: string
  worktreePath: string
}

/** The folder of a session that is in no repository bears that folder's own id. */
export const suggestionPlaceOf = ({ id, repoId, worktreeId, worktreePath }: SessionRecord) => ({
  id,
  repoId: folderIdOfWorktreeId(worktreeId) ? '' : repoId,
  worktreePath,
})

/** What an agent understands: its own commands, and the files of its folder. */
export const createAgentSuggestions = (
  { agent, git }: Pick<BackendClient, 'agent' | 'git'>,
  { id, repoId, worktreePath }: AgentPlace,
  { commands, request }: SlashCommands,
): readonly SuggestionSource[] => [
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
      if (query === '') return []
      // Where no repository tracks the files, all of the folder's are worth a mention.
      if (repoId === '') {
        const found = id === undefined ? [] : await agent.searchSessionFiles(id, query)
        return found.slice(0, maxFiles).map(({ path }) => suggestFile(path))
      }
      const answer = await askIfOffered(() => git.filterTrackedFiles(worktreePath, query, maxFiles))
      const paths = isRecord(answer) && Array.isArray(answer.paths) ? answer.paths : []
      return paths.filter((path) => typeof path === 'string').map(suggestFile)
    },
  },
]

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

async function askIfOffered(ask: () => Promise<unknown>): Promise<unknown> {
  try {
    return await ask()
  } catch (err) {
    if (isMethodNotOffered(err)) return null
    throw err
  }
}
