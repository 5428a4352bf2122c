/*
 * Draws the accounts with which a session can go on, as items of a dropdown or context menu whose
 * item and label components the caller hands in. The list filters the rows and works out once what
 * they share: whether usage is shown and whether room is kept for a colour. A row turns its
 * account's state into a choice, a disabled item or a mark for the current account. The sign-in
 * check lies in a wrapper around the menu item, which reads the account's auth status and then
 * either passes the choice on or asks for a sign-in first.
 */
import { useQuery } from '@tanstack/react-query'
import { Check } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { canChooseAccount, type AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { MenuItemProps, MenuLabelProps } from '#ui/components/menus/menu-parts.tsx'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useOpenAttemptDialog } from './attempt-dialog.ts'
import { accountPlainName } from './use-account-data.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { adapterAuthStatusQuery } from './adapter-queries.ts'
import { AccountUsageSlot } from '../usage/usage-meter.tsx'
import { TurnOnUsageChecksButton } from '../usage/usage-parts.tsx'
import { useUsageSupport } from '../usage/use-agent-usage.ts'
import styles from './accounts.module.css'

/** The components of the menu that lists the accounts: a dropdown's or a context menu's. */
interface MenuParts {
  Item: ComponentType<MenuItemProps>
  Label: ComponentType<MenuLabelProps>
}

type AccountRow = AccountChoice<ListedAgentAccount>

interface ContinueAsAccountItemsProps {
  session: Pick<SessionRecord, 'id' | 'adapterId' | 'adapterName'>
  rows: readonly AccountRow[]
  parts: MenuParts
  /** List also accounts that can't take over the session's conversation, because their history is stored apart. */
  showIneligible?: boolean
  title?: string
  /**
   * Also called once a sign-in that was started from the row has ended, and then even for the row
   * whose state is `current`.
   */
  onPick: (row: AccountRow) => void
  /**
   * When it is left out, choosing the current account does nothing, unless that account is signed
   * out.
   */
  onPickCurrent?: () => void
}

/** Menu items for the accounts with which a session can go on. */
export function ContinueAsAccountItems(props: ContinueAsAccountItemsProps) {
  const { session, rows, parts, showIneligible = false, title, ...callbacks } = props
  // A row with the state `ineligible` that gets through here is drawn disabled, with a note on its
  // separate history, so it can be seen but not picked.
  const shown = rows.filter((row) => showIneligible || canChooseAccount(row))
  const { canTurnOn, supportsUsage, usageEnabled } = useUsageSupport([session.adapterId])
  // Taken from the shown rows, not from all of them, so that the colour of a filtered-out account
  // doesn't indent the rest. With one coloured and one plain account shown, the plain one gets an
  // empty swatch.
  const hasLead = shown.some(({ account }) => account.color !== undefined)
  const usage = { shown: supportsUsage(session.adapterId), usageEnabled }
  return (
    <>
      {title && <parts.Label>{title}</parts.Label>}
      {shown.map((row) => (
        <ContinueAsAccountRow
          key={row.accountId ?? 'cli'}
          {...{ session, row, usage, hasLead }}
          {...callbacks}
          Item={parts.Item}
        />
      ))}
      {canTurnOn && <TurnOnUsageChecksButton Item={parts.Item} />}
    </>
  )
}

interface ContinueAsAccountRowProps extends Pick<ContinueAsAccountItemsProps, 'session' | 'onPick' | 'onPickCurrent'> {
  row: AccountRow
  Item: MenuParts['Item']
  /** Some other account in the list has a colour, so this one leaves room for it. */
  hasLead: boolean
  usage: { shown: boolean; usageEnabled: boolean }
}

function ContinueAsAccountRow(props: ContinueAsAccountRowProps) {
  const { session, row, Item, hasLead, usage, onPick, onPickCurrent } = props
  const t = useTranslation()
  const { account, accountId, state } = row
  const { adapterId, adapterName } = session
  const isCurrent = state === 'current'
  // Undefined in a window without the dialog; choosing a signed-out account there has no effect.
  const openAttempt = useOpenAttemptDialog()
  return (
    <AuthAwareAccountItem
      {...{ adapterId, accountId, Item }}
      disabled={state === 'ineligible'}
      onSelect={() => (isCurrent ? onPickCurrent?.() : onPick(row))}
      onSignIn={() =>
        openAttempt?.({
          prompt: { adapterId, adapterName, authMethods: [] },
          accountId,
          onSignedIn: () => onPick(row),
        })
      }
    >
      {(tag) => (
        <>
          <AccountSwatch account={account} reserve={hasLead} />
          <span className={styles.names}>
            {account.isCli && !account.login ? t('session.continueAs.cli') : accountPlainName(account)}
            {state === 'ineligible' && <small>{t('session.continueAs.separateHistory')}</small>}
          </span>
          {tag ?? (usage.shown && <AccountUsageSlot {...{ adapterId, accountId }} {...usage} />)}
          {isCurrent && <CurrentAccountMark />}
        </>
      )}
    </AuthAwareAccountItem>
  )
}

interface AuthAwareAccountItemProps {
  adapterId: string
  accountId: string | null
  Item: MenuParts['Item']
  disabled?: boolean
  onSelect: () => void
  onSignIn: () => void
  /** Draws the item. It gets the mark that says that the account is signed out, or nothing. */
  children: (signInTag: ReactNode | undefined) => ReactNode
}

/** An item for one account. When that is signed out, choosing it opens the sign-in. */
export function AuthAwareAccountItem(props: AuthAwareAccountItemProps) {
  const { adapterId, accountId, Item, disabled = false, onSelect, onSignIn, children } = props
  const t = useTranslation()
  // The status belongs to the pair of agent and account, since two accounts of one agent can
  // differ. Until the first answer is there the item stays disabled, because it isn't known yet
  // whether choosing it means a pick or a sign-in.
  const { data, isPending } = useQuery(adapterAuthStatusQuery(useBackendClient(), adapterId, accountId))
  // A read that failed leaves `data` undefined, which doesn't count as signed out: the item can
  // then be chosen and goes straight to `onSelect`.
  const isSignedOut = data?.authenticated === false
  return (
    <Item
      disabled={disabled || isPending}
      onSelect={(event) => {
        // A normal choice leaves the event's default alone; the sign-in path cancels it before the
        // dialog is asked for.
        if (!isSignedOut) return onSelect()
        event.preventDefault()
        onSignIn()
      }}
    >
      {children(isSignedOut ? <InlineTag>{t('session.continueAs.signIn')}</InlineTag> : undefined)}
    </Item>
  )
}

/** The account's colour. `reserve` keeps the room of it for an account without one, so that names stand in line. */
export function AccountSwatch({ account, reserve = false }: { account: ListedAgentAccount; reserve?: boolean }) {
  // With `reserve` but no colour, the span below is still drawn with its class and merely gets no
  // background.
  if (!account.color && !reserve) return null
  return (
    <span
      aria-hidden
      className={styles.swatch}
      style={account.color ? { background: `oklch(var(--group-${account.color}))` } : undefined}
    />
  )
}

/**
 * The tick is hidden from screen readers, so the hidden text has to say the same in words.
 */
export function CurrentAccountMark() {
  const t = useTranslation()
  return (
    <>
      <Check aria-hidden className={iconClass()} />
      <VisuallyHidden>{t('session.continueAs.currentSr')}</VisuallyHidden>
    </>
  )
}
