/*
 * Draws the heading of a group, with a toggle that carries name and count, a hint for some inbox
 * groups and room for actions, among them the buttons defined here for clean-up and for opening a
 * group. The heading keeps no state: folding and actions go out through callbacks. After drawing,
 * and whenever its size changes, it measures its name and marks itself with attributes for the
 * extras to be shed. All controls take a tab index from outside, so that a list can keep headings
 * out of the tab order.
 */
import { BrushCleaning, ChevronRight, Columns3, Info } from 'lucide-react'
import { useLayoutEffect, useRef, type ReactNode, type RefObject } from 'react'
import type { TaskBucket } from '#common/attention/task-rows.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TaskListGrouping } from '../model/grouping/task-sections.ts'
import type { OpenPlan } from '../page/open-items.ts'
import styles from './group-header.module.css'
import { rowFocusAttribute } from '#ui/shell/panels/keyboard-lease.ts'

interface GroupHeaderProps {
  groupKey: string
  /** Null outside of the lists of tasks. */
  groupBy: TaskListGrouping | null
  label: string
  count: number
  collapsed: boolean
  onToggle: () => void
  isTabStop?: boolean
  /** What can be done with the group as a whole. */
  children?: ReactNode
}

/** The heading of a group in a list, or of a column. */
export function GroupHeader(props: GroupHeaderProps) {
  const { groupKey, groupBy, label, count, collapsed, onToggle, isTabStop = true, children } = props
  const header = useRef<HTMLDivElement>(null)
  // A new label or count has to be measured again, even if the heading's size stays the same. The
  // NUL keeps the two apart: `Q1` with 2 and `Q` with 12 would otherwise give the same string.
  useShedHeaderExtras(header, `${label}\0${count}`)
  // With -1 the controls can still be clicked and focused by code; only the Tab key passes them
  // by.
  const tabIndex = isTabStop ? undefined : -1
  return (
    <div
      ref={header}
      data-group-heading={groupKey}
      data-own={groupBy === 'groups' || groupBy === null ? '' : undefined}
      className={styles.header}
    >
      <button
        type="button"
        aria-expanded={!collapsed}
        tabIndex={tabIndex}
        {...{ [rowFocusAttribute]: '' }}
        className={styles.toggle}
        onClick={onToggle}
      >
        <ChevronRight aria-hidden className={iconClass('sm')} />
        <span data-group-name="" className={styles.name}>
          {label}
        </span>
        <span className={styles.count}>{count}</span>
      </button>
      <GroupHint groupKey={groupKey} groupBy={groupBy} label={label} tabIndex={tabIndex} />
      {children && <span className={styles.actions}>{children}</span>}
    </div>
  )
}

/**
 * Maps a bucket to its message, such as `done` to `dashboard.groupHint.done`. `satisfies` lets the
 * compiler refuse a name that is no bucket. A key that isn't listed gives undefined, and so no
 * hint.
 */
const inboxHints: Partial<Record<string, PlainMessageKey>> = Object.fromEntries(
  (
    [
      'needs-attention',
      'unread',
      'running',
      'important',
      'not-started',
      'recent',
      'earlier',
      'on-hold',
      'later',
      'done',
    ] satisfies TaskBucket[]
  ).map((bucket) => [bucket, `dashboard.groupHint.${bucket}`]),
)

interface GroupHintProps extends Pick<GroupHeaderProps, 'groupKey' | 'groupBy' | 'label'> {
  tabIndex: number | undefined
}

/** Says which tasks stand in a group, where its name leaves that open. */
function GroupHint({ groupKey, groupBy, label, tabIndex }: GroupHintProps) {
  const t = useTranslation()
  // Keys of other groupings may read like a bucket, so they are looked up for the inbox alone.
  const hint = groupBy === 'inbox' && inboxHints[groupKey]
  if (!hint) return null
  return (
    <OptionalTooltip content={t(hint)}>
      <Button
        variant="ghost"
        size="xs"
        iconOnly
        tabIndex={tabIndex}
        aria-label={t('dashboard.group.hintLabel', { label })}
        className={styles.hint}
      >
        <Info aria-hidden />
      </Button>
    </OptionalTooltip>
  )
}

interface CleanupStartButtonProps {
  section: string
  tabIndex: number | undefined
  onStart: () => void
}

export function CleanupStartButton({ section, tabIndex, onStart }: CleanupStartButtonProps) {
  const t = useTranslation()
  // Both forms of the button share action, tab index and mark. `as const` keeps `xs` and `ghost`
  // as literal types; as plain strings they wouldn't fit the props.
  const shared = { 'data-cleanup-start': '', size: 'xs', variant: 'ghost', tabIndex, onClick: onStart } as const
  // Names the section, since several headings can each have such a button and would sound alike to
  // a screen reader.
  const name = t('dashboard.cleanup.startNamed', { section })
  return (
    <>
      <Button {...shared} aria-label={name} className={styles.cleanupText}>
        {t('dashboard.cleanup.start')}
      </Button>
      <IconButton {...shared} label={name} className={styles.cleanupIcon}>
        <BrushCleaning aria-hidden />
      </IconButton>
    </>
  )
}

interface OpenGroupButtonProps {
  plan: OpenPlan
  sectionCount: number
  tabIndex: number | undefined
  onOpen: () => void
}

/** Shows the tasks of a group beside the list, and says how many that will be. */
export function OpenGroupButton({ plan, sectionCount, tabIndex, onOpen }: OpenGroupButtonProps) {
  const t = useTranslation()
  const { candidates, toOpen } = plan
  // With 9 candidates of which 4 can be opened, it says 4 of 9. If all can be, it gives their
  // number. With 0 candidates `||` falls through to the size of the section.
  const label =
    toOpen.length < candidates
      ? t('dashboard.openGroup.buttonCapped', { opened: toOpen.length, total: candidates })
      : t('dashboard.openGroup.button', { count: candidates || sectionCount })
  return (
    <IconButton size="xs" label={label} tabIndex={tabIndex} onClick={onOpen}>
      <Columns3 aria-hidden />
    </IconButton>
  )
}

/** What a heading can do without, in the order in which it goes. */
const shedAttributes = ['data-shed-hint', 'data-shed-select']
/**
 * A name this wide may stay cut off; below it, extras go first.
 */
const leastNamePx = 48

/** Takes the extras of a heading away, one after another, until its name can be read. */
function useShedHeaderExtras(header: RefObject<HTMLElement | null>, change: string): void {
  // Measures before the browser paints, so that extras don't show for a moment and then vanish.
  useLayoutEffect(() => {
    const element = header.current
    const name = element?.querySelector<HTMLElement>('[data-group-name]')
    if (!element || !name) return
    const shed = () => {
      // Starts from the full heading each time; without this an extra once shed wouldn't return
      // when there is room again.
      for (const attribute of shedAttributes) element.removeAttribute(attribute)
      for (const attribute of shedAttributes) {
        // Measured anew in each round, after the last attribute has taken effect. A cut name of 40
        // px sheds the hint; if that gives it 52 px, the next extra stays although the name is
        // still cut.
        if (name.scrollWidth <= name.clientWidth || name.clientWidth >= leastNamePx) return
        element.setAttribute(attribute, '')
      }
    }
    shed()
    const observer = new ResizeObserver(shed)
    observer.observe(element)
    return () => observer.disconnect()
  }, [header, change])
}
