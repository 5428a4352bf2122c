import type { AgentAccountRow } from '#backend/storage/tables/agent-accounts.ts'

type Account = Pick<AgentAccountRow, 'id' | 'baseAdapterId' | 'isCli'>

export interface AccountChoice {
  accounts: readonly Account[]
  /** Account ids, the most wanted first; the others follow as they are stored. */
  preference: readonly string[]
  isUnavailable: (accountId: string) => boolean
  /** Such an account is chosen only when there is no other. */
  isAvoided?: (accountId: string) => boolean
}

/** `named`: the selection itself asked for the account. An `accountId` of null is the program's own login. */
export function chooseLaunchAccount(
  selection: { adapterId?: string | null; accountId?: string | null },
  adapterId: string,
  { accounts, preference, isUnavailable, isAvoided }: AccountChoice,
): { accountId: string | null; named: boolean } {
  const own = accounts.filter(({ baseAdapterId }) => baseAdapterId === adapterId)
  const usable = own.filter(({ id }) => !isUnavailable(id))
  const namedId = selection.adapterId === adapterId ? selection.accountId : null
  if (namedId && own.length === 0) return { accountId: namedId, named: true }

  const named = usable.find(({ id }) => id === namedId)
  const place = ({ id }: Account) => (preference.includes(id) ? preference.indexOf(id) : preference.length)
  const ordered = usable.toSorted((a, b) => place(a) - place(b))
  const chosen = named ?? ordered.find(({ id }) => !isAvoided?.(id)) ?? ordered[0]
  return { accountId: chosen && !chosen.isCli ? chosen.id : null, named: named !== undefined }
}
