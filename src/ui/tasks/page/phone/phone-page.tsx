/*
 * Draws one task at phone width: a header, the active tab of the focused slot, a bar with one
 * segment per section and a single bottom sheet. What is shown comes from the layout in `used`,
 * while the only state kept here is what the sheet holds. A tap on a segment goes through `tap`,
 * which adds, opens, switches slot or raises the sheet with that section's rows. The chevron and a
 * downward swipe on the header raise the same sheet with the task list. Anything opened or added
 * is handed to the callbacks of the owner, so this component doesn't change the layout on its own
 * except through `tabs`.
 */
import { Bot, ChevronDown, FolderGit2, Layers, SquareTerminal, type LucideIcon } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { PageHeaderIcon } from '#ui/components/inputs/page-header.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { segmentTapAction } from '#ui/session/workspace/switcher/task-switcher.ts'
import { TabContent } from '../content/tab-content.tsx'
import { TabPanelFrame } from '../content/tab-panel-frame.tsx'
import { TaskHeader } from '../header/task-header.tsx'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import type { UsedTaskTabs } from '../layout/use-task-tabs.ts'
import { mostPressing } from '../rail/rail-controls.tsx'
import { RailContents } from '../rail/rail-contents.tsx'
import type { RailRow, RailSection } from '../rail/rail-sections.ts'
import { SessionStatusDot } from '../rail/session-status-dot.tsx'
import { selectionKey, type OpenMode, type TaskSelection, type TaskSlot } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'
import { segmentOf } from './drawer-segments.ts'
import { PhoneSheet } from '#ui/components/sheet/phone-sheet.tsx'
import { PhoneTaskSwitcher } from './phone-task-switcher.tsx'
import { useSwipeDown } from './swipes.ts'
import styles from '#ui/components/sheet/phone.module.css'

/**
 * Typed by `TaskSlot`, so a new slot doesn't compile until it has an icon here.
 */
const icons: Record<TaskSlot, LucideIcon> = {
  chat: Bot,
  worktree: FolderGit2,
  terminal: SquareTerminal,
  resource: Layers,
}

interface PhonePageProps {
  page: TaskPage
  used: UsedTaskTabs
  sections: readonly RailSection[]
  onOpen: (selection: TaskSelection, mode: OpenMode) => void
  /**
   * The element is what was pressed: the segment's button when `tap` adds a terminal, or the row
   * that the sheet's list passes on.
   */
  onAdd: (kind: RailRow['kind'], row: HTMLElement) => void
  onLeave: () => void
  notices: ReactNode
  /** In place of the conversation while there is none. */
  empty: ReactNode
}

