/*
 * Draws one task of a list or a board: its status dot, a link or a name editor, and the tools
 * beside it. TaskRow chooses between plain text while the list moves and WholeRow, which works out
 * the facts and hands everything to the body of a row or a card. Dot and status text both look at
 * a pending launch first and at the leading session after that, so they tell the same story. What
 * the person does goes back to the list through the handlers, except for answers to agents, which
 * RowAnswers sends itself.
 */
import { ArchiveRestore, Bot, Ellipsis, GripVertical, PanelRight, Star } from 'lucide-react'
import { memo, use, useMemo, useRef, useState, type MouseEvent } from 'react'
import { isPreparing } from '#common/attention/task-rows.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { InlineTextEditor } from '#ui/components/inputs/inline-editable-text.tsx'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { AnswerButton } from '#ui/components/primitives/button/answer-button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AnswerHoverCard, AnswerSubject } from '#ui/session/answers/answer-hover-card.tsx'
import { askerOf, requestIdOf } from '#ui/session/answers/answer-sheet.ts'
import { usePaletteAnswers } from '#ui/session/answers/use-palette-answers.ts'
import { sessionStatusDot } from '#ui/session/status/status-dot.ts'
import { useRequestInSight } from '#ui/session/view/actions/seen.ts'
import { agentStateLabel } from '#ui/session/view/status/state-label.ts'
import { GroupSwatch } from '#ui/components/menus/menu-labels.tsx'
import { openRowMenu } from '#ui/dashboard/menus/task-list-menu.tsx'
import { dashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { SearchPlace } from '#common/task-query/search-request.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { StageGlyph } from '#ui/tasks/stages/stage-glyph.tsx'
import { AttendedRowContext } from '../navigation/attended-row.ts'
import { rowFocusAttribute } from '#ui/shell/panels/keyboard-lease.ts'
import { RowTopContext } from '../navigation/row-top.ts'
import { PlaceChip } from './place-chip.tsx'
import { RowMeta, type TitleWeight } from './row-parts.tsx'
import styles from './rows.module.css'
import { sessionTallies, type SessionTallies } from './session-tallies.ts'
import { taskFacts } from './task-facts.ts'
import { TaskCardBody, TaskRowBody } from './task-row-body.tsx'
import { CommandChips } from './terminal-chips.tsx'
import type { RowContext } from './use-row-context.ts'

/** What a list does with its rows. It stays the same as long as the list is there. */
export interface RowHandlers {
  /** Opens the row, picks it, or leaves the press to the browser. */
  onPress: (row: DashboardTaskRow, event: MouseEvent) => void
  /** The address of a task's page. */
  hrefOf: (taskId: string) => string
  /**
   * Gets the state that the checkbox has just taken on, not the one before.
   */
  onPick: (row: DashboardTaskRow, picked: boolean) => void
  onPreview: (row: DashboardTaskRow) => void
  /**
   * Isn't told whether to star or unstar, so the handler has to find that out from the row.
   */
  onStar: (row: DashboardTaskRow) => void
  /** Brings an archived task back. */
  onRestore: (row: DashboardTaskRow) => void
  /** Rejects when it fails, once the person was told. */
  onRename: (row: DashboardTaskRow, name: string) => Promise<unknown>
  /**
   * The row has no link while its name is edited, so focus can return to it only after isRenamed
   * has become false.
   */
  onRenameEnd: (row: DashboardTaskRow, options: { refocus: boolean }) => void
}

/**
 * TaskRow is memoised and compares these by identity. A value made anew on each render of the
 * list, such as an inline object of handlers, would draw every row again.
 */
export interface TaskRowProps {
  row: DashboardTaskRow
  /** Where a search has found it, unless the row shows that by itself. */
  searchPlaces: readonly SearchPlace[] | undefined
  /** The person's own group in which it is, unless the list says that. */
  groupChip: TaskGroup | undefined
  /** The heading above tells how far it is. */
  hasStageHeading: boolean
  /**
   * Shared by the rows of a list. useRowContext makes a new one whenever its time moves on, and
   * that draws the rows again so that their ages stay right.
   */
  context: RowContext
  handlers: RowHandlers
  /** In a column of a board. */
  isCard: boolean
  /**
   * When false, the link and the tools get a tabIndex of -1, so the Tab key passes over the row.
   * The checkbox is left out of the tab order either way.
   */
  isTabStop: boolean
  /** The person puts the rows into an order of their own. */
  hasGrip: boolean
  /** False while the list moves too fast for more than a glance. */
  isWhole: boolean
  isPicked: boolean
  /** Rows are being picked; null where this one can't be. */
  isPicking: boolean | null
  /** The task is shown beside the list. */
  isOpen: boolean
  /**
   * Puts the editor in place of the link and hides the tools.
   */
  isRenamed: boolean
}

/**
 * A bucket that is in neither of these two sets has the normal weight.
 */
const quietBuckets: ReadonlySet<string> = new Set(['recent', 'earlier', 'on-hold', 'later', 'done', 'archived'])
const newsBuckets: ReadonlySet<string> = new Set(['needs-attention', 'unread'])

/**
 * News is looked at first, so muting can't touch it. A row in 'later' is 'quiet' with mutesQuiet
 * and 'normal' without.
 */
const weightOf = ({ bucket }: DashboardTaskRow, { mutesQuiet }: RowContext): TitleWeight =>
  newsBuckets.has(bucket) ? 'strong' : mutesQuiet && quietBuckets.has(bucket) ? 'quiet' : 'normal'

/**
 * The first case that fits wins: a launch, then a task without a leading session, then what that
 * session does. An empty string means that there is nothing to say, and the callers leave the
 * status out.
 */
function statusText(t: Translator, row: DashboardTaskRow, { lead, tallies }: SessionTallies, now: number) {
  const { pendingLaunch, task } = row
  // Has to come before the next line, which takes any pending launch for one that is still
  // preparing.
  if (pendingLaunch?.kind === 'failed') return t('taskComposer.pendingLaunch.pillFailed')
  if (pendingLaunch || isPreparing(row)) return t('taskComposer.pendingLaunch.pillPreparing')
  // Without sessions there is no lead. A session with no tone can still be one, as null is the
  // last entry in the order of urgency.
  if (!lead) return task.notStarted ? t('home.notStarted') : ''
  const state = agentStateLabel(t, lead, now)
  // Counts only the sessions that share the lead's tone. With two at 'attention' and three at
  // 'working', the lead is one of the first two and the count is 2, not 5.
  const count = tallies.get(sessionStatusDot(lead).tone) ?? 1
  return count > 1 ? t('dashboard.row.several', { count, state }) : state
}

/** An agent asks something that can be answered with one press. */
export const isAnswerable = ({ sessions }: DashboardTaskRow): boolean =>
  sessions.some(
    ({ awaitingApproval, pendingRequests = [] }) =>
      awaitingApproval !== undefined ||
      pendingRequests.some((request) => request.kind === 'permission' && !request.answerInTerminal),
  )

/**
 * A row that comes while the list moves is drawn with what is read at a glance, in as few elements as can be: each one
 * costs the browser more than all of our code. The rest comes when the list rests.
 */
export const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  const { row, context, handlers, isCard, isTabStop, isWhole, isPicked, isPicking, isOpen, isRenamed } = props
  const { id, pendingLaunch, title } = row
  const { t } = context
  // Undefined leaves the link and the buttons in the natural tab order.
  const tabIndex = isTabStop ? undefined : -1
  const dot = dotOf(row)
  // Comes from a context rather than a prop, so a change of it draws the row again even though
  // memo sees equal props.
  const isAttended = use(AttendedRowContext)
  return (
    <div
      data-stage-card={id}
      data-attended={isAttended ? '' : undefined}
      data-selected={isPicked ? '' : undefined}
      data-picking={isPicking ? '' : undefined}
      data-open={isOpen ? '' : undefined}
      className={isCard ? cardClass : rowClass}
    >
      {isWhole && isPicking !== null && (isAttended || isPicking) && (
        <Checkbox
          size="sm"
          className={styles.pick}
          tabIndex={-1}
          aria-label={t('dashboard.selection.pick', { name: title })}
          checked={isPicked}
          // With Shift, as anywhere on the row: up to this one.
          onClick={(event) => event.shiftKey && handlers.onPress(row, event)}
          onCheckedChange={(checked) => handlers.onPick(row, checked === true)}
        />
      )}
      <StatusDot aria-hidden size="sm" tone={dot.tone} pulse={dot.pulse} className={styles.dot} />
      {isRenamed ? (
        <InlineTextEditor
          before={title}
          label={t('taskDetail.header.name')}
          save={(name) => handlers.onRename(row, name)}
          onEnd={(options) => handlers.onRenameEnd(row, options)}
        />
      ) : (
        <a
          href={handlers.hrefOf(id)}
          {...{ [rowFocusAttribute]: '' }}
          tabIndex={tabIndex}
          draggable={false}
          data-weight={isWhole ? undefined : weightOf(row, context)}
          className={isWhole ? styles.link : passingClass}
          onClick={(event) => handlers.onPress(row, event)}
        >
          {isWhole ? <WholeRow {...props} /> : passingText(row, context)}
        </a>
      )}
      {isWhole && !isRenamed && (isAttended || isAnswerable(row)) && (
        <span className={styles.tools}>
          {!pendingLaunch && isAttended && <RowActions {...props} tabIndex={tabIndex} />}
          {isAnswerable(row) && <RowAnswers row={row} tabIndex={tabIndex} />}
        </span>
      )}
    </div>
  )
})

