/*
 * Connects a page's sign-in requests to the services that carry them out. Several handlers are the
 * services' own functions behind a check of the arguments; the others add the account's scope, the
 * place of the page or a wait for the outcome. A sign-in can be made in one request that lasts
 * until it is decided, or in steps: start, wait, cancel, confirm. Account arguments come through
 * `account`, so a missing one reaches the services as null.
 */
import { z } from 'zod'
import { launchWaitAnswers } from '#common/agents/launch-wait.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/** An account; null for the program's own login. */
export const account = optionalText.transform((accountId) => accountId ?? null)
/** Environment variables, which can't contain a NUL. */
const variables = optional(z.record(z.string(), z.string().regex(/^[^\0]*$/)))
/**
 * The whole object and its one field may be missing. `pushAdapterAuthCache` then passes undefined
 * as the expected time.
 */
const pushOptions = optional(z.object({ expectRemoteMtimeBefore: optional(z.number()) }))

/** Requests for signing agents in and out. */
export const createAgentSignInHandlers = ({
  launching,
  agentAccounts,
}: Pick<BackendServices, 'launching' | 'agentAccounts'>) => {
  // Functions of these services are handed to `checked` without their object, so they must not
  // depend on `this` being set by the caller.
  const { signIns, accounts, gate, getAdapterMap } = launching
  const { methods, authentications, authTerminals, flows } = agentAccounts
  // Shared by the request that waits and the one that doesn't. Whether the page is local is read
  // from the current request's context, so this must run while a request is being handled.
  const start = (adapterId: string, methodId: string, vars: Record<string, string> = {}, accountId: string | null) =>
    authentications.start({ adapterId, methodId, vars, accountId, isLocal: isOnThisComputer() })

  return {
    getAdapterAuthMethods: checked([id], (adapterId) => methods.list(requireAdapter(getAdapterMap(), adapterId))),
    answerLaunchWait: checked([z.enum(launchWaitAnswers)], (answer) =>
      answer === 'again' ? gate.tryAgain() : gate.goOnWithoutEnvironment(),
    ),
    checkAdapterAuth: checked([id, account], signIns.checkAdapterAuth),
    isAdapterAuthenticated: checked([id, account], signIns.isAdapterAuthenticated),
    getAdapterAuthStatus: checked([id, account], signIns.getAdapterAuthStatus),
    revalidateAdapterLogin: checked([id, account], signIns.revalidateAdapterLogin),
    listAdapterAuthEnvNames: checked([id, account], signIns.listAdapterAuthEnvNames),
    getAdapterAuthFormValues: checked([id, id, account], signIns.getAdapterAuthFormValues),
    clearAdapterAuth: checked([id, account], async (adapterId, accountId) => {
      // Running sign-ins for the account are cancelled, and that is awaited, before the login is
      // cleared. In the other order, one of them could finish afterwards and leave the account
      // signed in again.
      await agentAccounts.cancelForAccount(adapterId, accounts.scopes.forWrite(adapterId, accountId))
      await signIns.clearAdapterAuth(adapterId, accountId)
    }),

    authenticateAdapter: checked([id, id, variables, account], async (adapterId, ...request) => {
      const started = await start(adapterId, ...request)
      // A sign-in with a terminal is answered at once, since the page needs the terminal's id
      // while the sign-in is still going on. Its end is reported through
      // `confirmAdapterTerminalAuth`.
      if (started.terminalId) return started
      // Without a terminal, the request stays open until there is an outcome. Success returns what
      // the start gave; a failure is thrown with its own message, and any other outcome as a
      // cancelled sign-in.
      const outcome = await authentications.wait(adapterId, started.requestId)
      if (outcome.status === 'authenticated') return started
      throw new CodedError(
        'sign_in_failed',
        outcome.status === 'failed' ? outcome.message : 'The sign-in was cancelled.',
      )
    }),
    startAdapterAuthentication: checked([id, id, variables, account], start),
    waitAdapterAuthentication: checked([id, id], authentications.wait),
    cancelAdapterAuthentication: checked([id, id], authentications.cancel),
    confirmAdapterTerminalAuth: checked([id, id, account], authentications.confirmTerminal),
    completeAuthCallback: checked([id, z.string()], authTerminals.completeAuthCallback),

    startAdapterSignIn: checked([id, id, account], (adapterId, methodId, accountId) =>
      flows.start(adapterId, methodId, accounts.scopes.forWrite(adapterId, accountId)),
    ),
    submitAdapterSignInCode: checked([id, z.string().max(4000)], flows.submitCode),
    cancelAdapterSignIn: checked([id], flows.cancel),

    pushAdapterAuthCache: checked([id, z.string(), pushOptions, account], (adapterId, json, opts, accountId) =>
      signIns.pushAdapterAuthCache(adapterId, json, opts?.expectRemoteMtimeBefore, accountId),
    ),
    getAdapterAuthCacheMtime: checked([id, account], signIns.getAdapterAuthCacheMtime),
  } satisfies HandlerSet<'agent'>
}

/**
 * Whether the page is on this computer. That is certain only for a desktop window: a served page may be anywhere, also
 * behind a tunnel to this computer.
 */
const isOnThisComputer = () => currentRequestContext().sessionId === null
