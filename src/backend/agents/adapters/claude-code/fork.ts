import { textOf } from '#common/json/read.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { ForkRequest } from '../members/history.ts'
import { claudeCodeId, claudeConfigDir } from './home.ts'
import { forEachAnswer, verifyForkTranscript } from './transcripts/checks.ts'
import { locateInRoot } from './transcripts/locate.ts'

const forkTimeoutMs = 60_000

/** Copies a conversation up to one of the agent's messages, and answers the copy's id. The original stays as it is. */
export async function forkAtMessage(host: AdapterHost, request: ForkRequest): Promise<string | undefined> {
  const { conversationId, messageId, title, worktreePath: cwd, accountId } = request
  const env = { ...host.accountEnv(claudeCodeId, accountId), ...request.env }
  const find = (id: string) => locateInRoot(id, claudeConfigDir(env), cwd)
  const path = conversationId && (await find(conversationId))
  if (!path) return undefined

  // One message is written as a record for each of its blocks; the copy ends with the last.
  let lastRecord: string | undefined
  await forEachAnswer(path, (id, record) => {
    if (id === messageId) lastRecord = textOf(record.uuid)
  })
  if (!lastRecord) return undefined

  const { command, args } = host.bridgeStart(claudeCodeId)
  const forkArgs = [...args, '--fork', conversationId, lastRecord, title]
  const run = await runExecFile(command, forkArgs, forkTimeoutMs, { env })
  if (run.exitCode !== 0) throw new Error(`Claude Code could not copy the conversation: ${run.stderr.trim()}`)
  const forkId = run.stdout.trim()
  const check = await verifyForkTranscript({ forkId, cwd, messageId }, find)
  if (!check.ok) throw new Error(`Claude Code could not copy the conversation: ${check.reason}.`)
  return forkId
}