/** A task on a phone: one thing at a time, and below it the way to all others. */
export function PhonePage({ page, used, sections, onOpen, onAdd, onLeave, notices, empty }: PhonePageProps) {
  const t = useTranslation()
  const showTask = useShowTask()
  const { layout, slotTabs: tabs } = used
  const { focused, slots } = layout
  // One value for both kinds of sheet, so a section's rows and the task list can't be open
  // together; null is closed.
  const [sheet, setSheet] = useState<TaskSlot | 'tasks' | null>(null)
  // The handlers cover the header and the notices. A finger that goes 60 px down and 10 across
  // opens the list, as 60 is over 56; one that goes 30 across and 20 down first drops the gesture,
  // as 30 is over 24 and more than 20.
  const headerSwipe = useSwipeDown(() => setSheet('tasks'))
  // With no active key, or one that matches no tab, this stays undefined and the page falls back
  // to `empty`.
  const shown = slots[focused].tabs.find((tab) => selectionKey(tab) === slots[focused].activeKey)
  const shownKey = shown && selectionKey(shown)
  // Undefined for both null and 'tasks', which are no section's id; the sheet then carries the
  // task switcher's title.
  const shownSection = sections.find(({ id }) => id === sheet)

  // The order of the branches matters: the sheet is the fallback for whatever the earlier ones
  // don't take, including a 'switch' to a slot that has nothing to show.
  function tap(section: RailSection, element: HTMLElement) {
    const { id: slot } = section
    const action = segmentTapAction(
      segmentOf(section),
      slot === focused,
      rememberedTaskSession.get(page.task.id) ?? null,
    )
    // Activating a slot without a tab would leave the page with no content, so such a slot raises
    // its sheet instead. Chat is exempt, because `empty` stands in for a missing conversation.
    const hasTab = slots[slot].activeKey !== null
    if (action.kind === 'add') onAdd('new-terminal', element)
    else if (action.kind === 'select') {
      const { itemId } = action
      // Whatever slot isn't chat is read as a terminal, so a 'select' action has to come from one
      // of those two slots.
      const selection =
        slot === 'chat' ? { kind: 'session', sessionId: itemId } : { kind: 'terminal', terminalId: itemId }
      // The cast is needed because `kind` widens to a plain string in the conditional above.
      onOpen(selection as TaskSelection, 'permanent')
    } else if (action.kind === 'switch' && (hasTab || slot === 'chat')) tabs.activateSlot(slot)
    else setSheet(slot)
  }

  return (
    <div className={styles.page}>
      <div {...headerSwipe}>
        <TaskHeader
          task={page.task}
          isPhone
          onOpenChanges={page.openChanges}
          onOpenDialog={page.openDialog}
          lead={<PageHeaderIcon label={t('taskDetail.back')} onClick={onLeave} />}
          switcher={
            <IconButton label={t('taskDetail.phone.switchTask')} onClick={() => setSheet('tasks')}>
              <ChevronDown aria-hidden />
            </IconButton>
          }
        />
        {notices}
      </div>
      <div className={styles.content}>
        {shown && shownKey ? (
          <TabPanelFrame
            key={shownKey}
            taskId={page.task.id}
            tabKey={shownKey}
            isPreview={false}
            onPromote={tabs.promote}
          >
            <TabContent page={page} selection={shown} active isNamed />
          </TabPanelFrame>
        ) : (
          empty
        )}
      </div>
      <nav aria-label={t('taskDetail.phone.sections')} className={styles.segments}>
        {sections.map((section) => {
          const Icon = icons[section.id]
          // The dot is only for a conversation that is out of sight: it is left out while chat is
          // focused, and also when `mostPressing` finds no session worth telling.
          const told = section.id === 'chat' && focused !== 'chat' && mostPressing(page.contents.sessions ?? [])
          return (
            <button
              key={section.id}
              type="button"
              aria-current={section.id === focused || undefined}
              className={styles.segment}
              onClick={(event) => tap(section, event.currentTarget)}
            >
              <Icon aria-hidden size={20} />
              {t(section.labelKey)}
              {told && (
                <span className={styles.segmentDot}>
                  <SessionStatusDot session={told} />
                </span>
              )}
            </button>
          )
        })}
      </nav>
      <PhoneSheet
        open={sheet !== null}
        onOpenChange={(open) => !open && setSheet(null)}
        title={shownSection ? t(shownSection.labelKey) : t('taskDetail.phone.switchTask')}
      >
        {sheet === 'tasks' && (
          <PhoneTaskSwitcher
            currentTaskId={page.task.id}
            onPick={(taskId) => {
              // The sheet's state outlives the pick, so it has to be cleared here; nothing else in
              // this component closes it when a row is pressed.
              setSheet(null)
              showTask({ taskId })
            }}
          />
        )}
        {shownSection && (
          <RailContents
            page={page}
            sections={[shownSection]}
            shownKeys={new Set(shownKey ? [shownKey] : [])}
            canSplit={false}
            onOpen={(selection, mode) => {
              // The chosen thing appears on the page beneath, which the sheet would cover if it
              // stayed open. The same holds for adding, below.
              setSheet(null)
              onOpen(selection, mode)
            }}
            onAdd={(kind, row) => {
              setSheet(null)
              onAdd(kind, row)
            }}
          />
        )}
      </PhoneSheet>
    </div>
  )
}
