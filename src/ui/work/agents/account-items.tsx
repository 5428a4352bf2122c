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

/** The parts of whichever menu lists the accounts. */
interface MenuParts {
  Item: ComponentType<MenuItemProps>
  Label: ComponentType<MenuLabelProps>
}

type AccountRow = AccountChoice<ListedAgentAccount>

interface ContinueAsAccountItemsProps {
  session: Pick<SessionRecord, 'id' | 'adapterId' | 'adapterName'>
  rows: readonly AccountRow[]
  parts: MenuParts
  /** Also those whose history lies apart. */
  showIneligible?: boolean
  title?: string
  onPick: (row: AccountRow) => void
  onPickCurrent?: () => void
}

/** The accounts with which a session can go on. */
export function ContinueAsAccountItems(props: ContinueAsAccountItemsProps) {
  const { session, rows, parts, showIneligible = false, title, ...callbacks } = props
  const shown = rows.filter((row) => showIneligible || canChooseAccount(row))
  const { canTurnOn, supportsUsage, usageEnabled } = useUsageSupport([session.adapterId])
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
  /** Another row has a colour, so all make room for it. */
  hasLead: boolean
  usage: { shown: boolean; usageEnabled: boolean }
}

function ContinueAsAccountRow(props: ContinueAsAccountRowProps) {
  const { session, row, Item, hasLead, usage, onPick, onPickCurrent } = props
  const t = useTranslation()
  const { account, accountId, state } = row
  const { adapterId, adapterName } = session
  const isCurrent = state === 'current'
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
  /** Gets the mark of an account that is signed out. */
  children: (signInTag: ReactNode | undefined) => ReactNode
}

/** An account that is signed out leads to its sign-in. */
export function AuthAwareAccountItem(props: AuthAwareAccountItemProps) {
  const { adapterId, accountId, Item, disabled = false, onSelect, onSignIn, children } = props
  const t = useTranslation()
  const { data, isPending } = useQuery(adapterAuthStatusQuery(useBackendClient(), adapterId, accountId))
  const isSignedOut = data?.authenticated === false
  return (
    <Item
      disabled={disabled || isPending}
      onSelect={(event) => {
        if (!isSignedOut) return onSelect()
        event.preventDefault()
        onSignIn()
      }}
    >
      {children(isSignedOut ? <InlineTag>{t('session.continueAs.signIn')}</InlineTag> : undefined)}
    </Item>
  )
}

/** An account without a colour has none; `reserve` keeps its name in line with those that have. */
export function AccountSwatch({ account, reserve = false }: { account: ListedAgentAccount; reserve?: boolean }) {
  if (!account.color && !reserve) return null
  return (
    <span
      aria-hidden
      className={styles.swatch}
      style={account.color ? { background: `oklch(var(--group-${account.color}))` } : undefined}
    />
  )
}

export function CurrentAccountMark() {
  const t = useTranslation()
  return (
    <>
      <Check aria-hidden className={iconClass()} />
      <VisuallyHidden>{t('session.continueAs.currentSr')}</VisuallyHidden>
    </>
  )
}
