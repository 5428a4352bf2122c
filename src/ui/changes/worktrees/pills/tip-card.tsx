/*
 * Renders the pieces that worktree tips are built from. TipCard lays out an icon, a title and
 * optional details, and ChipTip hangs such a card on the chip it wraps. TipLine takes a sentence
 * as a function plus the nodes for its named slots, so RefName or BranchPhrase can stand inside
 * translated text without the sentence being cut into pieces.
 */
import type { ReactElement, ReactNode } from 'react'
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { LineDelta, hasLineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './pills.module.css'

export interface TipCardProps {
  icon: IconComponent
  /**
   * Doubles as the class name looked up in the CSS module, so a new tone needs a class of that
   * name there.
   */
  tone?: 'success' | 'warning' | 'danger' | 'muted'
  title: string
  /** What to do about it. */
  note?: string | undefined
  children?: ReactNode
}

export const TipCard = ({ icon: Icon, tone = 'muted', title, note, children }: TipCardProps) => (
  <div className={styles.card}>
    <h4>
      <Icon aria-hidden className={iconClass(undefined, styles[tone])} />
      {title}
    </h4>
    {note && <p className={styles.note}>{note}</p>}
    {children}
  </div>
)

/** Opens a card from the chip that it explains, by pointer and by key. */
export const ChipTip = ({ card, children }: { card: ReactNode; children: ReactElement }) => (
  <HoverCard>
    <HoverCardTrigger>{children}</HoverCardTrigger>
    <HoverCardContent>{card}</HoverCardContent>
  </HoverCard>
)

interface TipLineProps {
  /**
   * Builds the sentence from the slot names it is handed, which must match the keys of names.
   */
  text: (names: Record<string, string>) => string
  names: Readonly<Record<string, ReactNode>>
}

/** A sentence in which branches and commits are set as code. */
export const TipLine = ({ text, names }: TipLineProps) => (
  <p>
    <TextWithSlots text={text} names={names} />
  </p>
)

export const RefName = ({ children }: { children: string }) => <code className={styles.ref}>{children}</code>

/** A branch by its name, or as the one at hand. */
export function BranchPhrase({ branch, leading = false }: { branch: string | null; leading?: boolean }) {
  // Only null means that there is no name to show; any string is set as code.
  const t = useTranslation()
  if (branch !== null) return <RefName>{branch}</RefName>
  return t(leading ? 'dashboard.preview.worktree.tipThisBranchLeading' : 'dashboard.preview.worktree.tipThisBranch')
}

interface DeltaLineProps {
  text?: string | undefined
  additions: number
  deletions: number
}

export function DeltaLine({ text, additions, deletions }: DeltaLineProps) {
  // Either part is enough to keep the line: a text with no changed lines still shows, and so does
  // a delta without text.
  if (!text && !hasLineDelta(additions, deletions)) return null
  return (
    <p className={mergeClassNames(styles.delta)}>
      {text}
      <LineDelta additions={additions} deletions={deletions} />
    </p>
  )
}
