/*
 * Draws one worktree of the cleanup list: a checkbox or a lock, its title, badges on its state,
 * and chips for its tasks and pull requests. `WorktreeRow` splits the entry among small components
 * and gives each task chip only the sessions of that task. `baseBadges` turns the check against
 * the base into plain badge data, which `RowBadges` then renders after the upstream state. Picking
 * is held by the parent; the row only reports the id.
 */
import { ArrowDown, ArrowUp, GitMerge, Lock, TriangleAlert, type LucideIcon } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import type { BaseCheck, UpstreamState, WorktreeInventoryEntry } from '#common/git/worktree-inventory.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { baseName } from '#common/text/base-name.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Badge, StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { HoverCard, HoverCardContent, HoverCardTrigger } from '#ui/components/surfaces/hover-cards.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ItemLinkCard } from '#ui/session/previews/item-link-card.tsx'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { evidenceText } from './branches.ts'
import styles from './cleanup.module.css'
import { worktreeLockReason } from './inventory-groups.ts'

interface CleanupBadge {
  /**
   * Serves as the React key, so it must be unique among the badges of one row.
   */
  key: string
  tone: 'success' | 'warning' | 'danger'
  icon?: LucideIcon
  text: string
  /**
   * Shown as a tooltip. A badge that has it can also be reached by keyboard.
   */
  help?: string
}

/** How a worktree stands to the branch that it was made from. */
export function baseBadges(t: Translator, check: BaseCheck | null): CleanupBadge[] {
  // Without a check, or without a base to compare with, nothing is claimed about the worktree.
  if (!check?.target) return []
  const { target: base, behind, conflicts, files, unpredicted } = check
  // With nothing to catch up on, this badge stands alone and conflicts aren't looked at.
  if (behind === 0)
    return [{ key: 'base-current', tone: 'success', text: t('settings.worktrees.base.current', { base }) }]
  // The count always comes first, then what is known of a merge. Three commits behind with
  // `conflicts` true and two files gives "base-behind" with 3 and "base-conflicts" whose help
  // counts 2. A value of `conflicts` other than true adds no badge, so its absence doesn't promise
  // a clean merge.
  return [
    {
      key: 'base-behind',
      tone: 'warning',
      icon: GitMerge,
      text: t('settings.worktrees.base.behindBase', { count: behind, base }),
    },
    ...(unpredicted
      ? [
          {
            key: 'base-unpredicted',
            tone: 'warning' as const,
            text: t('settings.worktrees.base.unpredicted', { base }),
            help: unpredicted,
          },
        ]
      : []),
    ...(conflicts === true
      ? [
          {
            key: 'base-conflicts',
            tone: 'danger' as const,
            icon: TriangleAlert,
            text: t('settings.worktrees.base.conflicts', { base }),
            help: t('settings.worktrees.base.wouldConflict', { count: files.length }),
          },
        ]
      : []),
  ]
}

export interface WorktreeRowProps {
  entry: WorktreeInventoryEntry
  picked: boolean
  /**
   * Each of them gets a chip, whether or not it has a session in `sessions`.
   */
  tasks: readonly TaskSummary[]
  /** Sessions at work in the worktree. */
  sessions: readonly SessionRecord[]
  /**
   * Called for ticking and unticking alike with just the id, so the parent has to work out the new
   * state.
   */
  onPick: (worktreeId: string) => void
}

/**
 * `memo` compares props by identity. A parent that passes new `tasks` or `sessions` arrays or a
 * new `onPick` on each render loses the saving.
 */
