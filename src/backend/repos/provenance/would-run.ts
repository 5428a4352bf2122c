import { join } from 'node:path'
import type { WouldRun, WouldRunKind } from '#common/git/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { Git } from '#backend/git/process/git.ts'

/** What agent programs and git run by themselves in a folder that holds these, from its root. */
const startingFiles: readonly (readonly [path: string, what: WouldRunKind])[] = [
  ['.mcp.json', 'mcp-servers'],
  ['.claude/settings.json', 'agent-settings'],
  ['.claude/settings.local.json', 'agent-settings'],
  ['.codex/config.toml', 'agent-settings'],
  ['.codex/hooks.json', 'agent-settings'],
  ['.cursor/mcp.json', 'mcp-servers'],
  ['.cursor/hooks.json', 'agent-settings'],
  ['.vscode/mcp.json', 'mcp-servers'],
  ['.github/mcp.json', 'mcp-servers'],
  ['.github/hooks', 'agent-settings'],
  ['.github/copilot', 'agent-settings'],
  ['.github/extensions', 'plugins'],
  ['opencode.json', 'agent-settings'],
  ['opencode.jsonc', 'agent-settings'],
  ['.opencode', 'plugins'],
  ['.pi', 'plugins'],
  ['.augment', 'agent-settings'],
  ['.agents/plugins', 'plugins'],
  ['.grok', 'agent-settings'],
  ['.husky', 'git-hooks'],
]

const maxFiles = 100
const maxFileBytes = 256 * 1024
const maxCommands = 20

/**
 * Lists the files that run something by themselves, in a commit that is to be checked out, or in the folder as it is.
 */
export async function listStartingFiles(git: Git, cwd: string, revision?: string): Promise<WouldRun[]> {
  const run = async (...args: string[]) => (await git.run({ cwd, errors: 'ignore' }, ...args)).stdout
  const hooksPath = (await run('config', '--get', 'core.hooksPath')).trim()
  const places = new Map(startingFiles)
  // An absolute one is the person's own.
  if (hooksPath && !/^(?:[/~\\]|[a-z]:)/i.test(hooksPath)) places.set(hooksPath.replace(/\/+$/, ''), 'git-hooks')
  const listing = revision ? ['ls-tree', '-r', '--name-only', '-z', revision] : ['ls-files', '-z', '-c', '-o']
  const files = (await run(...listing, '--', ...places.keys())).split('\0').filter(Boolean)
  return Promise.all(
    [...new Set(files)].slice(0, maxFiles).map(async (file) => {
      const [, what] = [...places].find(([place]) => file === place || file.startsWith(`${place}/`))!
      const text = revision
        ? await run('show', `${revision}:${file}`)
        : await readOutsideText(join(cwd, file), maxFileBytes).catch(() => '')
      return { file, what, commands: what === 'git-hooks' ? [] : readCommands(text) }
    }),
  )
}

const texts = String.raw`"(?:[^"\\]|\\.)*"`
const commandPattern = new RegExp(
  String.raw`(?:^|[\s{,"'])(?:command|\w+Helper|\w+Refresh)["']?\s*[:=]\s*(${texts}|\[[^\]]*\])(?:\s*,?\s*["']?args["']?\s*[:=]\s*(\[[^\]]*\]))?`,
  'g',
)

/** The command lines in a settings file, whichever its form: JSON with or without comments, or TOML. */
export function readCommands(text: string): string[] {
  const wordsOf = (list = '') =>
    (list.match(new RegExp(texts, 'g')) ?? []).map((word) => {
      try {
        return String(JSON.parse(word))
      } catch {
        return word.slice(1, -1)
      }
    })
  const found = text.slice(0, maxFileBytes).matchAll(commandPattern)
  const lines = [...found].map(([, command, args]) => [...wordsOf(command), ...wordsOf(args)].join(' '))
  return [...new Set(lines.filter(Boolean))].slice(0, maxCommands)
}
