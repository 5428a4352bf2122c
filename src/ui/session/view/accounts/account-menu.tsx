/*
 * Draws an icon button whose menu offers the accounts with which a session can continue. The
 * component keeps no state: the rows come in through the props, and a choice goes out through
 * `onPick` or `onPickCurrent`. `ContinueAsAccountItems` draws the entries, with the item and label
 * components that it is handed here.
 */
import { ChevronDown } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { ContinueAsAccountItems } from '#ui/work/agents/account-items.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button, type ButtonVariant } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AccountRow } from '#ui/work/agents/use-account-data.ts'

interface AccountMenuProps {
  session: SessionRecord
  rows: readonly AccountRow[]
  /** Replaces the default title. */
  title?: string
  /** List also accounts that can't take over the conversation. */
  showIneligible?: boolean
  variant: ButtonVariant
  disabled?: boolean
  onPick: (row: AccountRow) => void
  /** Continues with the session's own account. */
  onPickCurrent: () => void
}

/**
 * Made once outside the component, so each render passes on the same object.
 */
const parts = { Item: DropdownMenuItem, Label: DropdownMenuLabel }

/** A menu beside a button that continues a session: it does the same with another account. */
export function AccountMenu(props: AccountMenuProps) {
  const t = useTranslation()
  const { session, rows, variant, disabled = false, showIneligible = false, onPick, onPickCurrent } = props
  // The default applies only when `title` is undefined. The button shows nothing but an icon, so
  // this text is its accessible name; the items get it as well.
  const { title = t('session.continueAs.title') } = props
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm" variant={variant} iconOnly aria-label={title} aria-disabled={disabled}>
          <ChevronDown aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" side="top">
        <ContinueAsAccountItems
          session={session}
          rows={rows}
          parts={parts}
          title={title}
          showIneligible={showIneligible}
          onPick={onPick}
          onPickCurrent={onPickCurrent}
        />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