export const WorktreeRow = memo(function WorktreeRow({ entry, picked, tasks, sessions, onPick }: WorktreeRowProps) {
  const t = useTranslation()
  const { worktreeId, branch, path, guard, upstream, baseCheck, evidence, idleDays, pullRequests } = entry
  // A reason puts the lock in the checkbox's place, so a locked worktree can't be picked from its
  // row.
  const lockReason = worktreeLockReason(t, entry)
  // Names the checkbox for screen readers. A worktree without a branch goes by its folder.
  const name = branch ?? baseName(path)
  return (
    <li className={styles.row} data-picked={picked}>
      {lockReason ? (
        <LockReason reason={lockReason} />
      ) : (
        <Checkbox
          aria-label={t('settings.repositories.selectRow', { name })}
          checked={picked}
          onCheckedChange={() => onPick(worktreeId)}
        />
      )}
      <div className={styles.words}>
        <WorktreeTitle entry={entry} />
        <RowBadges upstream={upstream} badges={baseBadges(t, baseCheck)}>
          {guard.madeByHand && !guard.isMainWorktree && <Badge size="compact">{t('taskCleanup.madeByHand')}</Badge>}
          {evidence.map((each) => (
            <Badge key={each.kind} size="compact">
              {evidenceText(t, each)}
            </Badge>
          ))}
          {idleDays !== null && idleDays > 0 && (
            <span className={styles.idle}>{t('settings.worktrees.idleFor', { count: idleDays })}</span>
          )}
        </RowBadges>
      </div>
      <div className={styles.ties}>
        {tasks.map((task) => (
          <TaskChip key={task.id} task={task} sessions={sessions.filter(({ taskId }) => taskId === task.id)} />
        ))}
        {pullRequests.map(({ url, status }) => (
          <PullRequestChip key={url} url={url} status={status} />
        ))}
      </div>
    </li>
  )
})

/**
 * Falls back in two steps: the branch, then "detached" with the short commit, then "detached"
 * alone when no commit is known.
 */
function WorktreeTitle({ entry: { branch, guard } }: { entry: WorktreeInventoryEntry }) {
  const t = useTranslation()
  const sha = guard.headSha?.slice(0, 8)
  const title = branch ?? (sha ? t('settings.worktrees.detachedAt', { sha }) : t('settings.worktrees.detached'))
  // The tooltip repeats the title because the visible one may be cut off. Without a branch, a
  // second line explains what detached means.
  const help = branch ? title : `${title}\n${t('settings.worktrees.detachedHelp')}`
  return (
    <TruncationTooltip content={help}>
      <span className={styles.title}>{title}</span>
    </TruncationTooltip>
  )
}

interface RowBadgesProps {
  upstream: UpstreamState | null
  badges: readonly CleanupBadge[]
  children: ReactNode
}

/**
 * The order is fixed: upstream, then the given badges, then the children. Only badges with `help`
 * enter the tab order, so keyboard users don't stop where there is nothing more to learn.
 */
const RowBadges = ({ upstream, badges, children }: RowBadgesProps) => (
  <div className={styles.badges}>
    {upstream && <UpstreamChip status={upstream} />}
    {badges.map(({ key, tone, icon: Icon, text, help }) => (
      <OptionalTooltip key={key} content={help}>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to its tooltip by keyboard */}
        <span data-tone={tone} tabIndex={help ? 0 : undefined} className={styles.badge}>
          {Icon && <Icon aria-hidden className={iconClass('sm')} />}
          {text}
        </span>
      </OptionalTooltip>
    ))}
    {children}
  </div>
)

function UpstreamChip({ status }: { status: UpstreamState }) {
  const t = useTranslation()
  // Only the kind "counts" has numbers to show; the other kinds become one line of text.
  if (status.kind !== 'counts') {
    // A branch without an upstream may still have a `namesake`, which is then named in the text.
    // Otherwise the message key is built from the kind, so each such kind needs a message of that
    // name.
    const namesake = status.kind === 'none' && status.namesake
    return (
      <span className={styles.badge}>
        {namesake
          ? t('worktreeTab.sync.notLinked', { upstream: namesake })
          : t(`settings.worktrees.upstream.${status.kind}`)}
      </span>
    )
  }
  // Both chips are shown even at zero, so the pair looks the same in each row.
  const { toPush, toPull } = status
  return (
    <span className={styles.counts}>
      <CountChip
        arrow={ArrowUp}
        count={toPush}
        tone="success"
        help={t('settings.worktrees.upstream.toPush', { count: toPush })}
      />
      <CountChip
        arrow={ArrowDown}
        count={toPull}
        tone="danger"
        help={t('settings.worktrees.upstream.toPull', { count: toPull })}
      />
    </span>
  )
}

