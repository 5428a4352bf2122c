/*
 * Draws a warning control once a session's account is used up, with a popover for picking another
 * one. The account rows become options for `continueAsAccount`, which gives null for fewer than
 * two accounts, so a lone account shows nothing. The list in the popover is built from menu items
 * whose parts are replaced by the two small components below.
 */
import type { ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { ContinueAsAccountItems } from '#ui/work/agents/account-items.tsx'
import type { MenuItemProps, MenuLabelProps } from '#ui/components/menus/menu-parts.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { PopoverClose } from '#ui/components/primitives/popover/popover.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { accountPlainName, useAccountRows, type AccountRow } from '#ui/work/agents/use-account-data.ts'
import { isAccountUsedUp } from '#ui/session/view/limit/limit-facts.ts'
import styles from '#ui/agents/settings/agent.module.css'
import { continueAsAccount, ContinueAsAccountControl } from './continue-as.tsx'

/**
 * The session's account and the rows must both pass through here, or the selection would match no
 * option. A null id on both sides becomes 'cli' and so matches.
 */
const idOf = (accountId: string | null) => accountId ?? 'cli'

interface LimitedAccountProps {
  session: SessionRecord
  onPick: (row: AccountRow) => void
}

/** Warns beside the composer while the session's account has used up its limit, and offers the other accounts. */
export function LimitedAccount({ session, onPick }: LimitedAccountProps): ReactNode {
  const t = useTranslation()
  const rows = useAccountRows(session)
  const { accountId, adapterId, adapterName, limitOutcome } = session
  // This return has to stay below the hooks, since React needs the same hooks to run on every
  // render.
  if (!isAccountUsedUp(session) || !rows) return null
  const options = rows.map((row) => ({
    id: idOf(row.accountId),
    name: accountPlainName(row.account),
    agentId: adapterId,
    agentName: adapterName,
    account: { label: accountPlainName(row.account) },
  }))
  // The id 'account' is the one that `continueAsAccount` looks for. All options share the
  // session's `adapterId`, so every row counts as an account of the same agent.
  const account = continueAsAccount([{ id: 'account', selectedId: idOf(accountId), options }], t)
  if (!account) return null
  return (
    <ContinueAsAccountControl
      account={{ ...account, limited: true }}
      shedAt={limitOutcome?.limitAt}
      switcher={{
        optionGroup: (
          <div role="group" aria-label={t('session.continueAs.title')} className={styles.accounts}>
            <ContinueAsAccountItems
              session={session}
              rows={rows}
              parts={{ Item: AccountButton, Label: NoLabel }}
              onPick={onPick}
            />
          </div>
        ),
      }}
    />
  )
}

/** Draws an account as a button instead of a menu item. */
const AccountButton = ({ disabled, onSelect, children }: MenuItemProps) => (
  <PopoverClose asChild>
    <Button
      variant="ghost"
      size="sm"
      disabled={disabled}
      onClick={(click) => {
        // `onSelect` expects a menu's event, not a click. Without `cancelable`, `preventDefault()`
        // would have no effect and `defaultPrevented` would stay false.
        const event = new Event('select', { cancelable: true })
        onSelect?.(event)
        // A caller that prevents `select` keeps a menu open, so it keeps this popover open too.
        if (event.defaultPrevented) click.preventDefault()
      }}
    >
      {children}
    </Button>
  </PopoverClose>
)

/**
 * The popover already has a heading, so the list's own label is left out.
 */
const NoLabel = (_props: MenuLabelProps) => null