const rowClass = mergeClassNames(styles.row, styles.task)
/**
 * Holds the row's classes too, so a change to the style of rows also reaches the cards.
 */
const cardClass = mergeClassNames(rowClass, styles.card)
/**
 * The text of a passing row has a line break in it, which HTML folds into a space unless this
 * style keeps it.
 */
const passingClass = mergeClassNames(styles.link, styles.passing)

/**
 * A launch or preparation outranks the sessions. It pulses as 'working' until it fails, and then
 * stays still as 'danger'.
 */
function dotOf(row: DashboardTaskRow) {
  const { pendingLaunch, sessions } = row
  if (pendingLaunch || isPreparing(row)) {
    const hasFailed = pendingLaunch?.kind === 'failed'
    return { tone: hasFailed ? 'danger' : 'working', pulse: !hasFailed } as const
  }
  // Tallies are remembered by the identity of the sessions array, so asking here and again for the
  // status text counts only once. The array must therefore be replaced, never changed in place.
  const { lead } = sessionTallies(sessions)
  return lead ? sessionStatusDot(lead) : { tone: null, pulse: false }
}

/** The name, and below it what its agents do and where. */
function passingText(row: DashboardTaskRow, { t, now }: RowContext): string {
  const status = statusText(t, row, sessionTallies(row.sessions), now)
  // With a status the second line reads like "Working · repository"; without one it is the
  // repository alone.
  return `${row.title}\n${status ? `${status} · ` : ''}${row.repoText}`
}

