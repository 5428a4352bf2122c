/*
 * Turns terminal records into icons, status texts and rows, and works out where an agent's session
 * stands relative to its starting folder. terminalExitStatus is the common source for the icon and
 * the row's tooltip, so both follow the same order of checks. Terminals that belong to an agent
 * session are kept out of the program states, both in that status and in the row's emphasis.
 * terminalFolderPlacement is separate: it reads a session record instead of a terminal, and uses
 * homeKindOf to tell worktrees from other folders.
 */
import {
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleStop,
  CircleX,
  LoaderCircle,
  Play,
  SquareTerminal,
  type LucideIcon,
} from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { terminalName, type ListedTerminal } from '#common/terminal/calls.ts'
import { programStatusLabelKey, type ProgramState } from '#common/terminal/program-status.ts'
import { baseName } from '#common/text/base-name.ts'
import { formatDate } from '#common/text/format-date.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ResourceRowModel } from '../menus/resource-row-model.ts'
import styles from './rows.module.css'
import { homeKindOf } from './session-home.ts'

export interface TerminalStatus {
  Icon: LucideIcon
  className: string | undefined
  /** Undefined for a terminal whose program simply runs. */
  text: string | undefined
}

/**
 * The Record type demands a look for each ProgramState, so a new state doesn't compile until it
 * has one here.
 */
const programLooks: Record<ProgramState, Pick<TerminalStatus, 'Icon' | 'className'>> = {
  idle: { Icon: CircleDashed, className: styles.muted },
  working: { Icon: LoaderCircle, className: styles.working },
  done: { Icon: CircleCheck, className: styles.success },
  error: { Icon: CircleX, className: styles.danger },
  blocked: { Icon: CircleAlert, className: styles.attention },
}

const isAgentTerminal = ({ agentSessionId }: ListedTerminal) => agentSessionId !== undefined

/** The state of a terminal's program, or how it ended. */
export function terminalExitStatus(terminal: ListedTerminal, t: Translator): TerminalStatus {
  const { exitCode, exitSignal, exited, kind, programStatus, stopped } = terminal
  if (!exited) {
    const { headline } = programStatus
    // The own-property check lets a state that isn't in the table fall through to the plain icon
    // below, instead of yielding a status without an icon.
    if (headline && !isAgentTerminal(terminal) && Object.hasOwn(programLooks, headline.state)) {
      return { ...programLooks[headline.state], text: t(programStatusLabelKey(headline)) }
    }
    return { Icon: kind === 'command' ? Play : SquareTerminal, className: undefined, text: undefined }
  }
  // Checked before the signal, because stopping a terminal can itself end it by one: with SIGTERM
  // and `stopped` set, the text is 'Stopped'.
  if (stopped) return { Icon: CircleStop, className: styles.muted, text: t('terminal.exit.stopped') }
  const failed = { Icon: CircleX, className: styles.danger }
  // A signal outranks the code: exit code 3 with SIGTERM reads 'Ended by SIGTERM'.
  if (exitSignal !== null) return { ...failed, text: t('terminal.exit.signal', { signal: exitSignal }) }
  // A missing code is shown as -1. The success check below compares the raw code, so null counts
  // as a failure, and only 0 as success.
  const text = t('terminal.exit.code', { code: exitCode ?? -1 })
  return exitCode === 0 ? { Icon: CircleCheck, className: styles.success, text } : { ...failed, text }
}

interface TerminalStatusIconProps {
  record: ListedTerminal
  size?: number
  className?: string
  /** The status stands beside the icon as text, so screen readers skip the icon. */
  decorative?: boolean
}

export function TerminalStatusIcon({ record, size = 16, className, decorative = false }: TerminalStatusIconProps) {
  const { Icon, className: tone, text } = terminalExitStatus(record, useTranslation())
  // The icon is announced only if it has a text that isn't already beside it; otherwise it is
  // hidden from screen readers.
  const meaning = text !== undefined && !decorative ? { role: 'img', 'aria-label': text } : { 'aria-hidden': true }
  return <Icon {...meaning} size={size} className={mergeClassNames(tone, className)} />
}

export function terminalRowModel(terminal: ListedTerminal, t: Translator): ResourceRowModel {
  const { createdAt, exited, exitedAt, foreground, programStatus, shell, worktreePath } = terminal
  const name = terminalName(terminal)
  // An empty or missing path passes straight through, which also leaves the worktree and path rows
  // out of the tooltip.
  const folder = worktreePath && baseName(worktreePath)
  const time = (at: string) => formatDate(Date.parse(at), 'medium+short', t.locale)
  // Emphasis marks a program that waits for the person. It needs a terminal that still runs, so a
  // 'blocked' headline on an ended one has no effect.
  return {
    tone: 'terminal',
    icon: <TerminalStatusIcon record={terminal} size={15} />,
    name,
    meta: folder,
    emphasis: !exited && !isAgentTerminal(terminal) && programStatus.headline?.state === 'blocked',
    tip: {
      title: name,
      rows: [
        !exited && foreground ? { label: t('taskDetail.tip.program'), value: foreground } : null,
        {
          label: t('taskDetail.tip.status'),
          value: terminalExitStatus(terminal, t).text ?? t('taskDetail.tip.running'),
        },
        { label: t('taskDetail.tip.started'), value: time(createdAt) },
        exited && exitedAt ? { label: t('taskDetail.tip.ended'), value: time(exitedAt) } : null,
        folder ? { label: t('taskDetail.tip.worktree'), value: folder } : null,
        shell ? { label: t('taskDetail.tip.shell'), value: shell } : null,
        worktreePath ? { label: t('taskDetail.tip.path'), value: worktreePath } : null,
      ],
    },
  }
}

export interface FolderPlacementStatus {
  /**
   * Absent when there is nothing to tell: the placement is unknown, or is neither 'inside' nor
   * 'outside'.
   */
  folder?: { leftWorktree: boolean; label: string }
  /** The agent doesn't report its activity. */
  silent: boolean
}

interface FolderPlacementOptions {
  /** The agent's program reports its folder. */
  folderReported: boolean
  /** The program reports its activity by itself, so silent hooks don't matter. */
  programReporting: boolean
}

/** The folder in which an agent in a terminal works, when it isn't the one that it was started in. */
export function terminalFolderPlacement(
  session: SessionRecord,
  t: Translator,
  { folderReported, programReporting }: FolderPlacementOptions,
): FolderPlacementStatus {
  const { activityUnconfirmed = false, folderPlacement, worktreePath } = session
  // Without a program that reports its folder, the recorded placement is ignored.
  const placement = folderReported ? folderPlacement : undefined
  const silent = activityUnconfirmed && !programReporting
  // A placement such as 'root' ends here, but `silent` is still returned, since it doesn't depend
  // on the folder.
  if (placement !== 'inside' && placement !== 'outside') return { silent }
  // Being outside counts as leaving only for a session whose home is a worktree with a known path.
  // A session of the task's own folder that is 'outside' gets the 'elsewhere' label and
  // `leftWorktree: false`.
  const leftWorktree = placement === 'outside' && homeKindOf(session) === 'worktree' && worktreePath !== ''
  const label = leftWorktree
    ? t('chat.terminalMode.statusBar.folderOutsideWorktreeSr')
    : placement === 'inside'
      ? t('chat.terminalMode.statusBar.folderInSubfolderSr')
      : t('chat.terminalMode.statusBar.folderElsewhereSr')
  return { folder: { leftWorktree, label }, silent }
}
