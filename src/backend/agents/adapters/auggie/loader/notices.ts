import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf } from '#common/json/read.ts'

export const noticePrefix = 'orvane-auggie-note: '
const longestNotice = 1024

/** A warning that the loader wrote on the program's error output, as a sentence for the user. */
export function parseStderrNotice(line: string): string | null {
  if (!line.startsWith(noticePrefix) || line.length > longestNotice) return null
  const { reason, server } = recordOf(parseJson(line.slice(noticePrefix.length))) ?? {}
  switch (reason) {
    case 'managed-unavailable':
      return 'Auggie MCP is unavailable because managed policy could not be read or validated. Workspace tools are unavailable.'
    case 'managed-host-conflict': {
      const name = isText(server) && /^[\w. -]{1,80}$/.test(server) ? ` "${server}"` : ''
      return `Auggie host MCP server${name} is unavailable because managed policy defines the same name. Workspace tools may be unavailable.`
    }
    case 'managed-policy-denied':
      return 'An Auggie MCP connection is unavailable because managed policy did not authorize its configuration.'
    case 'host-source-conflict':
      return 'An Auggie MCP source was blocked because it used a name reserved for this launch’s workspace tools.'
    default:
      return null
  }
}