/**
 * Drawn inside the link of the row, so nothing that can be pressed belongs in here. Buttons go
 * into the tools beside the link.
 */
function WholeRow({ row, searchPlaces, groupChip, hasStageHeading, context, isCard }: TaskRowProps) {
  const { id, pendingLaunch, sessions, task } = row
  const { t, now } = context
  // Kept between renders because the facts go through all sessions and links. A new context still
  // renews them, as waits and holds are worded by its time.
  const facts = useMemo(() => {
    const wake = task.hold?.wake
    // Only a hold that ends with another task needs that task's name, so at most one row is looked
    // up.
    const awaited =
      wake?.on === 'task-done' ? dashboardRows.read()?.find((other) => other.id === wake.taskId) : undefined
    // Without an awaited task the Map gets undefined and is simply empty.
    const tasksById = new Map(awaited && [[awaited.id, awaited.task]])
    // A task that is still being launched has no facts; its status text says how the launch goes.
    return pendingLaunch ? [] : taskFacts(row, { ...context, tasksById }, t)
  }, [row, pendingLaunch, task, context, t])
  // Undefined means that no automation has launched the task, null that the one which did is gone.
  // The chip is drawn for null too, so the check below has to be against undefined and not for
  // truth.
  const automation = context.automations.get(id)
  const Body = isCard ? TaskCardBody : TaskRowBody
  return (
    <Body
      row={row}
      context={context}
      live={
        <>
          {!hasStageHeading && <StageMark stage={row.stage} t={t} />}
          <CommandChips terminals={context.terminals.get(id)?.entries ?? []} />
        </>
      }
      // A wait is told by its own words.
      status={facts.some(({ kind }) => kind === 'wait') ? '' : statusText(t, row, sessionTallies(sessions), now)}
      places={searchPlaces?.map((place) => (
        <PlaceChip key={place} place={place} t={t} />
      ))}
      chips={
        <>
          {groupChip && <GroupChip group={groupChip} />}
          {automation !== undefined && <AutomationChip query={automation?.query} />}
        </>
      }
      needs={facts}
      weight={weightOf(row, context)}
      afterTitle={
        task.starred && (
          <Star
            role="img"
            aria-label={t('dashboard.row.starred')}
            fill="currentColor"
            className={iconClass('sm', styles.star)}
          />
        )
      }
    />
  )
}

