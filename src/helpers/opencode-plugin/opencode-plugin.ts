/**
 * Runs inside OpenCode while it is a chat. A sub-agent has a session of its own there, and the program never passes on what
 * such a session asks for, so its turn would wait for ever. This asks in its place, in the name of the chat's session.
 */
import type { ToolKind } from '#common/session/acp.ts'

interface AskedPermission {
  id: string
  sessionID: string
  /** What the agent wants to do, such as `edit`, `bash` or `external_directory`. */
  permission: string
  patterns: string[]
  metadata: Record<string, unknown>
  tool?: { callID: string }
}

interface OpenCodeClient {
  session: { get(request: { path: { id: string } }): Promise<{ data?: { parentID?: string } }> }
  postSessionIdPermissionsPermissionId(request: {
    path: { id: string; permissionID: string }
    body: { response: 'once' | 'always' | 'reject' }
  }): Promise<unknown>
}

const kinds: Partial<Record<string, ToolKind>> = { bash: 'execute', edit: 'edit', read: 'read', webfetch: 'fetch' }

const options = [
  { optionId: 'once', kind: 'allow_once', name: 'Allow once' },
  { optionId: 'always', kind: 'allow_always', name: 'Always allow' },
  { optionId: 'reject', kind: 'reject_once', name: 'Reject' },
] as const

// OpenCode takes every export for a plugin.
export const Orvane = async ({ client }: { client: OpenCodeClient }) => {
  // Agents' own commands get neither.
  if (process.env.ORVANE_NO_FETCH_RETRIES) {
    for (const name of ['npm_config_fetch_retries', 'ORVANE_NO_FETCH_RETRIES']) delete process.env[name]
  }
  // An agent may start an OpenCode of its own, which has the same settings and speaks to nobody.
  if (!process.argv.includes('acp')) return {}

  async function findRoot(id: string): Promise<string> {
    const { data } = await client.session.get({ path: { id } })
    return data?.parentID ? findRoot(data.parentID) : id
  }

  async function pass(asked: AskedPermission): Promise<void> {
    const { id: permissionID, sessionID } = asked
    const sessionId = await findRoot(sessionID)
    // The program asks for this one itself.
    if (sessionId === sessionID) return
    const picked = await ask({ sessionId, toolCall: describe(asked), options })
    const response = options.find(({ optionId }) => optionId === picked)?.optionId ?? 'reject'
    await client.postSessionIdPermissionsPermissionId({ path: { id: sessionID, permissionID }, body: { response } })
  }

  return {
    async event({ event: { type, properties } }: { event: { type: string; properties: unknown } }) {
      // The program waits for its plugins.
      if (type === 'permission.asked') void pass(properties as AskedPermission).catch(console.error)
    },
  }
}

function describe({ id, permission, patterns, metadata, tool }: AskedPermission) {
  const textOf = (name: string) => (typeof metadata[name] === 'string' ? metadata[name] : undefined)
  const path = textOf('filepath') ?? textOf('filePath')
  const diff = textOf('diff')
  return {
    toolCallId: tool?.callID ?? id,
    status: 'pending',
    kind: kinds[permission] ?? 'other',
    title: textOf('command') ?? textOf('url') ?? path ?? `${permission}: ${patterns.join(', ')}`,
    rawInput: metadata,
    ...(path && { locations: [{ path }] }),
    ...(diff && { content: [{ type: 'content', content: { type: 'text', text: `\`\`\`diff\n${diff}\n\`\`\`` } }] }),
  }
}

/** The program reads the same input, and passes over answers to what it has not asked. */
function ask(params: object): Promise<string | undefined> {
  const id = `orvane-${crypto.randomUUID()}`
  const { promise, resolve } = Promise.withResolvers<string | undefined>()
  const decoder = new TextDecoder()
  let rest = ''
  const read = (chunk: Uint8Array) => {
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
    rest = lines.pop()!
    const answer = lines.find((line) => line.includes(id))
    if (!answer) return
    process.stdin.off('data', read)
    resolve((JSON.parse(answer) as { result?: { outcome: { optionId?: string } } }).result?.outcome.optionId)
  }
  process.stdin.on('data', read)
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, method: 'session/request_permission', params })}\n`)
  return promise
}
