/*
 * Lets a test call the workspace tools through a real MCP client and get the answer in the shape
 * it needs. Both record and list go through text, so a refusal by the tool surfaces as a thrown
 * error in all three.
 */
import { randomUUID } from 'node:crypto'
import { onTestFinished } from 'vitest'
import type { WorkspaceToolName } from '#backend/tools/server/tool-names.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { connectMcpClient } from '#test/kit/mcp-client.ts'

type Answer = Record<string, unknown>

/**
 * Connects to the workspace tools over HTTP, as the agent of this session would. The session needs a row, but no
 * process.
 */
export async function connectTools(root: Pick<BackendRoot, 'workspaceMcp'>, sessionId: string) {
  // The server is opened with this token and the client sends the same one, so each connection has
  // its own.
  const token = randomUUID()
  const server = await root.workspaceMcp.open({ id: sessionId, repoId: '', worktreeId: '', adapterId: 'test' }, token)
  const url = `http://127.0.0.1:${server.port}/mcp`
  const client = await connectMcpClient({
    type: 'http',
    name: 'orvane',
    url,
    headers: [{ name: 'Authorization', value: `Bearer ${token}` }],
  })
  // Registered with the running test, so connectTools has to be called inside one. The client
  // closes before its server stops.
  onTestFinished(async () => {
    await client.close()
    server.stop()
  })

  /** Calls a tool, and fails when it refuses. */
  async function text(name: WorkspaceToolName, args: Answer = {}): Promise<string> {
    const { content, isError } = await client.callTool({ name, arguments: args })
    const said = (content as { text?: string }[]).map((item) => item.text ?? '').join('')
    if (isError) throw new Error(said)
    return said
  }
  return {
    client,
    text,
    record: async (name: WorkspaceToolName, args?: Answer) => JSON.parse(await text(name, args)) as Answer,
    async list(this: void, name: WorkspaceToolName, args?: Answer) {
      // The first line is the header and each further line is one row; a line that is not JSON
      // throws.
      const [header, ...rows] = (await text(name, args)).split('\n').map((line) => JSON.parse(line) as Answer)
      return { header: header!, rows }
    },
  }
}
