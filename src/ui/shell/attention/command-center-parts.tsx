/*
 * Draws the pieces of the command center from values that were worked out elsewhere: the chips in
 * the field, the icon of a takeover, the tooltip and its section about a development instance.
 * Chips and tooltip rows share `StatusGlyph`, so a kind looks the same in both. The chips measure
 * their own row and fall back from words to numbers when it gets too narrow.
 */
import {
  CircleAlert,
  FolderGit2,
  GitBranch,
  GitCommitHorizontal,
  MessageCircleQuestionMark,
  Mic,
  Monitor,
  Server,
  Volume2,
  type LucideIcon,
} from 'lucide-react'
import { Fragment, useRef, type ReactNode } from 'react'
import type { InstanceFlags } from '#contract/desktop-channels/host-bridge.ts'
import { FitStageScope, HideFromStage, ShowFromStage, useFitStage } from '#ui/components/fit/fit-stage.tsx'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { CommandCenterChip, CommandCenterStatus, CommandCenterTipRow } from './command-center-status.ts'
import styles from './command-center.module.css'
import type { CommandCenterTakeover } from './voice-activity.ts'

const machineIcons = { monitor: Monitor, server: Server } as const

type ChipWords = Pick<CommandCenterChip, 'words' | 'count'>

/**
 * Takes chips and tooltip rows alike. The working chip has no `kind` in its status, so its caller
 * passes a bare one.
 */
function StatusGlyph({ of }: { of: CommandCenterChip | CommandCenterTipRow | { kind: 'working' } }) {
  switch (of.kind) {
    case 'attention': {
      const Icon = of.shape === 'failed' ? CircleAlert : MessageCircleQuestionMark
      return <Icon aria-hidden data-shape={of.shape} className={styles[of.shape]} />
    }
    case 'unread':
      return <StatusDot aria-hidden className={styles.unread} />
    case 'working':
      return <StatusDot aria-hidden pulse className={styles.working} />
    // What remains is 'machines' from a chip or 'machine' from a row, and both carry an icon name.
    // A new kind without `icon` would fail to compile here.
    default: {
      const Icon = machineIcons[of.icon]
      return <Icon aria-hidden />
    }
  }
}

/** A bare number is drawn by the style sheet: the button's name says it in words, and has to contain all that is text. */
const ChipText = ({ chip: { words, count }, showsWords }: { chip: ChipWords; showsWords: boolean }) => {
  const number = <span data-count={count} className={styles.words} />
  // When the bar has already dropped the words, the number is used at once and the fit stage
  // doesn't matter.
  if (!showsWords) return number
  return (
    <>
      <HideFromStage at={1}>
        <span className={styles.words}>{words}</span>
      </HideFromStage>
      <ShowFromStage at={1}>{number}</ShowFromStage>
    </>
  )
}

interface ChipsProps {
  /**
   * Only these two states have something to count. The caller has to rule out 'loading' and
   * 'quiet' first.
   */
  status: Extract<CommandCenterStatus, { state: 'waiting' | 'working' }>
  showsWords: boolean
}

/** What has no room for its words shows its number alone. */
export function CommandCenterChips({ status, showsWords }: ChipsProps) {
  const row = useRef<HTMLSpanElement>(null)
  // The row is measured as a whole and its stage is shared through the scope, so the chips change
  // to numbers together and not one by one.
  const stage = useFitStage(row, 1)
  return (
    <span ref={row} className={styles.chips}>
      <FitStageScope stage={stage}>
        {status.state === 'working' ? (
          <span data-chip="working" className={mergeClassNames(styles.chip, styles.calm)}>
            <StatusGlyph of={{ kind: 'working' }} />
            <ChipText chip={status} showsWords={showsWords} />
          </span>
        ) : (
          status.chips.map((chip) => (
            <Fragment key={chip.kind}>
              {/* Else the last word of one chip and the first of the next are one word to whoever reads the text. */}{' '}
              <span data-chip={chip.kind} className={styles.chip}>
                <StatusGlyph of={chip} />
                <ChipText chip={chip} showsWords={showsWords} />
              </span>
            </Fragment>
          ))
        )}
      </FitStageScope>
    </span>
  )
}

/**
 * The keys have to match the kinds of a takeover, since the component below looks its icon up
 * without a fallback.
 */
const takeoverIcons = {
  recording: <Mic aria-hidden className={styles.recording} />,
  transcribing: <Spinner size="sm" />,
  reading: <Volume2 aria-hidden />,
}

export const CommandCenterTakeoverIcon = ({ kind }: Pick<CommandCenterTakeover, 'kind'>) => takeoverIcons[kind]

interface TipProps {
  name: string
  /**
   * The second command is another way to the same action, and its keys are shown beside those of
   * the first.
   */
  commands: readonly [string, string?]
  /**
   * Undefined while nothing is known yet, in which case the tooltip shows neither rows nor the
   * sentence that nothing waits. An empty list does show that sentence.
   */
  rows: readonly CommandCenterTipRow[] | undefined
  /** Only in a development instance. */
  devSection: ReactNode
}

export function CommandCenterTip({ name, commands: [command, alias], rows, devSection }: TipProps) {
  const t = useTranslation()
  // A set, so two commands with the same keys show them once, which also keeps the React keys
  // below unique. The hook is called for a missing alias too, because the number of hook calls
  // must not change between renders.
  const combos = new Set([useEffectiveCombo(command), useEffectiveCombo(alias)])
  // A command without keys yields null, which must not reach `comboKeycaps`.
  combos.delete(null)
  return (
    <div className={styles.tip}>
      <p className={styles.tipTitle}>
        {name}
        {[...combos].map((combo) => (
          <span key={combo} aria-hidden>
            <Keycaps parts={comboKeycaps(combo!, { isMac: isMacPlatform(), t })} size="sm" />
          </span>
        ))}
      </p>
      {rows?.length === 0 && <p className={styles.calm}>{t('titleBar.commandCenter.none')}</p>}
      {rows && rows.length > 0 && (
        <div className={styles.tipRows}>
          {rows.map((row) => (
            <Fragment key={`${row.kind} ${row.label}`}>
              <span className={styles.chip}>
                <StatusGlyph of={row} />
                <span className={styles.words}>{row.label}</span>
              </span>
              <span className={styles.tipCount}>{row.count}</span>
            </Fragment>
          ))}
        </div>
      )}
      {devSection}
    </div>
  )
}

export function DevInstanceSection({ branch, label, worktree, commit }: NonNullable<InstanceFlags['devInstance']>) {
  const t = useTranslation()
  // A missing or empty value is returned as it is, and React draws nothing for it, so no icon
  // stands alone. The icon carries the name of the fact, as the text beside it is only the value.
  const fact = (Icon: LucideIcon, name: string, value: string | undefined, className?: string) =>
    value && (
      <p className={styles.fact}>
        <Icon role="img" aria-label={name} />
        <span className={className}>{value}</span>
      </p>
    )
  return (
    <div data-slot="dev-instance" className={styles.instance}>
      {fact(GitBranch, t('topbar.devInstance.branch'), branch ?? label)}
      {fact(FolderGit2, t('topbar.devInstance.worktree'), worktree)}
      {fact(GitCommitHorizontal, t('topbar.devInstance.commit'), commit, styles.commit)}
    </div>
  )
}
