/*
 * Draws the list of a task's comments: a header with tools, then groups of rows, each row with a
 * card that unfolds below it. The comments come from useTaskComments and pass through
 * groupComments together with the view options. One set of threads serves all rows for resolving,
 * reopening and the cards. Opening a row runs locateComment, which chooses between the caller's
 * handler, the task's note and a file preview. Whether a card is open is kept outside of the row,
 * under keys made from the comment's id.
 */
import { Check, ChevronDown, ChevronRight, RotateCcw, Settings2 } from 'lucide-react'
import { useCallback, useMemo, type KeyboardEvent, type ReactNode } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { moveFocusByArrow } from '#ui/components/primitives/layers/focusable.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import type { CommentHome } from '#ui/work/git/comment-home.ts'
import { useNoteLabels } from '#ui/session/transcript/requests/reviews/use-note-labels.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTaskComments } from '../comments/comment-homes.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { commentStatus, latestActivity, unreadReply } from '../comments/comment-status.ts'
import { commentGroupings, commentOrders, useCommentViewOptions } from '../comments/comment-view-options.ts'
import { setCardOpen, useCardOpen } from '../comments/open-cards.ts'
import { useKeptComments } from '../comments/use-admitted-comments.ts'
import { worktreeCommentHome } from '../comments/worktree-home.ts'
import { ReviewMenu } from '../sending/review-menu.tsx'
import { CommentCard, placeLabel } from '../thread/comment-card.tsx'
import type { CommentThreads } from '../thread/comment-threads.ts'
import { StatusIcon } from '../thread/status-icon.tsx'
import { useCommentThreads } from '../thread/use-comment-threads.ts'
import { groupComments, type CommentGroup } from './comment-groups.ts'
import { locateComment } from './comment-location.ts'
import styles from './comments-mode.module.css'
import { InlineButton } from './inline-button.tsx'
import { takeRevealed } from './reveal-in-list.ts'

interface CommentsModeProps {
  taskId: string
  /** The worktree whose sessions get what is sent from here. Undefined for a task that has none any more. */
  worktree: ChangesWorktree | undefined
  /**
   * locateComment looks up a comment's homeKey among these. With an empty list no comment is
   * "here", so onOpenComment isn't called.
   */
  worktrees: readonly ChangesWorktree[]
  /** For comments on these worktrees; others lead elsewhere by themselves. */
  onOpenComment: (item: ReviewItem) => void
  /** Closes what lies over the page; undefined for a list in the page itself. */
  closeView: (() => void) | undefined
}

