/*
 * Draws one row of the rail: a button with icon, label and repository name, a tooltip around it
 * and an optional action beside it. Whether the row has an `item` steers most of this. Rows with
 * one show its state and a card with details; rows without one add something or lead to the
 * archived sessions, and take their wording from the translations. Opening, keeping and the action
 * are all callbacks, so the row holds no state.
 */
import { Archive, Plus } from 'lucide-react'
import type { CSSProperties, MouseEvent, ReactElement, ReactNode } from 'react'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreviewHoverCard } from '#ui/session/previews/preview-hover-card.tsx'
import { useHeldLink } from '#ui/session/previews/use-held-link.ts'
import { attachCopyShortcut } from '#ui/work/menus/copying/copy-targets.ts'
import { HeldItemTip } from '#ui/session/tips/item-tip.tsx'
import { ResourceIcon, ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { TerminalStatusIcon } from '#ui/work/rows/terminal-rows.tsx'
import type { RailRow } from './rail-sections.ts'
import { SessionStatusDot } from './session-status-dot.tsx'
import styles from './rail.module.css'

/**
 * The label is used as the button's title and, joined with the row's own label, as its accessible
 * name, so that equal actions on different rows can be told apart.
 */
export interface RailRowAction {
  label: string
  icon: ReactNode
  destructive?: boolean
  disabled?: boolean
  onSelect: () => void
}

interface RailRowViewProps {
  row: RailRow
  style: CSSProperties
  /**
   * Marks the row as current, for the eye and for assistive technology; `isShown` only sets a data
   * attribute for styling or lookup.
   */
  isActive: boolean
  isShown: boolean
  /**
   * Puts the row's main button in the tab order. The action button is left out of it in either
   * case, so tabbing doesn't stop at both.
   */
  isTabStop: boolean
  action: RailRowAction | undefined
  /**
   * A double click also fires the click handler first, twice, so `onOpen` has to bear being called
   * again before `onKeep` follows.
   */
  onOpen: (event: MouseEvent<HTMLElement>) => void
  /** The tab that was opened by the row is there to stay. */
  onKeep: () => void
}

/** A row that adds something has nothing to copy. The rail's menu is still about the row that had the focus before. */
const copyNothing = (row: HTMLElement | null) => (row ? attachCopyShortcut(row, () => undefined) : undefined)

export function RailRowView(props: RailRowViewProps) {
  const { row, style, isActive, isShown, isTabStop, action, onOpen, onKeep } = props
  // Worked out once, because the tooltip, the visible text and the action's accessible name have
  // to agree.
  const label = useRowLabel(row)
  return (
    <div
      ref={row.item ? undefined : copyNothing}
      data-rail-row={row.key}
      data-shown={isShown || undefined}
      className={mergeClassNames(styles.row, isActive && styles.active, !row.item && styles.add)}
      style={style}
    >
      <RowTooltip row={row} label={label}>
        <button
          type="button"
          tabIndex={isTabStop ? 0 : -1}
          aria-current={isActive || undefined}
          className={styles.open}
          onClick={onOpen}
          onDoubleClick={onKeep}
        >
          <span className={styles.icon}>
            <RailRowIcon row={row} />
          </span>
          <span className={mergeClassNames(styles.label, row.waiting && styles.waiting)}>{label}</span>
          {row.repoName && <span className={styles.repo}>{row.repoName}</span>}
        </button>
      </RowTooltip>
      {action && (
        <Button
          variant="ghost"
          size="xs"
          iconOnly
          tabIndex={-1}
          title={action.label}
          aria-label={`${action.label}, ${label}`}
          disabled={action.disabled}
          className={mergeClassNames(styles.action, action.destructive && styles.destructive)}
          onClick={action.onSelect}
        >
          {action.icon}
        </Button>
      )}
    </div>
  )
}

/** What a task holds has more to tell than its name. */
function RowTooltip({ row: { item }, label, children }: { row: RailRow; label: string; children: ReactElement }) {
  // Called before the checks on `item`, since a hook can't sit behind a return; it therefore has
  // to accept a row without an item.
  const link = useHeldLink(item)
  // There is nothing more to tell than the label, so the tooltip measures the label element and is
  // there for text that is cut off.
  if (!item) {
    return (
      <TruncationTooltip content={label} measureSelector={`.${styles.label}`}>
        {children}
      </TruncationTooltip>
    )
  }
  // A link that can be previewed takes precedence over the general tip about the item.
  if (link) {
    return (
      <PreviewHoverCard link={link} side="right">
        {children}
      </PreviewHoverCard>
    )
  }
  return (
    <Tooltip>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent side="right" size="card">
        <HeldItemTip item={item} />
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * `detail` is the count in the label for archived sessions; a row without one counts as 0.
 */
function useRowLabel({ kind, label, detail = 0 }: RailRow): string {
  const t = useTranslation()
  switch (kind) {
    case 'new-session':
      return t('taskDetail.session.new')
    case 'archived-sessions':
      return t('taskDetail.rail.archivedSessions', { count: detail })
    case 'new-terminal':
      return t('taskDetail.rail.newTerminal')
    case 'add-resource':
      return t('taskDetail.rail.addResource')
    // Rows for items bring their own finished label, while the fixed rows above are translated
    // here and ignore `label`.
    default:
      return label
  }
}

export function RailRowIcon({ row: { kind, item } }: { row: RailRow }) {
  // Of the rows without an item, only the archived sessions get their own icon; the others share
  // the plus sign.
  if (!item) {
    const Icon = kind === 'archived-sessions' ? Archive : Plus
    return <Icon aria-hidden size={15} />
  }
  // An item is told apart by which property it has, not by a kind field. The checks narrow the
  // type step by step, so that only the item with `branchPr` is left for the last line.
  if ('session' in item) return <SessionStatusDot session={item.session} />
  if ('terminal' in item) return <TerminalStatusIcon record={item.terminal} size={15} />
  if ('resource' in item) return <ResourceIcon resource={item.resource} size={16} />
  return <ResourceKindIcon kind="pr" token={pullRequestStatus(item.branchPr)} size={15} />
}
