/*
 * Draws the rows of the to-do list: one for an issue or pull request, one for a conversation
 * without a task. Both fill the same body, so title, time, status and repository line up whatever
 * the row stands for. A row holds no state; clicks and menu entries go to handlers from the list,
 * together with the item or the id of its task. An item's row also has a context menu with the
 * same actions as its button and more. Both rows are memoised, so they draw again when a prop
 * changes and not with every render of the list.
 */
import { Loader, MessageSquare, MessagesSquare, PanelTop, Play } from 'lucide-react'
import { memo, type MouseEvent, type ReactNode } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import type { DashboardItem } from '#ui/work/items/items.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import type { ItemAction } from '#ui/work/items/item-action.ts'
import { SectionedContextMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { entriesOf, type MenuSection } from '#ui/work/menus/menu-section.ts'
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { linkActionSections } from '#ui/work/menus/sections/link-sections.ts'
import { PersonAvatar } from '#ui/providers/previews/person-avatar.tsx'
import { reviewLabels } from '#ui/providers/previews/preview-parts.tsx'
import { attentionOfItem, roleOfItem, type ItemRole } from '../items/item-facts.ts'
import { itemStatusText, roleLabels } from '../items/item-sections.ts'
import { addressOfItem, type ResumableSessionItem, type SessionItem } from '../items/todo-item.ts'
import { rowFocusAttribute } from '#ui/shell/panels/keyboard-lease.ts'
import { RowMeta, RowTime, RowTitle, type TitleWeight } from '../lists/rows/row-parts.tsx'
import rowStyles from '../lists/rows/rows.module.css'
import { StageGlyph } from '#ui/tasks/stages/stage-glyph.tsx'
import { ReviewerAvatarStack } from './reviewer-stack.tsx'
import styles from './todo.module.css'

interface TodoRowFactsProps {
  /** How far the item's task is. */
  live: ReactNode
  /**
   * An empty string leaves the status out.
   */
  status: string
  repo: string | null
  /** What its reviewers say, or how it concerns the person. */
  verdict: ReactNode
}

/** Short of room the repository goes first, and then the state. The style sheet decides that by the list's width. */
const TodoRowFacts = ({ live, status, repo, verdict }: TodoRowFactsProps) => (
  <span className={rowStyles.meta}>
    <span className={rowStyles.about}>
      {live}
      {status && <span className={mergeClassNames(rowStyles.status, styles.status)}>{status}</span>}
      {repo && <RowMeta className={rowStyles.repo}>{repo}</RowMeta>}
    </span>
    {verdict}
  </span>
)

/**
 * The facts of the second line are part of these props, so the body can pass them on untouched.
 */
interface TodoRowBodyProps extends TodoRowFactsProps {
  title: string
  weight: TitleWeight
  /**
   * An empty string leaves the time out.
   */
  updatedAt: string
  /** Where it comes from, and its number there. */
  sourceChip: ReactNode
  people: ReactNode
}

const TodoRowBody = ({ title, weight, updatedAt, sourceChip, people, ...facts }: TodoRowBodyProps) => (
  <>
    <span className={rowStyles.first}>
      <span className={rowStyles.name}>
        {sourceChip}
        <RowTitle weight={weight}>{title}</RowTitle>
      </span>
      {people}
      {updatedAt && <RowTime at={updatedAt} />}
    </span>
    <TodoRowFacts {...facts} />
  </>
)

/** What a list does with its rows. */
export interface TodoRowHandlers {
  /**
   * Gets the mouse event too, so that the list can tell a plain click from one with a modifier
   * key.
   */
  onSelect: (item: DashboardItem, event: MouseEvent) => void
  onRun: (item: DashboardItem, action: ItemAction) => void
  /** Opens the form for a new task, with the item in it. */
  onCompose: (item: DashboardItem) => void
  /**
   * Takes the id of the task, not the item, as the task is what gets opened.
   */
  onOpenTask: (taskId: string) => void
}

interface TodoRowProps {
  item: DashboardItem
  /** The task that works on it. */
  task: DashboardTaskRow | undefined
  /** From the one that the item most likely needs. */
  actions: readonly ItemAction[]
  /**
   * For one tab stop per list: a row without it can still be focused by code, but Tab passes it
   * by.
   */
  isTabStop: boolean
  /**
   * The item itself is open. It marks the row just as an open task does, but it alone sets the
   * pressed state of the button.
   */
  isOpen: boolean
  /** The item's task is open beside the list. */
  isTaskOpen: boolean
  /** The item's task is being launched. */
  isStarting: boolean
  /** Off where the heading above says it. */
  showsRole: boolean
  /**
   * Should stay the same object from one render of the list to the next. A new one each time would
   * defeat the memo on the row.
   */
  handlers: TodoRowHandlers
}

export const TodoRow = memo(function TodoRow(props: TodoRowProps) {
  const { item, task, actions, isTabStop, isOpen, isTaskOpen, isStarting, showsRole, handlers } = props
  const t = useTranslation()
  // Undefined leaves the buttons in the natural tab order, and -1 takes them out. The link and the
  // action button share the value, so a row enters or leaves the order as a whole.
  const tabIndex = isTabStop ? undefined : -1
  // The first action is the one offered as a button; the menu has them all. An empty list gives
  // undefined, and a row without a task then has no button.
  const [usual] = actions
  const action = { size: 'xs', tabIndex } as const
  // The action button stands beside the link button, not in it, because HTML allows no button
  // inside another. With a task at work on the item it opens that task; otherwise it runs the
  // usual action and shows a spinner while the launch is under way. `data-open` is either an empty
  // attribute or absent, which is what a style sheet can select by.
  return (
    <SectionedContextMenu sections={menuOf(t, props)}>
      {() => (
        <div data-open={isOpen || isTaskOpen ? '' : undefined} className={rowStyles.row}>
          <span className={rowStyles.mark}>
            <ResourceKindIcon kind={item.kind} token={item.statusToken} category={item.statusCategory} />
          </span>
          <div className={rowStyles.body}>
            <button
              type="button"
              {...{ [rowFocusAttribute]: '' }}
              tabIndex={tabIndex}
              aria-pressed={isOpen}
              className={rowStyles.link}
              onClick={(event) => handlers.onSelect(item, event)}
            >
              <TodoRowBody
                title={item.title}
                weight="normal"
                updatedAt={item.updatedAt}
                sourceChip={
                  <span className={styles.source}>
                    <ProviderMark providerId={item.provider} size={12} />
                    {item.ref}
                  </span>
                }
                people={<ItemPeople item={item} />}
                live={task && <TaskState row={task} />}
                status={itemStatusText(t, item.statusToken)}
                repo={item.repo}
                verdict={<ItemVerdict item={item} showsRole={showsRole} />}
              />
            </button>
            <span className={rowStyles.actions}>
              {task ? (
                <IconButton
                  {...action}
                  label={t('dashboard.todo.openTask', { name: task.title })}
                  onClick={() => handlers.onOpenTask(task.id)}
                >
                  <PanelTop aria-hidden />
                </IconButton>
              ) : (
                usual && (
                  <IconButton
                    {...action}
                    label={t('dashboard.todo.run', { action: usual.title, ref: item.ref })}
                    disabled={isStarting}
                    onClick={() => handlers.onRun(item, usual)}
                  >
                    {isStarting ? <Loader aria-hidden className={spinning} /> : <Play aria-hidden />}
                  </IconButton>
                )
              )}
            </span>
          </div>
        </div>
      )}
    </SectionedContextMenu>
  )
})

/**
 * Builds the menu from the same props as the row: opening the task, running or composing, and the
 * actions for the item's address. Starting a task disables the run entries but leaves composing
 * available. `entriesOf` gets an undefined entry when there is no task.
 */
function menuOf(t: Translator, { item, task, actions, isStarting, handlers }: TodoRowProps): MenuSection[] {
  const { kind, title, ref, provider } = item
  const url = addressOfItem(item)
  // A pull request is identified by its number as text, an issue by its own identifier. An empty
  // identifier becomes null, so that it isn't taken for a real one.
  const identifier = item.kind === 'pr' ? String(item.pr.pullRequest.number) : item.issue.issue.identifier || null
  // Issues have no head branch, and an empty one counts as none; both give null.
  const headBranch = (item.kind === 'pr' && item.pr.pullRequest.headBranch) || null
  // What the shared link actions need to know about the item. It is marked as unbound and carries
  // no task, even if the row has one.
  const target = { kind: 'unbound', url, linkKind: kind, title, identifier, headBranch, provider } as const
  return [
    {
      id: 'todo-open',
      items: entriesOf(
        task && {
          id: 'open-task-page',
          type: 'action',
          label: t('dashboard.preview.openTaskPage'),
          icon: PanelTop,
          handsOffFocus: true,
          onSelect: () => handlers.onOpenTask(task.id),
        },
      ),
    },
    {
      id: 'todo-run',
      items: entriesOf(
        ...actions.map(
          (action) =>
            ({
              id: `run:${action.id}`,
              type: 'action',
              label: t('dashboard.todo.run', { action: action.title, ref }),
              icon: Play,
              disabled: isStarting,
              // Passes the action of this entry, whereas the button in the row always runs the
              // first.
              onSelect: () => handlers.onRun(item, action),
            }) as const,
        ),
        {
          id: 'compose',
          type: 'action',
          label: t('dashboard.todo.compose'),
          icon: MessageSquare,
          handsOffFocus: true,
          onSelect: () => handlers.onCompose(item),
        },
      ),
    },
    ...(url ? linkActionSections(t, target, { onOpenUrl: openExternalAddress }, true) : []),
  ]
}

/**
 * The people of an item: those who review the person's own pull request, or else who has made the item or works on it.
 */
function ItemPeople({ item }: { item: DashboardItem }) {
  // An issue falls back to an empty object, so it has no reviewers and goes on to the avatar
  // below.
  const { authoredByMe, reviewers = [] } = item.kind === 'pr' ? item.pr.pullRequest : {}
  // Reviewers are shown just on the person's own pull requests, and just when there are some.
  // Otherwise the row shows the item's avatar, if it has one.
  if (authoredByMe && reviewers.length > 0) return <ReviewerAvatarStack entries={reviewers} />
  return item.avatar && <PersonAvatar person={item.avatar} className={styles.avatar} />
}

/** What the reviewers say; without them, how the item concerns the person. */
function ItemVerdict({ item, showsRole }: { item: DashboardItem; showsRole: boolean }) {
  const t = useTranslation()
  const attention = attentionOfItem(item)
  // False where the heading says the role already, so that it isn't repeated in each row.
  const role = showsRole && roleOfItem(item)
  // Past this line at least one of the two is set. The cast of `role` below relies on that: it is
  // used just when there is no attention.
  if (!attention && !role) return null
  // Ready to merge is good news and gets no warning tone. Other kinds of attention do; a mere role
  // gets neither a tone nor a dot.
  const isReady = attention === 'ready-to-merge'
  return (
    <span data-tone={isReady ? undefined : attention ? 'warning' : undefined} className={rowStyles.fact}>
      {attention && <span aria-hidden className={rowStyles.factDot} />}
      <span className={rowStyles.factText}>
        {t(attention ? reviewLabels[attention] : roleLabels[role as ItemRole])}
      </span>
    </span>
  )
}

/** How far the task of an item is, and what its agents do. */
function TaskState({ row: { sessions, stage } }: { row: DashboardTaskRow }) {
  const t = useTranslation()
  // A task can have several sessions, but the row has room for one dot.
  const dots = sessions.map(sessionStatusDot)
  // Takes the first session whose dot has a tone. If the tones are null, null and `x`, the third
  // is shown; if all are null, or there are no sessions, there is no dot.
  const lit = dots.find(({ tone }) => tone !== null)
  // An archived task is told by its text alone: it has no stage glyph, and its label comes from
  // another message than those of the stages.
  return (
    <span className={styles.task}>
      {lit && <StatusDot aria-hidden size="sm" {...lit} />}
      {stage !== 'archived' && <StageGlyph stage={stage} />}
      {stage === 'archived' ? t('taskDetail.phone.bucket.archived') : t(`approvals.stage.${stage}`)}
    </span>
  )
}

interface LooseRowProps {
  /**
   * A running session and one that can be resumed share the row, but just the first has a state to
   * show.
   */
  item: SessionItem | ResumableSessionItem
  isTabStop: boolean
  onOpen: (item: SessionItem | ResumableSessionItem) => void
}

/** A conversation that belongs to no task. */
export const LooseRow = memo(function LooseRow({ item, isTabStop, onOpen }: LooseRowProps) {
  const t = useTranslation()
  // The state's label depends on the time, so the row takes the current one from a hook and not
  // from a prop.
  const now = useNow()
  // A conversation that can merely be resumed has no dot. It gets a plain icon in its place, and
  // its empty status leaves that part of the row out.
  const dot = item.kind === 'session' ? sessionStatusDot(item.session) : null
  return (
    <div className={rowStyles.row}>
      <span className={rowStyles.mark}>
        {dot ? (
          <StatusDot aria-hidden size="sm" {...dot} />
        ) : (
          <MessagesSquare aria-hidden className={iconClass('sm')} />
        )}
      </span>
      <div className={rowStyles.body}>
        <button
          type="button"
          {...{ [rowFocusAttribute]: '' }}
          tabIndex={isTabStop ? undefined : -1}
          className={rowStyles.link}
          onClick={() => onOpen(item)}
        >
          <TodoRowBody
            title={item.title}
            weight="normal"
            updatedAt={item.updatedAt}
            sourceChip={null}
            people={null}
            live={null}
            status={item.kind === 'session' ? agentStateLabel(t, item.session, now) : ''}
            repo={item.folder}
            verdict={null}
          />
        </button>
      </div>
    </div>
  )
})
