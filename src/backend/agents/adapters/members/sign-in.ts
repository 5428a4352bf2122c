import type { AgentIdentity } from '#common/agents/sign-in.ts'
import type { AdvertisedAuthMethod, AdvertisedAuthVariable, AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import type { AgentAuthMethod } from '#common/records/agent-auth-method.ts'
import type { Environment } from '../agent-adapter.ts'

/** The account whose sign-in is checked; `accountId` is null for the program's own login. */
export interface AccountOfCheck {
  accountId: string | null
}

/** Whether the account is signed in. Fails, such as with a `SignInUnknownError`, when nobody can tell now. */
type SignInCheck = (env: Environment, account: AccountOfCheck) => Promise<boolean>

/** How the program's accounts are signed in, and what is known of them. */
export interface SignInMembers {
  /** Without it, the agent counts as signed in. */
  checkAuthenticated?: SignInCheck
  /** Looks at a sign-in that was just made; without it, `checkAuthenticated` does. */
  checkSignInLanded?: SignInCheck
  /** Whether the account is shown as signed in; without it, it is shown as signed out. */
  isAuthenticated?: SignInCheck
  readAuthState?: (env: Environment, account: AccountOfCheck) => AuthState | Promise<AuthState>
  readIdentity?: (env: Environment, account: AccountOfCheck) => AgentIdentity | null | Promise<AgentIdentity | null>
  /** The stored sign-in variables with what they lack to name their user; null when there is nothing to add. */
  completeStoredIdentity?: (stored: Environment) => Promise<Environment | null>
  /** Drops what the adapter remembers of an account's login, which may just have changed. */
  forgetSignInFacts?: (env: Environment) => void
  /** Signs the program out of the account that `env` points at. `programPath` is null when none is installed. */
  logout?: (env: Environment, programPath: () => string | null) => Promise<void>
  /** The file that holds the login, where a copy from another computer signs the program in. */
  loginFile?: (env: Environment) => string
  /** Sign-ins whose program runs unseen, while the page shows its address and takes its code; by method id. */
  signInSpecs?: Readonly<Record<string, SignInSpec>>
  /** Sets `args` and `env` of a terminal method for the installed program. Fails with a sentence for the user. */
  prepareAuthMethod?: (
    method: AdvertisedAuthMethod,
    programPath: string,
  ) => AdvertisedAuthMethod | Promise<AdvertisedAuthMethod>
  /** Makes the filter of one sign-in terminal, which decides what the user sees of each chunk of output. */
  createSignInOutputFilter?: () => (chunk: string) => string
  /**
   * Whether a sign-in has succeeded, asked after its program in a terminal has ended. Without it, that end is enough.
   */
  verifyTerminalLogin?: (env: Environment) => Promise<boolean>
  /** A sign-in in a terminal counts only when the program said so in its output. */
  terminalAuthRequiresSuccessMarker?: boolean
  /**
   * Chooses the sign-in methods to offer, and may add some. The `args` of a terminal method go to the person's own
   * program, or to its bridge if the agent advertised the method.
   */
  filterAuthMethods?: (methods: AdvertisedAuthMethod[], context: AuthMethodContext) => AdvertisedAuthMethod[]
  /** What the user is asked for, by the id of a method that the agent handles itself. */
  agentAuthInputs?: Readonly<Record<string, { vars: AdvertisedAuthVariable[] }>>
  describeAuthMethod?: (method: AdvertisedAuthMethod) => Partial<AuthMethodDescriptor> | null
  /**
   * Translates between the form of a method and the environment that is stored. Both functions answer null for a method
   * without a form.
   */
  signInForm?: {
    /**
     * Makes the environment to store. Fails with a sentence for the user. `local` is false for a form that was filled
     * in on another computer.
     */
    build(methodId: string, values: Environment, stored: Environment, local: boolean): Environment | null
    read(methodId: string, stored: Environment): { values: Environment; storedSecrets: string[] } | null
  }
  /**
   * Tells where model requests go, to explain a refused model. `names` are the variables that the account itself sets.
   */
  detectModelRoute?: (env: Environment, names: ReadonlySet<string>) => AgentAuthMethod | null
}

export interface AuthState {
  authenticated: boolean
  identity: AgentIdentity | null
  usageOwner: string | null
}

/** How a sign-in runs unseen. Patterns are tested against the program's output without control sequences. */
export interface SignInSpec {
  /**
   * `device-code`: the program prints a code to enter in the browser. `typed-code`: it asks for a code that the browser
   * shows.
   */
  kind: 'device-code' | 'browser' | 'typed-code'
  /** Arguments for the person's own program; `prepareAuthMethod` may replace them. */
  args: readonly string[]
  env?: Environment
  /** The program signs in only when it sees a terminal. */
  needsTerminal?: boolean
  /**
   * Finds the address to open: the first group of the pattern, else the whole match. Without it, the first `https`
   * address.
   */
  urlPattern?: RegExp
  /** Finds the code of a `device-code` sign-in in the output, in the way of `urlPattern`. */
  userCodePattern?: RegExp
  /** Matches what the program prints once it has signed in, though it may not end by itself. */
  successPattern?: RegExp
  invalidCodePattern?: RegExp
}

/** Describes where sign-in methods are about to be shown. */
export type AuthMethodContext = Record<string, unknown>
