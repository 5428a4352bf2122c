/*
 * Builds the menu entries that change a task's stage or hold it until a time, a pull request event
 * or the end of another task. The same entries serve as a menu's whole content or, through the
 * submenu at the end, as one entry of a longer menu; the parts passed in decide which kind of menu
 * is drawn. Choices run up through callbacks to a single sender, while picking another time hands
 * the task to the dialog's page value instead.
 */
import { RotateCcw } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { TaskStage } from '#common/records/task-stage.ts'
import { evidenceStages } from '#common/tasks/completion/effective-stage.ts'
import type { WakeCondition } from '#common/tasks/wake.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTaskStages } from '#ui/work/tasks/task-stages.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import {
  CurrentStageMarker,
  DisabledReasonItem,
  MenuRowLabel,
  TwoLineMenuLabel,
} from '#ui/components/menus/menu-labels.tsx'
import { SearchableSubContent } from '#ui/components/menus/searchable-sub-content.tsx'
import { useDashboardRows } from '../rows/dashboard-rows.ts'
import { holdTimeChoices } from './hold-times.ts'
import { openHoldTimeDialog } from './hold-time.ts'
import { StageGlyph } from './stage-glyph.tsx'
import { stageRequestFor, stageStateOf, type StageState } from '#ui/work/tasks/stage-request.ts'
import { useSendTaskStage } from './use-send-task-stage.ts'
import styles from './stages.module.css'

interface StageItemsProps {
  task: StageState['task']
  parts: MenuParts
}

/** All that can be said of how far a task is, and until when it waits. */
export function StageItems({ task, parts }: StageItemsProps) {
  const t = useTranslation()
  const { Item, Separator } = parts
  const { data: stages } = useTaskStages()
  const send = useSendTaskStage()
  // While the stored stages aren't here, the state is worked out from the task alone.
  const state = stageStateOf(
    task,
    stages?.find(({ taskId }) => taskId === task.id),
  )
  // A hold covers the stage beneath it: a task in review that is on hold has its mark at on-hold,
  // not at review.
  const current = task.hold?.kind ?? state.effective
  // Gives back a handler, so that it can be called while rendering. Where stageRequestFor has no
  // request for the choice, nothing is sent.
  const choose = (stage: TaskStage | null) => () => {
    const request = stageRequestFor(state, stage)
    if (request) void send([{ request, title: task.name }])
  }
  // Builds its request directly, because a wake condition has to go along. Null is sent as such
  // and means a hold without an end.
  const holdUntil = (wake: WakeCondition | null) =>
    void send([{ request: { taskId: task.id, stage: 'on-hold', wake }, title: task.name }])
  const row = (stage: TaskStage) => (
    <>
      <span className={styles.slot}>
        <StageGlyph stage={stage} />
      </span>
      {t(`approvals.stage.${stage}`)}
      {stage === current && <CurrentStageMarker />}
    </>
  )
  // The last entry appears only if there is something to undo: a hold or an explicit stage. Its
  // hint names where the task will stand: the effective stage under a hold, otherwise what the
  // evidence says, or exploration where it says nothing.
  return (
    <>
      {evidenceStages.map((stage) => (
        <Item key={stage} onSelect={choose(stage)}>
          {row(stage)}
        </Item>
      ))}
      <Separator />
      <parts.Sub>
        <parts.SubTrigger>{row('on-hold')}</parts.SubTrigger>
        <parts.SubContent>
          <HoldItems task={task} parts={parts} onChoose={holdUntil} />
        </parts.SubContent>
      </parts.Sub>
      <Item onSelect={choose('later')}>{row('later')}</Item>
      {(task.hold || state.source === 'explicit') && (
        <>
          <Separator />
          <Item onSelect={choose(null)}>
            <span className={styles.slot}>
              <RotateCcw aria-hidden className={iconClass('sm')} />
            </span>
            <TwoLineMenuLabel
              label={t('dashboard.stage.menu.reopen')}
              hint={t('dashboard.stage.menu.reopenHint', {
                stage: t(`approvals.stage.${task.hold ? state.effective : (state.evidence ?? 'exploration')}`),
              })}
            />
          </Item>
        </>
      )}
    </>
  )
}

/**
 * The event as a wake condition names it, then the ending of its message key. The two differ for
 * 'pr-closed', whose label is found under 'merge'.
 */
const reviewEvents = [
  ['ci', 'ci'],
  ['review', 'review'],
  ['pr-closed', 'merge'],
] as const

type ReviewEvent = (typeof reviewEvents)[number][0]

/** Without an address: whichever pull request it is. */
const isAwaited = (wake: WakeCondition | undefined, on: ReviewEvent, url?: string) =>
  wake?.on === on && wake.prUrl === url

interface HoldItemsProps extends StageItemsProps {
  /** Null: until the person takes the task up again. */
  onChoose: (wake: WakeCondition | null) => void
}

/**
 * The pull request part depends on how many are still open: none gives a disabled entry with the
 * reason, one gives the events directly, and more give a submenu per event, to wait for any of
 * them or a certain one. With three open, each submenu has four entries.
 */
