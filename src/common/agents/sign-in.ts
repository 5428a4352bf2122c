/** Who an agent's account is signed in as. */
export interface AgentIdentity {
  /** The login: an e-mail address or a user name. */
  label: string
  /** More about the account, such as its plan or organisation. */
  detail?: string
}

export interface AdapterAuthStatus {
  authenticated: boolean
  identity: AgentIdentity | null
  usageOwner?: string | null
  /** Why the account's sign-in was refused. */
  refusal?: { message: string }
}

export interface AdapterAuthChange {
  adapterId: string
  accountId: string | null
  /** The names of the sign-in variables that are stored for the account. */
  envVarsConfigured: string[]
  /** Absent when it is not known. */
  authenticated?: boolean
}

/** What fills the form of a sign-in method again. Of secrets it tells only that they are there. */
export interface StoredFormValues {
  values: Record<string, string>
  storedSecrets: string[]
}

export interface StartedAuthentication {
  requestId: string
  /** The terminal in which the method runs, if it needs one. */
  terminalId?: string
}

/** `unconfirmed`: the sign-in program is done, and a check or a confirmation has to tell how it went. */
export type AuthenticationOutcome =
  | { status: 'authenticated' | 'unconfirmed' | 'cancelled' }
  | { status: 'failed'; message: string }

export type CallbackDelivery =
  | { outcome: 'delivered'; status: number }
  | { outcome: 'unreachable' }
  /** `no-callback`: the program printed no address at which it waits. `mismatch`: the pasted one is another. */
  | { outcome: 'rejected'; reason: 'invalid-url' | 'no-callback' | 'mismatch' }

export interface SignInFlowIdentity {
  flowId: string
  adapterId: string
  accountId: string | null
}

export interface SignInAddress extends SignInFlowIdentity {
  url: string
  /** The code that the person enters in the browser. */
  userCode?: string
}

export type SignInFlowOutcome =
  | { success: true }
  | { success: false; reason: 'invalid-code' | 'timeout' | 'cleanup-failed' | 'signed-out' }
  | {
      success: false
      reason: 'exited'
      exitCode: number | null
      exitSignal: string | null
      /** The last that its program printed; may be empty. */
      output: string
    }
