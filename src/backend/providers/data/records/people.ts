import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import type { ItemAssignee, ItemPerson } from '#common/providers/rows.ts'

const nameOf = ({ name, username }: ItemAccount) => name || username

/** Makes a person of an account; undefined for one without a name. */
export function toPerson(account: ItemAccount | undefined): ItemPerson | undefined {
  const username = account && nameOf(account)
  return username ? { username, ...(account.avatarUrl && { avatarUrl: account.avatarUrl }) } : undefined
}

export const toAssignees = (accounts: readonly ItemAccount[]): ItemAssignee[] =>
  accounts.flatMap((account) => {
    const person = toPerson(account)
    return person ? [{ id: account.id, ...person }] : []
  })

/** Whether an account is the viewer's: by id when both are known, else by name. */
export function isViewer(account: ItemAccount | undefined, viewer: ItemAccount | undefined): boolean {
  if (!account || !viewer) return false
  if (account.id && account.id === viewer.id) return true
  // Some hosts name a person by one id in items and by another in the profile, but by one login in both.
  if (account.username && viewer.username) return account.username.toLowerCase() === viewer.username.toLowerCase()
  return !(account.id && viewer.id) && nameOf(account) !== undefined && nameOf(account) === nameOf(viewer)
}

/** The viewer of an item. When the read could not find out who the person is, no other viewer is used. */
export const viewerOf = (
  model: { viewer?: ItemAccount; viewerUnresolved?: boolean },
  fallback: ItemAccount | undefined,
) => (model.viewerUnresolved ? undefined : (model.viewer ?? fallback))