/** The comments on a task's changes and notes. */
export function CommentsMode({ taskId, worktree, worktrees, onOpenComment, closeView }: CommentsModeProps) {
  const t = useTranslation()
  const showTask = useShowTask()
  const [options] = useCommentViewOptions()
  const { comments, isPending, error, retry } = useTaskComments(taskId)
  const noteLabelOf = useNoteLabels(comments)
  // Comments with an unread reply are picked out here and handed to groupComments beside the view
  // options, so the grouping can treat them apart from the rest.
  const answered = useKeptComments(comments, taskId, (item) => unreadReply(item) !== undefined)
  const groups = useMemo(
    () => groupComments(comments, options, worktrees, answered),
    [comments, options, worktrees, answered],
  )
  // Counts distinct repositories, not worktrees: two worktrees of one repository give a set of
  // size 1, and the group titles then leave out the repository's name.
  const hasSeveralRepos = new Set(worktrees.map(({ repoId }) => repoId)).size > 1
  // Counts what the groups hold, not what was loaded. With five comments of which the options
  // leave two, the header says 2.
  const count = groups.reduce((sum, { items }) => sum + items.length, 0)
  // Without a worktree the task's own id is the store key, so the threads still have a home to
  // work with. The memo keeps the object the same until the task or the worktree changes.
  const home = useMemo(
    (): CommentHome =>
      worktree
        ? worktreeCommentHome(taskId, worktree)
        : { kind: 'home', storeKey: taskId, path: '', taskId, worktreeId: '' },
    [taskId, worktree],
  )
  // `open` closes over the comments and worktrees of one render. The callback below reads
  // `current` only when it is called, so it can stay the same function and still reach the latest
  // `open`. An id that is no longer in the list does nothing.
  const openById = useLatest((id: string) => {
    const item = comments.find((comment) => comment.id === id)
    if (item) open(item)
  })
  const threads = useCommentThreads({
    home,
    closeView,
    selectLines: useCallback((id) => openById.current(id), [openById]),
    leave: doNothing,
  })

  // A comment that is gone matches no branch, so nothing happens for it here; its row unfolds the
  // card instead of calling this.
  function open(item: ReviewItem) {
    const location = locateComment(item, worktrees)
    if (location.kind === 'here') onOpenComment(item)
    else if (location.kind === 'note') {
      // The overlay is closed first, as the note is shown on the task's page, which lies below it.
      // For a list in the page itself there is nothing to close.
      closeView?.()
      showTask({ taskId, note: { noteId: location.noteId, comment: item.id }, taskPageOnly: true })
    } else if (location.kind === 'open-file') {
      // A comment without an origin session has no origin, and the key is then left out of the
      // call rather than passed as undefined.
      const { path, origin } = location
      openFilePreview({ path, line: item.startLine, ...(origin && { origin }) })
    }
  }

  // These early returns have to stay below all the hooks, which must run in the same order on each
  // render.
  if (isPending) return <LoadingStatus label={t('common.loading')} />
  // An error takes the place of the whole list, even if some comments are at hand.
  if (error) {
    return (
      <div role="alert" className={styles.empty}>
        <p>{error.message}</p>
        <Button size="xs" onClick={retry}>
          {t('changesOverlay.retry')}
        </Button>
      </div>
    )
  }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- moves the focus among the rows
    <section
      aria-label={t('changesOverlay.modeComments')}
      className={styles.mode}
      onKeyDown={(event) => {
        // Only a row's main button carries data-comment-row. Keys pressed elsewhere, such as in a
        // text field of an unfolded card, bubble up to here too and must keep their usual meaning.
        if (!(event.target instanceof HTMLElement) || !('commentRow' in event.target.dataset)) return
        moveFocusByArrow(event.currentTarget, event, 'y')
      }}
    >
      <header className={styles.header}>
        <span>{t('changesOverlay.modeCommentsCount', { count })}</span>
        <span className={styles.tools}>
          <ReviewMenu home={home} closeView={closeView} onOpenPanel={undefined} />
          <ViewMenu />
        </span>
      </header>
      {count === 0 && (
        <p className={styles.empty}>
          {t(comments.length === 0 ? 'changesOverlay.commentsEmpty' : 'changesOverlay.commentsAllResolved')}
        </p>
      )}
      {groups.map((group) => (
        <section key={group.key} className={styles.group}>
          <GroupTitle
            group={group}
            noteLabel={group.items[0] && noteLabelOf(group.items[0])}
            hasSeveralRepos={hasSeveralRepos}
          />
          <ul>
            {group.items.map((item) => (
              <CommentRow
                key={item.id}
                item={item}
                threads={threads}
                file={group.path === undefined ? (noteLabelOf(item) ?? item.path) : undefined}
                isGone={locateComment(item, worktrees).kind === 'gone'}
                onOpen={() => open(item)}
              />
            ))}
          </ul>
        </section>
      ))}
    </section>
  )
}

const doNothing = () => {}

/**
 * Needs a title for each status that a group can have; `as const` keeps the values as literal keys
 * for the translation.
 */
const statusTitles = {
  unread: 'changesOverlay.commentsSectionUnread',
  unsent: 'changesOverlay.commentsSectionUnsent',
  queued: 'changesOverlay.commentsSectionQueued',
  sent: 'changesOverlay.commentsSectionSent',
  resolved: 'changesOverlay.commentsSectionResolved',
} as const

