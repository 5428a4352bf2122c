/*
 * Answers what an agent asks over ACP and takes in what it reports, all bound to one chat session.
 * Updates, questions and extension calls are routed to other modules, while text files are read
 * and written here. Both file requests wait for `afterCommit` before they touch the disk, and a
 * write then tells the session's callback where in the worktree the file lies.
 */
import { realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'
import { RequestError } from '@agentclientprotocol/sdk/unstable'
import type { AcpClientHandlers } from '#backend/agents/sessions/acp/client-handlers.ts'
import { readOutsideFile, writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { finiteNumberOf, isRecord, textOf, type JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { maxTextFileBytes } from '../limits.ts'
import { askElicitation, declineUnshown } from '../questions/elicitations.ts'
import { requestPermission } from '../questions/permissions.ts'
import type { ChatSession } from '../state.ts'
import { afterCommit, runEffect } from '../stream.ts'
import { handleExtensionRequest } from '../work/extensions.ts'
import { handleSessionUpdate, handleExtensionNotification } from './session-updates.ts'
import { takeSessionUpdate } from './apply-update.ts'

/** What the agent may ask of Orvane, and tell it. */
export function createClient(session: ChatSession): AcpClientHandlers {
  const { logger } = session
  return {
    sessionUpdate: (params) => handleSessionUpdate(session, params),
    requestPermission(request) {
      const { before, params } = session.subagentLinks.ingestPermission(request, {
        rootSessionId: session.acpSessionId,
      })
      // These updates go in ahead of the question, which is then asked with the params that the
      // ingest returned, not with the raw request.
      for (const update of before) takeSessionUpdate(session, update, Date.now())
      return requestPermission(session, params)
    },
    async createElicitation(params) {
      if (params.mode === 'form' && isRecord(params.requestedSchema)) return askElicitation(session, params)
      return declineUnshown(session, params.mode === 'form' ? 'invalid form payload' : 'unsupported mode')
    },
    completeElicitation: () => logger.debug('completeElicitation: no-op'),
    readTextFile: (params) => readTextFile(session, params),
    writeTextFile: (params) => writeTextFile(session, params),
    extMethod: (method, params) => handleExtensionRequest(session, method, params),
    extNotification: (method, params) => handleExtensionNotification(session, method, params),
  }
}

async function readTextFile(session: ChatSession, params: JsonRecord): Promise<{ content: string }> {
  await afterCommit(session)
  const content = (await readOutsideFile(pathOf(params), { maxBytes: maxTextFileBytes }).catch(refuse)).toString()
  const line = finiteNumberOf(params.line)
  const limit = finiteNumberOf(params.limit)
  if (line === undefined && limit === undefined) return { content }
  // Lines count from 1.
  const from = Math.max(0, (line ?? 1) - 1)
  return {
    content: content
      .split(/(?<=\n)/)
      .slice(from, limit === undefined ? undefined : from + limit)
      .join(''),
  }
}

async function writeTextFile(session: ChatSession, params: JsonRecord): Promise<object> {
  const path = pathOf(params)
  if (typeof params.content !== 'string') throw RequestError.invalidParams(undefined, 'content is no text')
  // Counts UTF-8 bytes, not string length: "é" has length 1 but takes 2 bytes.
  if (Buffer.byteLength(params.content) > maxTextFileBytes) {
    throw RequestError.invalidParams(undefined, `content is larger than ${maxTextFileBytes} bytes`)
  }
  await afterCommit(session)
  await writeOutsideFile(path, params.content).catch(refuse)
  const { worktreePath, callbacks } = session
  // Resolved only after the write, because a new file has no real path before it exists. A path
  // that can't be resolved becomes null.
  const [realFile, realWorktree] = await Promise.all(
    [path, worktreePath].map((each) => realpath(each).catch(() => null)),
  )
  // The worktree is tried both as given and resolved, since a symlink in its path would make a
  // file inside look outside. The callback gets the file's real place and the place as asked for;
  // either can be null.
  const place = (file: string | null) => file && placeInWorktree(file, [worktreePath, realWorktree])
  runEffect(session, () => callbacks.onFileWrite(session, place(realFile ?? null), place(path)))
  return {}
}

/** Fails a request of the agent's in the way of the protocol, so that the agent learns why a file is refused. */
function refuse(err: unknown): never {
  // Errors without a code pass through unchanged.
  throw err instanceof CodedError ? RequestError.invalidParams(undefined, err.message) : err
}

function pathOf({ path }: JsonRecord): string {
  const text = textOf(path)
  if (!text || !isAbsolute(text)) throw RequestError.invalidParams(undefined, 'path must be absolute')
  return text
}

/** The path below the worktree, with slashes; null when the file lies elsewhere. */
function placeInWorktree(file: string, worktrees: readonly (string | null | undefined)[]): string | null {
  for (const worktree of worktrees) {
    const path = worktree && relative(worktree, join(dirname(file), basename(file)))
    // For worktree `/w`, `/w/a/b.ts` gives `a/b.ts`, while `/x` gives `../x` and `/w` itself an
    // empty string, so neither counts. A file named `..foo` does count. On Windows, a file on
    // another drive stays absolute.
    if (path && path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path)) return path.replaceAll(sep, '/')
  }
  return null
}
