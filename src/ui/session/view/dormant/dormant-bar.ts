import { Play, RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { ButtonVariant } from '#ui/components/primitives/button/button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { accountPlainName, type AccountRow } from '#ui/work/agents/use-account-data.ts'

/** One way on for a session that rests, has ended or can't start. */
export interface DormantAction {
  id: string
  label: string
  pendingLabel: string | null
  icon: IconComponent
  variant: ButtonVariant
  run: () => void
  /** What it does is under way. */
  pending: boolean
  disabled: boolean
  /** The label says on which account the session goes on. */
  namesAccount?: boolean
  accountMenu?: ResumeAccountMenu
}

/** The accounts on which a session can go on. */
export interface ResumeAccountMenu {
  /** Goes on with the account that the session has. */
  pickCurrent: () => void
  pick: (account: AccountRow) => void
  state: { rows: readonly AccountRow[] }
}

export interface DormantBar {
  primary: DormantAction | null
  secondary: readonly DormantAction[]
  /** What whoever helps with a failed start wants to know. */
  diagnostics: string | null
  /** Chooses whether the session goes on as a chat or in a terminal. */
  strategySwitch: ReactNode
}

/** What starts the agent of a session again. */
export interface RestartHost {
  t: Translator
  start: (verb: 'resume' | 'restart') => void
  /** One of the session's starts runs, whoever asked for it. */
  isStarting: boolean
  /** What another start says of itself. */
  startPendingLabel?: string | undefined
  accounts?: Pick<ResumeAccountMenu, 'pick' | 'state'>
}

export function makeRestartAction(
  { t, start, isStarting, startPendingLabel, accounts }: RestartHost,
  verb: 'resume' | 'restart',
  variant: ButtonVariant,
): DormantAction {
  const isResume = verb === 'resume'
  const pickCurrent = () => start(verb)
  return {
    id: verb,
    label: t(`session.card.action.${verb}`),
    pendingLabel: startPendingLabel ?? t(`session.${verb}.pending`),
    icon: isResume ? Play : RotateCw,
    variant,
    run: pickCurrent,
    pending: isStarting,
    disabled: false,
    namesAccount: isResume,
    ...(accounts && { accountMenu: { ...accounts, pickCurrent } }),
  }
}

/** Names the account that the session goes on with, where there is more than one. */
export function resumeActionLabel(t: Translator, { accountMenu, label, namesAccount }: DormantAction): string {
  const row = accountMenu?.state.rows.find(({ state }) => state === 'current')
  return namesAccount && row ? t('chat.resume.resumeOn', { account: accountPlainName(row.account) }) : label
}