interface GroupTitleProps {
  group: CommentGroup
  /**
   * Taken from the first comment of the group, which is enough because it is shown only for groups
   * that share one path. It replaces the path as the title.
   */
  noteLabel: string | undefined
  hasSeveralRepos: boolean
}

/**
 * A group by status gets the status as its title, and a group with neither status nor path gets
 * none. Otherwise the title is made from the path, with the branch and repository of the worktree
 * after it.
 */
function GroupTitle({ group, noteLabel, hasSeveralRepos }: GroupTitleProps): ReactNode {
  const t = useTranslation()
  const { status, path, worktree } = group
  if (status) return <h3>{t(statusTitles[status])}</h3>
  if (path === undefined) return null
  // "src/ui/a.ts" splits at 6 into the name "a.ts" and the folder "src/ui". For "a.ts" the index
  // is -1, so the slice from 0 gives the whole name, and the folder is left out.
  const split = path.lastIndexOf('/')
  // A task's branches mostly have the same name in each repository.
  const place = worktree && [worktree.branch, (hasSeveralRepos || !worktree.branch) && worktree.repoName]
  // The filter drops what is false or empty in `place`: the branch "fix" in the repository "app"
  // reads "fix · app" among several repositories and "fix" in a single one. Without a branch it
  // reads "app".
  return (
    <OptionalTooltip content={noteLabel ?? path}>
      <h3>
        <span className={styles.name}>{noteLabel ?? path.slice(split + 1)}</span>
        {!noteLabel && split > 0 && <span className={styles.folder}>{path.slice(0, split)}</span>}
        {place && <span className={styles.folder}>{place.filter(Boolean).join(' · ')}</span>}
      </h3>
    </OptionalTooltip>
  )
}

interface CommentRowProps {
  item: ReviewItem
  threads: CommentThreads
  /** Where the group doesn't say it. */
  file: string | undefined
  /**
   * The worktree was removed, so there is nowhere to go: a click on the row unfolds the card
   * instead, and a tooltip tells why.
   */
  isGone: boolean
  onOpen: () => void
}

/**
 * One comment as a line, with its card below while it is open. The main button leads to the
 * comment; the two buttons after it resolve or reopen it and fold the card.
 */
