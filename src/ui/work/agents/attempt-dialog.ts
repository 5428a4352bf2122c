import { createContext, use } from 'react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { textOf } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'

/** What is known of the sign-in that an agent wants. */
export interface SignInPrompt {
  adapterId: string
  adapterName: string
  authMethods: readonly AuthMethodDescriptor[]
  agentMessage?: string | undefined
}

/** A sign-in that somebody needs to go on. */
export interface SignInAttempt {
  prompt: SignInPrompt
  accountId?: string | null
  /** The session that is taken up again afterwards. */
  reconnectSessionId?: string
  /** For whoever goes on by themselves. */
  onSignedIn?: () => void
}

/** `opener` has the focus back when the dialog closes. */
export type OpenAttemptDialog = (attempt: SignInAttempt, opener?: Element | null) => void

export const OpenAttemptContext = createContext<OpenAttemptDialog | undefined>(undefined)

/** Nothing in a window without a place for the dialog. */
export const useOpenAttemptDialog = (): OpenAttemptDialog | undefined => use(OpenAttemptContext)

/** For a start that was refused until the agent is signed in; `asked` is what it was to run with. */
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