function HoldItems({ task, parts, onChoose }: HoldItemsProps) {
  const t = useTranslation()
  // The times offered follow the clock while the menu is open, unlike in the dialog, which keeps
  // the moment of its opening.
  const now = useNow()
  const { Item, Separator } = parts
  const { hold } = task
  // On hold without a condition. Choosing that entry again then sends nothing.
  const isOpen = hold?.kind === 'on-hold' && !hold.wake
  // Nothing more happens to the others.
  const pullRequests = task.prLinks.filter(({ merged, closedAt }) => !merged && closedAt === null)
  // Any hold until a time is marked at the entry for another time, since the stored moment doesn't
  // tell which choice it came from.
  const marked = (isCurrent: boolean, text: string): ReactNode => (
    <>
      {text}
      {isCurrent && <CurrentStageMarker />}
    </>
  )
  return (
    <>
      <Item onSelect={() => !isOpen && onChoose(null)}>{marked(isOpen, t('dashboard.holdUntil.open'))}</Item>
      <Separator />
      {holdTimeChoices(now).map(({ key, at }) => (
        <Item key={key} onSelect={() => onChoose({ on: 'time', at: at.toISOString() })}>
          {t(`dashboard.holdUntil.${key}`)}
        </Item>
      ))}
      <Item handsOffFocus onSelect={() => openHoldTimeDialog(task)}>
        {marked(hold?.wake?.on === 'time', t('dashboard.holdUntil.otherTime'))}
      </Item>
      <Separator />
      {pullRequests.length === 0 && (
        <DisabledReasonItem
          parts={parts}
          label={t('dashboard.holdUntil.pullRequest')}
          reason={t('dashboard.holdUntil.noPullRequest')}
        />
      )}
      {pullRequests.length === 1 &&
        reviewEvents.map(([on, name]) => (
          <Item key={on} onSelect={() => onChoose({ on, anyPr: true })}>
            {marked(hold?.wake?.on === on, t(`dashboard.needs.holdUntil.${name}`))}
          </Item>
        ))}
      {pullRequests.length > 1 &&
        reviewEvents.map(([on, name]) => (
          <parts.Sub key={on}>
            <parts.SubTrigger>{marked(hold?.wake?.on === on, t(`dashboard.needs.holdUntil.${name}`))}</parts.SubTrigger>
            <parts.SubContent>
              <Item onSelect={() => onChoose({ on, anyPr: true })}>
                {marked(isAwaited(hold?.wake, on), t('dashboard.holdUntil.anyPullRequest'))}
              </Item>
              {pullRequests.map(({ identifier, title, url }) => (
                <Item key={url} onSelect={() => onChoose({ on, prUrl: url })}>
                  {marked(
                    isAwaited(hold?.wake, on, url),
                    [identifier && shortReference(identifier), title].filter(Boolean).join(' ') || url,
                  )}
                </Item>
              ))}
            </parts.SubContent>
          </parts.Sub>
        ))}
      <HoldUntilTaskSubmenu task={task} parts={parts} onChoose={onChoose} />
    </>
  )
}

/**
 * Applied after the search and the sorting, so a task beyond the first 50 can still be found by
 * typing.
 */
const mostTasks = 50

function HoldUntilTaskSubmenu({ task: { id, hold }, parts, onChoose }: HoldItemsProps) {
  const t = useTranslation()
  const [query, setQuery] = useState('')
  // Rows that aren't here yet look like an empty list, and the entry for no tasks is shown.
  const rows = useDashboardRows() ?? []
  // The task that is waited for now, to mark it in the list, or null when the hold waits for
  // something else.
  const awaited = hold?.wake?.on === 'task-done' ? hold.wake.taskId : null
  // Looked for as one piece, in any case: "fix log" finds "Fix login" but not "Log fix". An empty
  // search matches every title.
  const words = query.trim().toLowerCase()
  // Leaves out the task itself, which would wait for its own end, and tasks that are archived or
  // done. The highest sortStamp comes first.
  const found = rows
    .filter((row) => row.id !== id && row.task.status !== 'archived' && row.stage !== 'done')
    .filter(({ title }) => title.toLowerCase().includes(words))
    .toSorted((one, other) => other.sortStamp.localeCompare(one.sortStamp))
    .slice(0, mostTasks)
  // Closing clears the search, so the next opening starts with the full list.
  return (
    <parts.Sub onOpenChange={(open) => !open && setQuery('')}>
      <parts.SubTrigger>
        {t('dashboard.holdUntil.task')}
        {awaited !== null && <CurrentStageMarker />}
      </parts.SubTrigger>
      <SearchableSubContent
        parts={parts}
        query={query}
        onQuery={setQuery}
        placeholder={t('dashboard.holdUntil.taskSearch')}
      >
        {found.length === 0 && <parts.Item disabled>{t('dashboard.holdUntil.noTask')}</parts.Item>}
        {found.map((row) => (
          <parts.Item key={row.id} onSelect={() => onChoose({ on: 'task-done', taskId: row.id })}>
            <span className={styles.slot}>
              <StageGlyph stage={row.stageUnderlying} />
            </span>
            {row.title}
            {row.id === awaited && <CurrentStageMarker />}
          </parts.Item>
        ))}
      </SearchableSubContent>
    </parts.Sub>
  )
}

interface StageSubmenuProps extends StageItemsProps {
  shortcut?: string
  /** The menu was asked for to get here. */
  isLanding?: boolean
}

/** How far the task is, as one entry of a longer menu. */
export function StageSubmenu({ task, parts, shortcut, isLanding = false }: StageSubmenuProps) {
  const t = useTranslation()
  const { data: stages } = useTaskStages()
  // Worked out as in StageItems, so that the entry's hint and the mark inside the submenu agree.
  const { effective } = stageStateOf(
    task,
    stages?.find(({ taskId }) => taskId === task.id),
  )
  const current = task.hold?.kind ?? effective
  return (
    <parts.Sub defaultOpen={isLanding}>
      <parts.SubTrigger shortcut={shortcut}>
        <StageGlyph stage={current} />
        <MenuRowLabel label={t('dashboard.stage.menu.label')} hint={t(`approvals.stage.${current}`)} />
      </parts.SubTrigger>
      <parts.SubContent>
        <StageItems task={task} parts={parts} />
      </parts.SubContent>
    </parts.Sub>
  )
}
