/*
 * Decides whether a session's account is worth naming, and draws it. `continueAsAccount` turns
 * option groups into a label, or into null when there is nothing to tell apart. The control wraps
 * the account badge, which wraps the plain badge and adds a tooltip with the time. The function
 * here leaves `limited` false, so a caller that knows of a used-up limit has to set it on the
 * result.
 */
import { TriangleAlert } from 'lucide-react'
import type { ReactElement } from 'react'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { Translator } from '#contract/messages/translator.ts'
import styles from '#ui/agents/settings/agent.module.css'

/** A group of options from an agent's configuration. */
export interface AgentOptionGroup {
  id: string
  selectedId?: string | null
  options: readonly AgentOption[]
}

export interface AgentOption {
  id: string
  name: string
  agentId?: string
  agentName?: string
  groupName?: string
  account?: { label: string }
}

/** The account with which the session's agent continues. */
export interface ContinueAsAccount {
  label: string
  /** The account has used up its limit. */
  limited: boolean
  /** The label for screen readers. */
  spokenLabel: string
  /** When the limit was reached, in milliseconds. */
  shedAt?: number
}

/**
 * Callers must give their group this id, or `continueAsAccount` finds no group and returns null.
 */
const accountGroupId = 'account'

/** Null for an agent that has only one account. */
export function continueAsAccount(groups: readonly AgentOptionGroup[], t: Translator): ContinueAsAccount | null {
  const group = groups.find(({ id }) => id === accountGroupId)
  // A null or unset `selectedId` matches no option, so the result is null as well.
  const selected = group?.options.find(({ id }) => id === group.selectedId)
  if (!group || !selected?.account) return null
  // The selected option counts too, so 2 means one alternative. With 'work' and 'home' both under
  // agent 'a' the count is 2 and a label is made; with 'home' under 'b' it is 1 and the result is
  // null.
  const accounts = group.options.filter(({ account, agentId }) => account && agentId === selected.agentId)
  if (accounts.length < 2) return null
  const { label } = selected.account
  const agent = selected.agentName ?? selected.groupName ?? selected.name
  const names = `${agent} · ${label}`
  return {
    label: names,
    limited: false,
    spokenLabel: t('session.continueAs.badgeLabel', { login: `${agent}, ${label}` }),
  }
}

interface ContinueAsBadgeProps {
  account: ContinueAsAccount
  filled?: boolean
}

export function ContinueAsBadge({ account: { label, limited }, filled = false }: ContinueAsBadgeProps) {
  const t = useTranslation()
  // The limit isn't told by style alone: the triangle is hidden from screen readers, and the
  // visually hidden text says the same in words.
  return (
    <Badge
      variant={filled ? 'neutral' : 'outline'}
      size={filled ? 'compact' : undefined}
      className={mergeClassNames(limited && (filled ? styles.limitedFill : styles.limited))}
    >
      {limited && <TriangleAlert aria-hidden className={iconClass('sm')} />}
      {label}
      {limited && <VisuallyHidden>{t('session.continueAs.limitReachedSr')}</VisuallyHidden>}
    </Badge>
  )
}

interface AccountBadgeProps {
  account: ContinueAsAccount
  shedAt?: number | undefined
}

export function ContinueAsAccountBadge({ account, shedAt }: AccountBadgeProps) {
  const { locale } = useTranslation()
  // Hidden from screen readers, because `ContinueAsAccountControl` puts its own `aria-label` on
  // the element around it.
  const badge = (
    <span aria-hidden>
      <ContinueAsBadge account={account} />
    </span>
  )
  // The time comes from the `shedAt` prop, not from `account.shedAt`, so a caller has to pass it
  // separately. Only undefined leaves out the tooltip.
  if (shedAt === undefined) return badge
  return (
    <Tooltip>
      <TooltipTrigger asChild>{badge}</TooltipTrigger>
      <TooltipContent>
        {new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }).format(shedAt)}
      </TooltipContent>
    </Tooltip>
  )
}

interface AccountControlProps extends AccountBadgeProps {
  /** The menu that changes to another account. */
  switcher?: { optionGroup: ReactElement }
}

export function ContinueAsAccountControl({ account, shedAt, switcher }: AccountControlProps) {
  const t = useTranslation()
  const badge = <ContinueAsAccountBadge account={account} shedAt={shedAt} />
  // Without a switcher there is nothing to press, so the badge becomes a labelled image and not a
  // button.
  if (!switcher) {
    return (
      <span role="img" aria-label={account.spokenLabel}>
        {badge}
      </span>
    )
  }
  // The second entry is false for an account within its limit; `filter(Boolean)` drops it, so that
  // the joined name has no stray ", false".
  const name = [
    t('session.continueAs.badgeLabel', { login: account.label }),
    account.limited && t('session.continueAs.limitReachedSr'),
  ]
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="xs" aria-label={name.filter(Boolean).join(', ')}>
          {badge}
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={t('session.continueAs.title')}>
        <h3>{t('session.continueAs.title')}</h3>
        {switcher.optionGroup}
      </PopoverContent>
    </Popover>
  )
}
