/*
 * Asks the Claude Code program about its login and its running sessions, and turns the JSON that
 * it prints into typed answers. The parsers are separate from the calls and keep "no" apart from
 * "can't tell": an unclear login is `unknown`, and an unreadable session list is null rather than
 * empty.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { Environment } from '../agent-adapter.ts'
import type { LiveSession, LiveSessionVerdict } from '../members/terminal.ts'
import { askProgram, type FindProgram } from '../shared/ask-program.ts'
import { askAboutSignIn } from '../shared/sign-in-unknown.ts'
import { stringOf } from './transcripts/records.ts'

export type SignInStatus =
  | { loggedIn: true; authMethod?: string; apiKeySource?: string }
  | { loggedIn: false | 'unknown' }

const listingTimeoutMs = 10_000

/** Whether the account is signed in. Older versions answer with something else, which says neither yes nor no. */
export async function readClaudeSignInStatus(find: FindProgram, env: Environment): Promise<SignInStatus> {
  return parseSignInStatus(await askAboutSignIn(find, ['auth', 'status', '--json'], env, 'Claude Code'))
}

export function parseSignInStatus(output: string): SignInStatus {
  const { loggedIn, authMethod, apiKeySource, apiProvider } = recordOf(parseJson(output)) ?? {}
  if (loggedIn === true) {
    return { loggedIn, ...withoutUndefined({ authMethod: stringOf(authMethod), apiKeySource: stringOf(apiKeySource) }) }
  }
  // Another provider needs no login with Anthropic, so `loggedIn: false` together with the
  // provider `bedrock` still counts as signed in.
  if (isText(apiProvider) && apiProvider !== 'firstParty') return { loggedIn: true }
  // Only an explicit false means signed out; a missing or odd value stays unknown.
  return { loggedIn: loggedIn === false ? false : 'unknown' }
}

export function parseLiveSessionList(output: string) {
  const list = parseJson(output)
  // Null says that the list couldn't be read, while an empty list says that nothing runs.
  if (!Array.isArray(list)) return null
  const running: LiveSession[] = []
  const background: { id: string; sessionId: string }[] = []
  for (const entry of recordsOf(list)) {
    // The two lists have different needs, so one entry can land in both, in one or in neither:
    // `background` needs a handle, `running` needs a folder and a process id.
    const [sessionId, id, cwd, pid] = [
      textOf(entry.sessionId),
      textOf(entry.id),
      textOf(entry.cwd),
      finiteNumberOf(entry.pid),
    ]
    if (!sessionId) continue
    const kind = entry.kind === 'background' ? 'background' : 'interactive'
    // The handle becomes an argument.
    if (kind === 'background' && id && !id.startsWith('-')) background.push({ id, sessionId })
    if (!cwd || !pid) continue
    // Any status other than `idle` counts as busy, also a missing one.
    const status = entry.status === 'idle' ? 'idle' : 'busy'
    const startedAt = finiteNumberOf(entry.startedAt) ?? 0
    running.push({ sessionId, pid, cwd, status, kind, name: stringOf(entry.name) ?? null, startedAt })
  }
  return { running, background }
}

const readLiveSessions = async (find: FindProgram, env: Environment) =>
  parseLiveSessionList((await askProgram(find, ['agents', '--json'], env, listingTimeoutMs)) ?? '')

export async function findLiveSession(find: FindProgram, id: string, env: Environment): Promise<LiveSessionVerdict> {
  const list = await readLiveSessions(find, env)
  if (!list) return { status: 'unreadable' }
  // Only background sessions carry a handle to attach to, so an interactive session with this id
  // is answered as not live.
  const entry = list.background.find(({ sessionId }) => sessionId === id)
  return entry ? { status: 'live', attachHandle: entry.id } : { status: 'not-live' }
}

export async function listLiveSessions(
  find: FindProgram,
  accounts: readonly { accountId: string | null; env: Environment }[],
) {
  // Keyed by session, so that one listed under several accounts appears once, with the first
  // account that reported it. The order of `accounts` therefore matters.
  const found = new Map<string, LiveSession & { accountId: string | null }>()
  for (const { accountId, env } of accounts) {
    const list = await readLiveSessions(find, env)
    // One unreadable account voids the whole answer, since a partial list would look like a
    // complete one.
    if (!list) return null
    for (const entry of list.running)
      if (!found.has(entry.sessionId)) found.set(entry.sessionId, { ...entry, accountId })
  }
  return [...found.values()]
}
