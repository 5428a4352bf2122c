import type { AdvertisedAuthMethod, AdvertisedAuthVariable, AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import type { AgentAuthMethod } from '#common/records/agent-auth-method.ts'
import type { Environment } from '../agent-adapter.ts'

/** `accountId` is null for the program's own login. */
export interface AccountOfCheck {
  accountId: string | null
}

type SignInCheck = (env: Environment, account: AccountOfCheck) => Promise<boolean>

/** How the program's accounts are signed in, and what is known of them. */
export interface SignInMembers {
  /** Without it, the agent counts as signed in. */
  checkAuthenticated?: SignInCheck
  /** Looks at a sign-in that was just made; without it, `checkAuthenticated` does. */
  checkSignInLanded?: SignInCheck
  /** The state that is shown; without it, signed out. */
  isAuthenticated?: SignInCheck
  readAuthState?: (env: Environment, account: AccountOfCheck) => AuthState | Promise<AuthState>
  readIdentity?: (env: Environment, account: AccountOfCheck) => unknown
  /** After a sign-in program in a terminal ended; without it, its end is enough. */
  verifyTerminalLogin?: (env: Environment) => Promise<boolean>
  /** A sign-in in a terminal counts only when the program said so in its output. */
  terminalAuthRequiresSuccessMarker?: boolean
  filterAuthMethods?: (methods: AdvertisedAuthMethod[], context: AuthMethodContext) => AdvertisedAuthMethod[]
  /** By the id of a method that the agent handles itself: what the user is asked for. */
  agentAuthInputs?: Readonly<Record<string, { vars: AdvertisedAuthVariable[] }>>
  describeAuthMethod?: (method: AdvertisedAuthMethod) => Partial<AuthMethodDescriptor> | null
  /** Between the form of a method and the environment that is stored. Both answer null for a method that has none. */
  signInForm?: {
    /** Fails with a sentence for the user. `local` is false for a form from another computer. */
    build(methodId: string, values: Environment, stored: Environment, local: boolean): Environment | null
    read(methodId: string, stored: Environment): { values: Environment; storedSecrets: string[] } | null
  }
  /** Explains a refused model. `names` are the variables that the account itself sets. */
  detectModelRoute?: (env: Environment, names: ReadonlySet<string>) => AgentAuthMethod | null
}

export interface AuthState {
  authenticated: boolean
  identity: unknown
  usageOwner: unknown
}

/** Where sign-in methods are about to be shown. */
export type AuthMethodContext = Record<string, unknown>
