/** Who an agent's account is signed in as. */
export interface AgentIdentity {
  /** The login: an e-mail address or a user name. */
  label: string
  /** Such as the plan or the organisation. */
  detail?: string
}

export interface AdapterAuthStatus {
  authenticated: boolean
  identity: AgentIdentity | null
  usageOwner?: string | null
  /** Why the account's sign-in was refused. */
  refusal?: { message: string }
}