/**
 * Drawn only for the attended row, once no launch is pending. An archived task can be restored but
 * not starred, so one button takes the other's place.
 */
function RowActions({
  row,
  context,
  handlers,
  hasGrip,
  isOpen,
  tabIndex,
}: TaskRowProps & { tabIndex: number | undefined }) {
  const { id, task, title } = row
  const { t } = context
  // The const assertion keeps 'xs' a literal type, which a plain object would widen to string.
  const action = { size: 'xs', tabIndex } as const
  return (
    <span className={styles.actions}>
      {hasGrip && <GripVertical aria-hidden className={iconClass('sm', styles.grip)} />}
      {task.status === 'archived' ? (
        <IconButton {...action} label={t('home.restore')} onClick={() => handlers.onRestore(row)}>
          <ArchiveRestore aria-hidden />
        </IconButton>
      ) : (
        <IconButton
          {...action}
          label={t(task.starred ? 'taskDetail.header.unstar' : 'taskDetail.header.star')}
          aria-pressed={task.starred === true}
          onClick={() => handlers.onStar(row)}
        >
          <Star aria-hidden />
        </IconButton>
      )}
      <IconButton
        {...action}
        label={t('taskPreview.open', { name: title })}
        aria-pressed={isOpen}
        onClick={() => handlers.onPreview(row)}
      >
        <PanelRight aria-hidden />
      </IconButton>
      <IconButton
        {...action}
        label={t('task.actions.menu')}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => openRowMenu(id, currentTarget)}
      >
        <Ellipsis aria-hidden />
      </IconButton>
    </span>
  )
}

