import { createContext, use } from 'react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { textOf } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'

/** What an agent has said about the sign-in that it needs. */
export interface SignInPrompt {
  adapterId: string
  adapterName: string
  authMethods: readonly AuthMethodDescriptor[]
  agentMessage?: string | undefined
}

/** A sign-in without which something can't go on. */
export interface SignInAttempt {
  prompt: SignInPrompt
  accountId?: string | null
  /** The session to reconnect after the sign-in. */
  reconnectSessionId?: string
  /** Called after the sign-in, for what goes on without a session. */
  onSignedIn?: () => void
}

/** Opens the sign-in dialog. `opener` gets the focus back when it closes. */
export type OpenAttemptDialog = (attempt: SignInAttempt, opener?: Element | null) => void

export const OpenAttemptContext = createContext<OpenAttemptDialog | undefined>(undefined)

/** Undefined in a window that has no place for the dialog. */
export const useOpenAttemptDialog = (): OpenAttemptDialog | undefined => use(OpenAttemptContext)

/**
 * Makes a sign-in of the error with which a start was refused. `asked` is the agent and account of that start, for what
 * the error doesn't name.
 */
export function signInAttemptOfRefusal(
  error: Error,
  asked: { adapterId: string; accountId?: string | null | undefined },
): SignInAttempt {
  const { authMethods, ...data } = errorDataOf(error)
  const adapterId = textOf(data.adapterId) ?? asked.adapterId
  return {
    prompt: {
      adapterId,
      adapterName: textOf(data.adapterName) ?? adapterId,
      authMethods: Array.isArray(authMethods) ? (authMethods as AuthMethodDescriptor[]) : [],
      agentMessage: textOf(data.agentMessage),
    },
    accountId: asked.accountId ?? null,
  }
}

export const signInAttemptOf = ({
  id,
  adapterId,
  adapterName,
  accountId,
  lastError,
}: SessionRecord): SignInAttempt => ({
  prompt: { adapterId, adapterName, authMethods: [], agentMessage: lastError?.hostMessage },
  accountId,
  reconnectSessionId: id,
})
