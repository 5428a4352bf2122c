/*
 * Lays out the four slots in nested groups of resizable panels: columns above the terminals, and
 * within the columns the chat next to the worktree and the resources. A slot without tabs gets no
 * panel, except the chat, which can show its own fallback. `SlotWorkspace` decides which panels
 * there are, and `SizedGroup` gives them sizes, from what was stored or from their own defaults.
 * Whether the drawer is maximized is held by the caller, and the buttons only ask for a change.
 */
import { Maximize2, Minimize2, Plus } from 'lucide-react'
import { Fragment, type ReactNode } from 'react'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { layoutChanges } from '#ui/components/panes/stored-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useStoredPanelSizes } from '#ui/shell/panels/stored-panel-sizes.ts'
import type { SlotTabs } from '../layout/task-tabs.ts'
import type { TaskSelection, TaskSlot } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'
import type { SlotStates } from './slot-state.ts'
import { ClosePanelButton, SlotView } from './slot-view.tsx'
import styles from './slots.module.css'

interface SlotWorkspaceProps {
  page: TaskPage
  tabs: SlotTabs
  slots: SlotStates
  focused: TaskSlot
  /** The conversation can't be put away while nothing else is open. */
  isChatHidden: boolean
  isDrawerMaximized: boolean
  onMaximizeDrawer: (isMaximized: boolean) => void
  controlsOf: (selection: TaskSelection) => ReactNode
  /**
   * Gets the button that was clicked. When undefined, the drawer has no button for a new terminal.
   */
  onNewTerminal: ((beside: HTMLElement) => void) | undefined
  emptyChat: ReactNode
}

/** The four slots: the conversation, beside it the worktree above what else is open, and below them the terminals. */
export function SlotWorkspace(props: SlotWorkspaceProps) {
  const { page, tabs, slots, focused, isChatHidden, controlsOf, emptyChat } = props
  const holds = (slot: TaskSlot) => slots[slot].tabs.length > 0
  const hasSide = holds('worktree') || holds('resource')
  // A hidden chat is shown all the same when neither the worktree nor the resources have a tab.
  // Open terminals don't count: with only a terminal open, the chat stays above it.
  const showsChat = !isChatHidden || !hasSide
  // Called as a function and not used as a component. A component defined in here would be a new
  // type on each render, and React would mount the slots anew each time.
  const slotView = (slotId: TaskSlot, rest: { empty?: ReactNode; stripActions?: ReactNode } = {}) => (
    <SlotView
      page={page}
      tabs={tabs}
      slotId={slotId}
      state={slots[slotId]}
      isFocused={focused === slotId}
      controlsOf={controlsOf}
      {...rest}
    />
  )
  // Absent panels are passed as `false`, and `SizedGroup` leaves them out. The sizes given here
  // are for a group with all its panels, such as 62% and 38% for the columns. A panel without a
  // size takes what the others leave: 65% for the columns above terminals of 35%.
  return (
    <div className={styles.workspace}>
      <SizedGroup id="task-rows" orientation="vertical">
        {[
          {
            id: 'columns',
            content: (
              <SizedGroup id="task-columns" orientation="horizontal">
                {[
                  showsChat && { id: 'chat', size: '62%', content: slotView('chat', { empty: emptyChat }) },
                  hasSide && {
                    id: 'side',
                    size: '38%',
                    content: (
                      <SizedGroup id="task-side" orientation="vertical">
                        {[
                          holds('worktree') && { id: 'worktree', content: slotView('worktree') },
                          // The files of a worktree need the room, also above the terminals.
                          holds('resource') && { id: 'resource', size: '30%', content: slotView('resource') },
                        ]}
                      </SizedGroup>
                    ),
                  },
                ]}
              </SizedGroup>
            ),
          },
          holds('terminal') && {
            id: 'terminal',
            size: '35%',
            content: (
              <div className={props.isDrawerMaximized ? styles.maximized : styles.slot}>
                {slotView('terminal', { stripActions: <DrawerActions {...props} /> })}
              </div>
            ),
          },
        ]}
      </SizedGroup>
    </div>
  )
}

/**
 * Stands at the end of the terminal strip. Closing here hides the whole slot and doesn't close a
 * single terminal.
 */
function DrawerActions({ tabs, isDrawerMaximized, onMaximizeDrawer, onNewTerminal }: SlotWorkspaceProps) {
  const t = useTranslation()
  return (
    <div className={styles.drawerActions}>
      {onNewTerminal && (
        <IconButton
          size="xs"
          label={t('taskDetail.rail.newTerminal')}
          onClick={({ currentTarget }) => onNewTerminal(currentTarget)}
        >
          <Plus aria-hidden />
        </IconButton>
      )}
      <IconButton
        size="xs"
        label={t(isDrawerMaximized ? 'terminalDrawer.restore' : 'terminalDrawer.maximize')}
        onClick={() => onMaximizeDrawer(!isDrawerMaximized)}
      >
        {isDrawerMaximized ? <Minimize2 aria-hidden /> : <Maximize2 aria-hidden />}
      </IconButton>
      <ClosePanelButton label={t('terminalDrawer.hide')} onClose={() => tabs.hideSlot('terminal')} />
    </div>
  )
}

interface SizedPanel {
  id: string
  /** While nobody has moved a border. */
  size?: string
  content: ReactNode
}

interface SizedGroupProps {
  /** Under which the sizes are kept. */
  id: string
  orientation: 'horizontal' | 'vertical'
  /**
   * `false` stands for a panel that is not shown now, so callers can write `condition && {…}`.
   */
  children: readonly (SizedPanel | false)[]
}

function SizedGroup({ id, orientation, children }: SizedGroupProps) {
  const t = useTranslation()
  // Done before anything is counted, so a separator comes only between two panels that are really
  // there.
  const panels = children.filter((panel) => panel !== false)
  const ids = panels.map((panel) => panel.id)
  // The group's id goes into the storage key, so changing an id loses the sizes kept under it.
  const { weights, onResize } = useStoredPanelSizes(id, ids, `orvane.layout.${id}`)
  // Stored sizes are used only if each panel shown has one, since mixing them with defaults would
  // not add up. If the chat has a stored size but the side has none, both fall back to 62% and
  // 38%. A panel that is alone doesn't use a stored size either.
  const isComplete = panels.length > 1 && ids.every((panelId) => weights[panelId] !== undefined)
  return (
    <Group
      orientation={orientation}
      className={styles.panels}
      onLayoutChanged={(sizes, { isUserInteraction }) => {
        // The layout also changes when panels come and go. Only sizes that a person has set by
        // moving a border are kept, so those other changes can't overwrite them.
        if (!isUserInteraction) return
        onResize(sizes)
        layoutChanges.call()
      }}
    >
      {panels.map((panel, index) => (
        <Fragment key={panel.id}>
          {index > 0 && <Separator aria-label={t('layout.sash.resize')} className={styles.separator} />}
          <Panel
            id={panel.id}
            minSize="15%"
            className={styles.panel}
            defaultSize={isComplete ? `${weights[panel.id]}%` : panel.size}
          >
            {panel.content}
          </Panel>
        </Fragment>
      ))}
    </Group>
  )
}