/** Allows or denies what an agent of the task asks, without going there. A finger comes first to all that is asked for. */
function RowAnswers({ row, tabIndex }: { row: DashboardTaskRow; tabIndex: number | undefined }) {
  const t = useTranslation()
  const { answersFor, answer, sessionNameOf } = usePaletteAnswers()
  // Becomes part of each button's place together with the request's id, so the place changes when
  // either the request or the top of the row does.
  const top = use(RowTopContext)
  // Holds the id of the request being read instead of a mere flag. If another request takes its
  // place, the ids no longer match and the dialog closes, so nobody answers something other than
  // what they have read.
  const [readId, setReadId] = useState<string>()
  const sheet = answersFor({ taskId: row.id })
  const answers = useRef<HTMLSpanElement>(null)
  // Stands above the early return because hooks must run in the same order on each render, with or
  // without a sheet.
  useRequestInSight(sheet && askerOf(sheet), answers)
  // The row decides by its sessions whether to draw this, while the sheet comes from the palette's
  // answers, so there may be none yet.
  if (!sheet) return null
  const requestId = requestIdOf(sheet)
  // Either choice can be missing. Allow comes first in the row; the dialog reverses the order,
  // which puts it last.
  const choices = [sheet.allow, sheet.deny].filter((choice) => choice !== undefined)
  const session = sessionNameOf(sheet)
  return (
    <>
      <AnswerHoverCard sheet={sheet} task={row.title} session={session}>
        <span
          ref={answers}
          role="group"
          aria-label={t('dashboard.answers.label', { name: row.title })}
          className={styles.answers}
        >
          {/* The row's state tells already what a permission is for. */}
          {sheet.target.kind === 'approval' && <span className={styles.asked}>{sheet.what}</span>}
          {choices.map((choice) => (
            <AnswerButton
              key={choice.id}
              place={`${requestId} ${top}`}
              size="xs"
              variant={choice.decision === 'allow' ? 'secondary' : 'ghost'}
              tabIndex={tabIndex}
              aria-description={sheet.what}
              onClick={({ nativeEvent }) => {
                // No card opens under a finger.
                const isTouch = nativeEvent instanceof PointerEvent && nativeEvent.pointerType === 'touch'
                // A touch only opens the dialog, where a second press answers. A mouse or the
                // keyboard answers at once, since the hover card and the description already tell
                // what is asked.
                if (isTouch) setReadId(requestId)
                else void answer(sheet, choice)
              }}
            >
              {choice.label}
            </AnswerButton>
          ))}
        </span>
      </AnswerHoverCard>
      <Dialog open={readId === requestId} onOpenChange={() => setReadId(undefined)}>
        <DialogContent aria-describedby={undefined} dismissOnInteractOutside>
          <DialogHeader>
            <DialogTitle>{t('goToFile.answer.where', { task: row.title, session })}</DialogTitle>
          </DialogHeader>
          <AnswerSubject sheet={sheet} />
          <DialogFooter>
            {choices.toReversed().map((choice) => (
              <AnswerButton
                key={choice.id}
                place={requestId}
                variant={choice.decision === 'allow' ? 'primary' : 'secondary'}
                onClick={() => {
                  // Closes the dialog without waiting for the answer to arrive.
                  setReadId(undefined)
                  void answer(sheet, choice)
                }}
              >
                {choice.label}
              </AnswerButton>
            ))}
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  )
}

/** Each task begins as an exploration, so that goes without saying. */
const StageMark = ({ stage, t }: { stage: DashboardTaskRow['stage']; t: Translator }) =>
  stage !== 'exploration' &&
  stage !== 'archived' && (
    <OptionalTooltip content={t(`approvals.stage.${stage}`)}>
      <span role="img" aria-label={t(`approvals.stage.${stage}`)} className={styles.stage}>
        <StageGlyph stage={stage} />
      </span>
    </OptionalTooltip>
  )

/**
 * The name stands beside the swatch, so the group can be told without its colour.
 */
const GroupChip = ({ group: { color, name } }: { group: TaskGroup }) => (
  <span className={styles.group}>
    <GroupSwatch color={color} />
    <RowMeta>{name}</RowMeta>
  </span>
)

/**
 * Without a query, be it empty or that of an automation that is gone, the tooltip says only that
 * the launcher is unknown.
 */
function AutomationChip({ query }: { query: string | undefined }) {
  const t = useTranslation()
  return (
    <OptionalTooltip content={query ? t('aiTriggers.launchedBy', { query }) : t('aiTriggers.launchedByUnknown')}>
      <Bot role="img" aria-label={t('aiTriggers.badge')} className={iconClass('sm')} />
    </OptionalTooltip>
  )
}
