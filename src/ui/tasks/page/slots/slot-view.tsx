/*
 * Draws one slot from its state: the fallback when it has no tabs, a strip with tabs, or panes
 * side by side. It keeps no state of its own, and what the person does goes to `tabs`, from which
 * a new state is expected. A pointer press or focus anywhere inside activates the slot. This
 * happens in the capture phase, so content that stops the event can't prevent it. Both ways of
 * drawing put the content into the same frame, which is how a preview can be promoted.
 */
import type { ComponentProps, ReactNode } from 'react'
import { TabCloseButton } from '#ui/session/workspace/strips/strip-tab.tsx'
import { contentAttribute } from '#ui/session/workspace/strips/strip-keys.ts'
import type { TabDefinition } from '#ui/session/workspace/strips/tab-definition.ts'
import { TabStrip } from '#ui/session/workspace/strips/tab-strip.tsx'
import { TabContent } from '../content/tab-content.tsx'
import { TabPanelFrame } from '../content/tab-panel-frame.tsx'
import { useTabDefinitions } from '../content/use-tab-definitions.tsx'
import { keepsSeveralTabs, type SlotTabs } from '../layout/task-tabs.ts'
import { selectionKey, type TaskSelection, type TaskSlot } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'
import type { SlotTabState } from './slot-state.ts'
import { SplitRow } from './split-row.tsx'
import styles from './slots.module.css'

/**
 * `state` has to be that of `slotId`, since the view reads its tabs from one and sends its calls
 * with the other.
 */
interface SlotViewProps {
  page: TaskPage
  tabs: SlotTabs
  slotId: TaskSlot
  state: SlotTabState
  /** The person works in this slot. */
  isFocused: boolean
  /** What the page offers for a tab, such as its menu. */
  controlsOf: (selection: TaskSelection) => ReactNode
  /** At the end of the strip. */
  stripActions?: ReactNode
  /** Stands where nothing is open. */
  empty?: ReactNode
}

/** One of the four fixed places of the workspace. */
export function SlotView(props: SlotViewProps) {
  const { tabs, slotId, state, empty } = props
  return (
    <section
      data-slot-id={slotId}
      className={styles.slot}
      onPointerDownCapture={() => tabs.activateSlot(slotId)}
      onFocusCapture={() => tabs.activateSlot(slotId)}
    >
      {state.tabs.length === 0 ? (
        empty
      ) : keepsSeveralTabs(slotId) && !state.split ? (
        <SlotStrip {...props} />
      ) : (
        <SlotPanes {...props} />
      )}
    </section>
  )
}

/**
 * Used only for a slot that keeps several tabs and is not split. No tab is marked as a preview
 * here, and the content doesn't get the controls that a pane has.
 */
function SlotStrip({ page, tabs, slotId, state, isFocused, stripActions }: SlotViewProps) {
  const define = useTabDefinitions(page.contents, tabs.close)
  // A selection for which `define` gives nothing is left out of the strip, though it remains in
  // the state.
  const definitions = state.tabs.flatMap((selection): TabDefinition[] => {
    const key = selectionKey(selection)
    const definition = define(
      selection,
      <TabPanelFrame taskId={page.task.id} tabKey={key} isPreview={false} onPromote={tabs.promote}>
        <TabContent page={page} selection={selection} active={key === state.activeKey} isNamed={false} />
      </TabPanelFrame>,
    )
    return definition ? [definition] : []
  })
  // `TabStrip` takes an undefined id where the state has null. `actions` is left out altogether
  // when there are none, instead of being passed as undefined.
  return (
    <TabStrip
      tabs={definitions}
      activeId={state.activeKey ?? undefined}
      paneFocused={isFocused}
      onSelect={tabs.activate}
      onClose={tabs.close}
      onReorder={(keys) => tabs.order(slotId, keys)}
      {...(stripActions !== undefined && { actions: <>{stripActions}</> })}
    />
  )
}

/** One pane, or several side by side. What is open in one stays as it is when another comes beside it. */
function SlotPanes({ page, tabs, slotId, state, controlsOf }: SlotViewProps) {
  const { activeKey, previewKey } = state
  // Runs parallel to `state.tabs`: the key at an index belongs to the tab at that index.
  const keys = state.tabs.map(selectionKey)
  return (
    <SplitRow
      splitId={`${page.task.id}:${slotId}`}
      paneIds={keys}
      render={(index) => {
        // `SplitRow` counts along `paneIds`, which is `keys`, so the index is valid for both
        // arrays and the assertions hold.
        const [selection, key] = [state.tabs[index]!, keys[index]!]
        // A pane that is alone is not marked as focused, as there is no other to tell it from. Its
        // close button hides the slot, whereas one of several panes closes its own tab.
        const isAlone = keys.length === 1
        // Pressing or focusing anything in a pane makes its tab active. The section around it
        // activates the slot first, because capturing runs from the outside in.
        return (
          <div
            {...{ [contentAttribute]: key }}
            data-pane-focused={!isAlone && key === activeKey}
            className={styles.pane}
            onPointerDownCapture={() => tabs.activate(key)}
            onFocusCapture={() => tabs.activate(key)}
          >
            <TabPanelFrame taskId={page.task.id} tabKey={key} isPreview={key === previewKey} onPromote={tabs.promote}>
              <TabContent
                page={page}
                selection={selection}
                active={key === activeKey}
                isNamed
                controls={
                  <>
                    {controlsOf(selection)}
                    <ClosePanelButton onClose={() => (isAlone ? tabs.hideSlot(slotId) : tabs.close(key))} />
                  </>
                }
              />
            </TabPanelFrame>
          </div>
        )
      }}
    />
  )
}

/** On a phone, panels are left by going to another one. */
export const ClosePanelButton = (props: Pick<ComponentProps<typeof TabCloseButton>, 'onClose' | 'label'>) => (
  <span className={styles.closePanel}>
    <TabCloseButton kind="pane" {...props} />
  </span>
)
