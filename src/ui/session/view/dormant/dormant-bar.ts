import { Play, RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import type { ButtonVariant } from '#ui/components/primitives/button/button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { accountPlainName, type AccountRow } from '#ui/work/agents/use-account-data.ts'

/** An action that continues a session which is dormant, has ended or can't start. */
export interface DormantAction {
  id: string
  label: string
  pendingLabel: string | null
  icon: IconComponent
  variant: ButtonVariant
  run: () => void
  /** The action is running. */
  pending: boolean
  disabled: boolean
  /** The button's label names the account. */
  namesAccount?: boolean
  accountMenu?: ResumeAccountMenu
}

/** The accounts with which a session can be resumed. */
export interface ResumeAccountMenu {
  /** Resumes with the session's own account. */
  pickCurrent: () => void
  pick: (account: AccountRow) => void
  state: { rows: readonly AccountRow[] }
}

export interface DormantBar {
  primary: DormantAction | null
  secondary: readonly DormantAction[]
  /** Details of a failed start, to copy for somebody who helps. */
  diagnostics: string | null
  /** The choice between chat and terminal for the resumed session. */
  strategySwitch: ReactNode
}

/** Starts the agent of a session again. */
export interface RestartHost {
  t: Translator
  start: (verb: 'resume' | 'restart') => void
  /** The session's agent is being started, whoever requested that. */
  isStarting: boolean
  /** The label of a start that was requested elsewhere. */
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

/** The action's label. It names the account when there are several. */
export function resumeActionLabel(t: Translator, { accountMenu, label, namesAccount }: DormantAction): string {
  const row = accountMenu?.state.rows.find(({ state }) => state === 'current')
  return namesAccount && row ? t('chat.resume.resumeOn', { account: accountPlainName(row.account) }) : label
}
