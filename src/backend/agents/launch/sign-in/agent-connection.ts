import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { AcpClient } from '#backend/agents/sessions/acp/acp-client.ts'
import { connectAcpAgent } from '#backend/agents/sessions/acp/direct-connection.ts'
import { startPipedProgram, stopProgram, type ProgramToRun } from '../piped-program.ts'

const errorOutputCharacters = 2000

/** Starts an agent for a few requests that belong to no session, and ends it. It gets no permission for anything. */
export async function withAgentConnection<T>(
  program: ProgramToRun,
  signal: AbortSignal,
  ask: (agent: AcpClient, initialized: Awaited<ReturnType<AcpClient['initialize']>>) => Promise<T> | T,
): Promise<T> {
  const running = startPipedProgram(program)
  let errorOutput = ''
  running.child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
    errorOutput = (errorOutput + chunk).slice(-errorOutputCharacters)
  })
  const agent = connectAcpAgent(
    { sessionUpdate() {}, requestPermission: async () => ({ outcome: { outcome: 'cancelled' } }) },
    running.child,
  )
  const clientCapabilities = { auth: { terminal: true }, _meta: { 'terminal-auth': true } }
  const talk = async () => ask(agent, await agent.initialize({ protocolVersion: 1, clientCapabilities }))
  const ended = running.exited.then(() => Promise.reject(new Error('The agent ended without an answer.')))
  try {
    return await rejectOnAbort(Promise.race([talk(), ended]), signal)
  } catch (err) {
    if (signal.aborted || !errorOutput.trim()) throw err
    throw new Error(`${(err as Error).message}\n\n${errorOutput.trim()}`, { cause: err })
  } finally {
    await stopProgram(running)
  }
}