function CommentRow({ item, threads, file, isGone, onOpen }: CommentRowProps) {
  const t = useTranslation()
  const now = useNow()
  const { id, body, startLine, endLine, side, resolvedAt } = item
  // The list has its own key, so a card can be open elsewhere while its row here is folded. A
  // comment without a stored state starts folded.
  const isOpen = useCardOpen(`list:${id}`) ?? false
  // Writes both keys, as revealInList does: the row reads the one with the prefix, and the bare id
  // is the key that the views of the changes and notes use. Setting only the second would leave
  // this row as it was.
  const setOpen = (open: boolean) => {
    setCardOpen(`list:${id}`, open)
    setCardOpen(id, open)
  }
  const unread = unreadReply(item) !== undefined
  // In one line, without the marks of its markdown.
  const text = (body.split('\n', 1)[0] ?? '').replace(/\*\*|`/g, '')
  // In a group with a path the title already names the file, so only the lines are given.
  // Elsewhere the file comes first, as the label is read without the title.
  const place = file === undefined ? placeLabel(t, item) : `${file}, ${placeLabel(t, item)}`
  const status = commentStatus(item, threads.delivery.candidates)
  // The right arrow unfolds the card and the left one folds it, which is how the keyboard does
  // what the last button does for the pointer. Up and down aren't handled here and bubble to the
  // section, which moves the focus between rows.
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'ArrowRight' && event.key !== 'ArrowLeft') return
    event.preventDefault()
    setOpen(event.key === 'ArrowRight')
  }
  // `unread || undefined` leaves the attribute out for a read comment; false would be written as
  // "false", which a selector for the bare attribute would still match.
  return (
    <li className={styles.row} data-unread={unread || undefined}>
      <div className={styles.line}>
        <OptionalTooltip content={isGone ? t('changesOverlay.commentWorktreeGone') : undefined}>
          <button
            type="button"
            data-comment-row={id}
            ref={(row) => takeRevealed(id, row)}
            aria-expanded={isOpen}
            aria-label={t(unread ? 'changesOverlay.commentRowLabelUnread' : 'changesOverlay.commentRowLabel', {
              place,
              text,
            })}
            onClick={isGone ? () => setOpen(!isOpen) : onOpen}
            onKeyDown={onKeyDown}
          >
            <StatusIcon status={status} />
            <span className={styles.text}>{text}</span>
            <span className={styles.place}>
              {file === undefined ? '' : `${file.slice(file.lastIndexOf('/') + 1)} `}
              {startLine === endLine ? startLine : `${startLine}–${endLine}`}
            </span>
            <time>{formatAge(t, latestActivity(item), now, true)}</time>
          </button>
        </OptionalTooltip>
        <InlineButton
          label={t(resolvedAt === null ? 'changesOverlay.resolveComment' : 'changesOverlay.reopenComment')}
          icon={resolvedAt === null ? Check : RotateCcw}
          disabled={!threads.savedIds.has(id)}
          onClick={() => void (resolvedAt === null ? threads.writes.resolve([item]) : threads.writes.reopen([item]))}
        />
        <InlineButton
          label={t(
            isOpen
              ? 'changesOverlay.collapseComment'
              : unread
                ? 'changesOverlay.expandCommentRowUnread'
                : 'changesOverlay.expandCommentRow',
          )}
          icon={isOpen ? ChevronDown : ChevronRight}
          onClick={() => setOpen(!isOpen)}
        />
      </div>
      {isOpen && (
        <div className={styles.card}>
          <CommentCard
            threads={threads}
            item={item}
            placement={{ state: 'exact', side, startLine, endLine }}
            isGone={isGone}
          />
        </div>
      )}
    </li>
  )
}

/**
 * Each value of commentGroupings is looked up here, and each of commentOrders in the table below,
 * so a new value needs its text as well.
 */
const groupingTexts = {
  file: 'changesOverlay.commentsGroupFile',
  status: 'changesOverlay.commentsGroupStatus',
  none: 'changesOverlay.commentsGroupNone',
} as const
const orderTexts = {
  line: 'changesOverlay.commentsSortLine',
  activity: 'changesOverlay.commentsSortActivity',
} as const

/**
 * Chooses how the comments are grouped and sorted and whether resolved ones show. It takes no
 * props: it reads and changes the options through the same hook that CommentsMode reads them from.
 */
function ViewMenu() {
  const t = useTranslation()
  // `change` is given just the option that was chosen, and the others aren't repeated in the call.
  const [{ groupBy, sortBy, showResolved }, change] = useCommentViewOptions()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="xs" iconOnly aria-label={t('changesOverlay.commentsViewMenu')}>
          <Settings2 aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuLabel>{t('changesOverlay.commentsGroupBy')}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={t('changesOverlay.commentsGroupBy')} value={groupBy}>
          {commentGroupings.map((value) => (
            <DropdownMenuRadioItem key={value} value={value} onSelect={() => change({ groupBy: value })}>
              {t(groupingTexts[value])}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuLabel>{t('changesOverlay.commentsSortBy')}</DropdownMenuLabel>
        <DropdownMenuRadioGroup aria-label={t('changesOverlay.commentsSortBy')} value={sortBy}>
          {commentOrders.map((value) => (
            <DropdownMenuRadioItem key={value} value={value} onSelect={() => change({ sortBy: value })}>
              {t(orderTexts[value])}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuCheckboxItem
          checked={showResolved}
          onCheckedChange={(checked) => change({ showResolved: checked })}
        >
          {t('changesOverlay.commentsShowResolved')}
        </DropdownMenuCheckboxItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
