import { stripVTControlCharacters } from 'node:util'
import { RequestError } from '@agentclientprotocol/sdk/unstable'
import { isAuthFailure, provesAuthFailure } from '#backend/agents/launch/auth-failure.ts'
import { classifyFailure } from '#backend/agents/launch/classify-failure.ts'
import { AdapterAuthRequiredError, LaunchConversationMissingError } from '#backend/agents/launch/launch-errors.ts'
import { customAgentAdapterId } from '#common/agents/custom-agents.ts'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import type { AcpClient } from '#backend/agents/sessions/acp/acp-client.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { rebuildLaunchEnv } from './agent-launch.ts'
import { maxStderrTail } from '../limits.ts'
import type { ChatSession } from '../state.ts'

/** A call of the agent that failed, with the last of the agent's error output. */
export class AgentCallError extends Error {
  override name = 'AgentCallError'
  readonly code: unknown
  readonly data: unknown

  constructor(message: string, cause: unknown) {
    super(message, { cause })
    const { code, data } = recordOf(cause) ?? {}
    this.code = code
    this.data = data
  }
}

const historyCopyMessage =
  'Cannot continue the selected history copy. Choose a saved copy again; the original conversation has been preserved.'

/** The agent of a session whose conversation is open; fails for any other. */
export function requireAgent(session: ChatSession): { connection: AcpClient; acpSessionId: string } {
  const { connection, acpSessionId } = session
  if (!connection || acpSessionId === undefined) throw new Error('Session not initialized')
  if (connection.signal.aborted) throw new Error('Connection closed')
  return { connection, acpSessionId }
}

/** Makes a call that the start of the agent needs. A failure is logged, and worded so that a person can act on it. */
export async function callWithStderr<T>(
  session: ChatSession,
  call: () => Promise<T>,
  method: string,
  isQuiet: (error: unknown) => boolean = () => false,
): Promise<T> {
  const { connection, startupRecoveryEpoch, adapterId, initializedAdapter: adapter } = session
  try {
    return await call()
  } catch (err) {
    const { code, data } = recordOf(err) ?? {}
    const refusesHistory =
      (method === 'loadSession' || method === 'resumeSession') &&
      code === rpcCodes.internalError &&
      adapter.classifyResumeErrorData?.(data) === true
    const authError = refusesHistory ? undefined : toAdapterAuthRequiredError(session, err, method)
    if (authError) throw authError

    const message = refusesHistory ? historyCopyMessage : messageOf(err)
    const isRelinked = session.connection !== null && session.startupRecoveryEpoch !== startupRecoveryEpoch
    const isStopped =
      connection !== null && (session.stopRequested || (session.connection !== connection && !isRelinked))
    const tail = session.stderrTail.slice(-maxStderrTail)
    const isExpected =
      session.ephemeralProbe ||
      isStopped ||
      refusesHistory ||
      adapterId.startsWith(customAgentAdapterId('')) ||
      isQuiet(err)
    session.logger[isExpected ? 'warn' : 'error'](
      `adapter-rpc-failed: ${method} ${isStopped ? 'stopped' : classifyFailure(err)}`,
      {
        adapterId,
        sessionId: session.id,
        method,
        failureKind: isStopped ? 'stopped' : classifyFailure(err),
        message,
        stderrTailLength: session.stderrTail.length,
        stderrTail: tail || null,
      },
    )
    if (refusesHistory) throw new LaunchConversationMissingError(message)
    const said = [textOf(recordOf(data)?.details), stripVTControlCharacters(tail).trim()].filter(Boolean)
    if (said.length === 0) throw err
    throw new AgentCallError([message, ...said].join('\n\n'), err)
  }
}

const failedSignIns = new WeakSet<object>()

/** Whether the error comes from a sign-in that the user tried, so that it says nothing of the conversation. @uncalled */
export const isFailedSignIn = (error: unknown) => isRecord(error) && failedSignIns.has(error)

const slowSignInMs = 300_000

/** Signs the agent in. `meta` holds what the user typed, so nothing of the agent's answer is logged or shown. */
export async function callAuthenticate(
  session: ChatSession,
  methodId: string,
  meta?: Record<string, unknown>,
): Promise<void> {
  const { connection, logger, adapterId } = session
  if (!connection) throw new Error('Session not initialized')
  logger.info('callAuthenticate: sending authenticate RPC', { adapterId, methodId })
  const startedAt = performance.now()
  const elapsedMs = () => Math.round(performance.now() - startedAt)
  try {
    await connection.authenticate({ methodId, ...(meta && { _meta: meta }) })
    logger.info('callAuthenticate: authenticate RPC resolved', { adapterId, methodId, elapsedMs: elapsedMs() })
  } catch (err) {
    const code = isRecord(err) ? err.code : undefined
    const isExpected =
      elapsedMs() >= slowSignInMs || session.connection !== connection || session.state === 'terminated'
    logger[isExpected ? 'warn' : 'error']('callAuthenticate: authenticate RPC rejected', {
      adapterId,
      methodId,
      elapsedMs: elapsedMs(),
      code,
      ...(!meta && { message: messageOf(err) }),
    })
    const message = code === rpcCodes.invalidParams ? 'Invalid params' : 'The agent rejected the sign-in.'
    const failure =
      !meta && isRecord(err) ? err : new RequestError(typeof code === 'number' ? code : rpcCodes.internalError, message)
    failedSignIns.add(failure)
    throw failure
  }
}

/**
 * Recognises that the account is signed out; undefined for every other failure. The account is marked as signed out,
 * unless only the words of the error say so.
 */
export function toAdapterAuthRequiredError(
  session: ChatSession,
  error: unknown,
  context: string,
): AdapterAuthRequiredError | undefined {
  if (error instanceof AdapterAuthRequiredError) return error
  if (!isAuthFailure(error)) return undefined
  const { adapterId, adapterName, accountId, authMethods, callbacks, logger, launchedAtGeneration } = session
  const agentMessage = agentMessageOf(error)
  if (provesAuthFailure(error)) callbacks.onAuthFailure(adapterId, accountId, agentMessage, launchedAtGeneration)
  logger.warn(`${context} returned auth failure`, {
    adapterId,
    code: recordOf(error)?.code,
    message: agentMessage,
    authMethodsAdvertised: authMethods.length,
  })
  return new AdapterAuthRequiredError(adapterId, adapterName, authMethods, agentMessage)
}

/** What a model's provider said when it refused a prompt. Such a refusal can look like a sign-out. */
export async function promptAuthRefusal(
  session: ChatSession,
  error: unknown,
  since: number | undefined,
): Promise<string | undefined> {
  const { initializedAdapter: adapter, acpSessionId, logger } = session
  if (!adapter.promptAuthRefusal || acpSessionId === undefined || since === undefined) return undefined
  if (!isAuthFailure(error)) return undefined
  try {
    const refusal = await adapter.promptAuthRefusal({ env: rebuildLaunchEnv(session), acpSessionId, since })
    if (!refusal) return undefined
    logger.info('prompt auth failure is a provider refusal, not a sign-out', { message: refusal })
    return refusal
  } catch (err) {
    logger.warn('prompt auth refusal check failed', { err })
    return undefined
  }
}

export const messageOf = (error: unknown): string => textOf(recordOf(error)?.message) ?? errorMessage(error)

/** The agent's words for an error. Agents give them in the details, while the message holds a term of the protocol. */
function agentMessageOf(error: unknown): string | undefined {
  const details = textOf(recordOf(recordOf(error)?.data)?.details)
  return details ?? textOf(recordOf(error)?.message) ?? textOf(error)
}