interface CountChipProps {
  arrow: LucideIcon
  count: number
  /**
   * Applied only above zero; a count of 0 stays without a tone.
   */
  tone: 'success' | 'danger'
  /**
   * Used both as the tooltip and as the accessible name.
   */
  help: string
}

/**
 * With the role of an image, the span is read out by its label and not by its contents. `help`
 * must therefore carry the number itself.
 */
const CountChip = ({ arrow: Arrow, count, tone, help }: CountChipProps) => (
  <OptionalTooltip content={help}>
    {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to its tooltip by keyboard */}
    <span role="img" tabIndex={0} aria-label={help} data-tone={count > 0 ? tone : undefined} className={styles.count}>
      <Arrow aria-hidden className={iconClass('sm')} />
      {count}
    </span>
  </OptionalTooltip>
)

/**
 * The reason is the label as well as the tooltip, since the icon alone tells a screen reader
 * nothing.
 */
export const LockReason = ({ reason }: { reason: string }) => (
  <OptionalTooltip content={reason}>
    {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the way to its tooltip by keyboard */}
    <span role="img" tabIndex={0} aria-label={reason} className={styles.lock}>
      <Lock aria-hidden className={iconClass('sm')} />
    </span>
  </OptionalTooltip>
)

/**
 * Expects `sessions` to be those of this task already, as it doesn't filter them. The chip opens
 * the task, and the card that appears on hover also offers each session by itself.
 */
function TaskChip({ task, sessions }: { task: TaskSummary; sessions: readonly SessionRecord[] }) {
  const t = useTranslation()
  const now = useNow()
  const showTask = useShowTask()
  // Without an id the key is left out altogether. The click handlers call this through an arrow
  // function, since passing it directly would hand over the click event as the session id.
  const open = (sessionId?: string) => showTask({ taskId: task.id, ...(sessionId && { sessionId }) })
  // The set keeps each label once: three sessions of which two have the same label show two words.
  // Without sessions the string is empty and the chip shows only the name.
  const states = [...new Set(sessions.map((session) => agentStateLabel(t, session, now)))].join(', ')
  const when = formatRelativeTimeShort(t, Date.parse(task.updatedAt), now)
  return (
    <HoverCard>
      <HoverCardTrigger>
        <button type="button" className={styles.chip} onClick={() => open()}>
          <span className={styles.chipName}>{task.name}</span>
          {states && <small>{states}</small>}
        </button>
      </HoverCardTrigger>
      <HoverCardContent>
        <div className={styles.card}>
          <button type="button" className={styles.title} onClick={() => open()}>
            {task.name}
          </button>
          <small>{t('dashboard.preview.card.updatedAt', { when })}</small>
          {sessions.map((session) => (
            <button key={session.id} type="button" className={styles.session} onClick={() => open(session.id)}>
              <StatusDot aria-hidden size="sm" {...sessionStatusDot(session)} />
              {session.label}
              <small>{agentStateLabel(t, session, now)}</small>
            </button>
          ))}
        </div>
      </HoverCardContent>
    </HoverCard>
  )
}

function PullRequestChip({ url, status }: WorktreeInventoryEntry['pullRequests'][number]) {
  const t = useTranslation()
  // Takes the last run of digits, whatever follows it: an address ending in "/pull/12" or
  // "/pull/12/files" gives "#12". Without any digit the whole address is shown after the "#".
  const reference = `#${/(\d+)\D*$/.exec(url)?.[1] ?? url}`
  // The key is built from the status, so each status needs a message under `taskDetail.pr`.
  const state = t(`taskDetail.pr.${status}`)
  return (
    <ItemLinkCard href={url}>
      <button
        type="button"
        aria-label={`${reference}, ${state}`}
        className={styles.chip}
        onClick={() => openExternalAddress(url)}
      >
        <ResourceKindIcon kind="pr" token={status} size={12} />
        {reference} {state}
      </button>
    </ItemLinkCard>
  )
}
