/** An account under which an agent program can run, as it is listed. */
export interface AgentAccount {
  id: string
  baseAdapterId: string
  /** The account that the agent's own program is signed in to. */
  isCli: boolean
  label: string
  login: string | null
  signedInWithoutLogin?: boolean
  signedOut?: boolean
  /** The agent's service has refused the sign-in. */
  refused?: boolean
  /** Only accounts that share the program's own history can continue each other's conversations. */
  historyMode?: 'shared' | 'isolated'
}

export interface AccountChoice<A extends AgentAccount = AgentAccount> {
  account: A
  /** Null for the account of the agent's own program. */
  accountId: string | null
  state: 'current' | 'available' | 'no-login' | 'ineligible'
}

export interface AccountSwitchRequest<A extends AgentAccount> {
  /** A session that runs in another program (`external`) keeps its account. */
  session: { adapterId: string; accountId: string | null; external?: boolean }
  adapter: { supportsMultiAccount?: boolean }
  accounts: readonly A[]
  /** Which accounts may be offered; the session's own always is. */
  selectable?: (account: A) => boolean
  /** The user's order, by account id; others follow as they are listed. */
  order?: readonly (string | null)[]
}

/** The accounts as which a session could go on with its conversation; null when there is nothing to choose. */
export function accountSwitchChoices<A extends AgentAccount>({
  session,
  adapter,
  accounts,
  selectable = () => true,
  order = [],
}: AccountSwitchRequest<A>): AccountChoice<A>[] | null {
  if (!adapter.supportsMultiAccount || session.external) return null
  const ofAgent = accounts.filter((account) => account.baseAdapterId === session.adapterId)
  const current = ofAgent.find((account) => accountIdOf(account) === session.accountId)
  if (!current || !isEligible(current)) return null

  const choices = inAccountOrder(
    ofAgent.filter((account) => account === current || selectable(account)),
    order,
  ).map((account): AccountChoice<A> => ({
    account,
    accountId: accountIdOf(account),
    state: choiceState(account, account === current),
  }))
  return choices.filter(canChooseAccount).length < 2 ? null : choices
}

/** Accounts in the user's order; those that it doesn't name follow as they are listed. */
export function inAccountOrder<A extends AgentAccount>(accounts: readonly A[], order: readonly (string | null)[]): A[] {
  const place = (account: A) => {
    const index = order.indexOf(accountIdOf(account))
    return index === -1 ? order.length : index
  }
  return accounts.toSorted((a, b) => place(a) - place(b))
}

/** An account without a login can be chosen: the user is asked to sign in first. */
export function canChooseAccount({ state }: Pick<AccountChoice, 'state'>): boolean {
  return state !== 'ineligible'
}

function choiceState(account: AgentAccount, isCurrent: boolean): AccountChoice['state'] {
  if (!isEligible(account)) return 'ineligible'
  if (isCurrent) return 'current'
  return isSignedIn(account) ? 'available' : 'no-login'
}

const accountIdOf = (account: AgentAccount) => (account.isCli ? null : account.id)
const isEligible = (account: AgentAccount) => account.isCli || account.historyMode === 'shared'
const isSignedIn = (account: AgentAccount) =>
  Boolean(account.login || account.signedInWithoutLogin) && !account.signedOut && !account.refused
