/*
 * Lays out the open panels as resizable columns, as a grid, or with one panel alone, and keeps a
 * few closed ones mounted but hidden. Each id is resolved to a task, a linked item, a pending
 * launch or a loading place, which decides what its column renders. An IntersectionObserver
 * reports the columns to one shared tracker, and each column subscribes to that tracker to learn
 * whether it is hidden or far. Focus or a press in a column activates it, and page commands then
 * act on the active panel.
 */
import {
  Activity,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type CSSProperties,
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
} from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { HiddenScope } from '#ui/components/panes/hidden-scope.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { isFocusLost } from '#ui/components/primitives/layers/focused-element.ts'
import { keepInView } from '#ui/foundation/helpers/scrolling.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { usePendingLaunches } from '#ui/tasks/launch/pending-launches.ts'
import { PendingLaunchPane } from '#ui/tasks/launch/stage/pending-launch-view.tsx'
import { FileOverlayHost } from '#ui/tasks/resources/files/file-overlay.tsx'
import { openItemLinks, type OpenItemLink } from '../items/open-item-links.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { focusPanel, findNextRegion, panelIdAttribute } from '#ui/shell/panels/panel-focus.ts'
import { PanelSwitcher } from '../panels/panel-switcher.tsx'
import { usePanelFocusHotkeys } from '../panels/use-panel-focus-hotkeys.ts'
import { ColumnSeparator } from './column-separator.tsx'
import { ItemPreviewPane } from '../todo/item-preview-pane.tsx'
import { DashboardPreviewColumn } from './preview-column.tsx'
import { PreviewPanelLoading } from './preview-panel-loading.tsx'
import { PreviewNearnessTracker } from './preview-nearness.ts'
import { useColumnResize } from './use-column-resize.ts'
import { usePreviewStripWheel } from './use-preview-strip-wheel.ts'
import styles from './preview.module.css'

interface PreviewStripProps {
  panels: OpenPanels
  /** One column at a time, in the place of the list. */
  compact: boolean
}

/**
 * At most one of `task`, `link` and `isLoading` is set. With none of them, the panel is a pending
 * launch.
 */
interface FoundPanel {
  id: string
  name: string
  task?: TaskSummary
  link?: OpenItemLink
  /** Nobody knows yet what it is. */
  isLoading?: true
}

/** Columns that were just closed stay as they are for a while: a person may come back to them. */
const mostRetained = 3

/**
 * Closed ids, the latest first. Going from [a, b, c] to [b] retains [c, a]; closing b then gives
 * [b, c, a], and opening a again leaves [b, c]. Whatever falls beyond the limit is unmounted and
 * loses its state.
 */
function useRetainedIds(open: readonly string[]): readonly string[] {
  const [state, setState] = useState({ open, retained: [] as readonly string[] })
  // Compared by reference. Setting state while rendering runs the component again at once, and
  // that second pass must get the same array to stop here; an array built during the render itself
  // would loop.
  if (state.open === open) return state.retained
  const left = [...state.open.toReversed(), ...state.retained].filter((id) => !open.includes(id))
  const retained = [...new Set(left)].slice(0, mostRetained)
  setState({ open, retained })
  return retained
}

/** The tasks that are open beside the list, side by side. */
export function DashboardPreviewStrip({ panels, compact }: PreviewStripProps) {
  const t = useTranslation()
  const strip = useRef<HTMLDivElement>(null)
  const spacer = useRef<HTMLDivElement>(null)
  const resize = useColumnResize(strip, spacer)
  const [nearness] = useState(() => new PreviewNearnessTracker())
  const { data: tasks } = useTasks()
  const launches = usePendingLaunches()
  const { open, pinned, active, soloId, formation } = panels
  // The one panel that covers the others. In compact mode this is the active one, whatever
  // `soloId` says; null means that nothing is covered.
  const aloneId = compact ? active : soloId
  // A single panel gets no grid. The column count is the square root rounded up, so 5 panels give
  // 3 columns.
  const isGrid = formation === 'grid' && aloneId === null && open.length > 1
  // Column widths, separators and the wheel handling apply only while the panels stand in one row.
  const isSized = aloneId === null && !isGrid
  const retained = useRetainedIds(open)
  usePreviewStripWheel(strip, isSized)

  // A string, so that the effect below runs again when ids are opened, closed or reordered, and
  // not merely because the array is a new one.
  const openKey = open.join('\n')
  useEffect(() => {
    const root = strip.current
    if (!root) return
    // The root margin adds 320px on the left and right, so a column counts as visible shortly
    // before it scrolls in.
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          const id = target.getAttribute(panelIdAttribute)
          // A column that was closed after it was observed has lost this attribute or left the
          // document. Its last entry must not count as a report about an open column.
          if (id !== null && target.isConnected) nearness.report(id, isIntersecting)
        }
      },
      { root, rootMargin: '0px 320px' },
    )
    for (const column of root.querySelectorAll(`[${panelIdAttribute}]`)) observer.observe(column)
    // This also runs before each new observer, not just on unmount. Waiting timers can be dropped
    // then, because a new observer delivers a first entry for every element it observes, and so
    // each column is reported afresh.
    return () => {
      observer.disconnect()
      nearness.cancelTimers()
    }
  }, [nearness, openKey])
  // It depends on `aloneId` as well: when a panel stops standing alone, the others take up room
  // again and the active one may be out of view.
  useEffect(() => {
    const column = strip.current?.querySelector(`[${panelIdAttribute}="${CSS.escape(active ?? '')}"]`)
    return column && strip.current ? keepInView(column, strip.current, 'x') : undefined
  }, [active, aloneId])

  // Focus that rests on something still visible is left where it is.
  useEffect(() => {
    // Whoever was in the panel that this one covers goes on here.
    if (soloId !== null && (isFocusLost() || !document.activeElement?.checkVisibility())) focusPanel(soloId)
  }, [soloId])

  // Without the grid's ref, moving up and down is disabled.
  usePanelCommands(panels, isGrid ? strip : undefined)
  const tasksById = new Map(tasks?.map((task) => [task.id, task]))
  const links = usePageValue(openItemLinks)
  // Gives a list of one or none, so that `flatMap` drops ids that lead nowhere. A task comes
  // before a link and a launch: once a launched task is in the list, its column goes over from the
  // launch to the task under the same id.
  const find = (id: string): FoundPanel[] => {
    const task = tasksById.get(id)
    if (task) return [{ id, name: task.name, task }]
    const link = links[id]
    if (link) return [{ id, name: link.title, link }]
    const pending = launches.find(({ launch }) => launch.taskId === id)
    // While the tasks haven't loaded, an unknown id may still turn out to be one. Once they have,
    // it is left out.
    if (!pending && !tasks) return [{ id, name: t('common.loading'), isLoading: true }]
    return pending ? [{ id, name: pending.launch.taskName || t('sessions.action.newTask') }] : []
  }
  const shown = open.flatMap(find)
  // Taken from what is rendered and not from `open`, which may end in an id that was left out. The
  // last column gets no separator.
  const lastId = shown.at(-1)?.id
  // Open and retained columns stand in one list with the id as key. Closing a panel therefore
  // moves its column within the list instead of unmounting it, which is what keeps its state.
  return (
    <div
      ref={strip}
      role="group"
      aria-label={t('dashboard.panels.label')}
      className={mergeClassNames(styles.strip, isGrid && styles.grid)}
      style={isGrid ? ({ '--columns': Math.ceil(Math.sqrt(open.length)) } as CSSProperties) : undefined}
    >
      {[...shown, ...retained.flatMap(find)].map(({ id, name, task, link, isLoading }) => (
        <PreviewStripColumn
          key={id}
          id={id}
          name={name}
          nearness={nearness}
          pinned={pinned.includes(id)}
          active={active === id}
          covered={aloneId !== null && aloneId !== id}
          retained={!open.includes(id)}
          style={isSized ? resize.styleOf(id, id === lastId) : undefined}
          edge={isSized && id !== lastId && <ColumnSeparator id={id} name={name} resize={resize} />}
          onActivate={() => panels.activate(id)}
        >
          {task ? (
            <FileOverlayHost>
              <DashboardPreviewColumn task={task} panels={panels} compact={compact} />
            </FileOverlayHost>
          ) : link ? (
            <ItemPreviewPane id={id} link={link} panels={panels} compact={compact} />
          ) : isLoading ? (
            <PreviewPanelLoading compact={compact} onClose={() => panels.toggle(id)} onBack={panels.showList} />
          ) : (
            <PendingLaunchPane taskId={id} onLeave={() => panels.toggle(id)} />
          )}
        </PreviewStripColumn>
      ))}
      <div ref={spacer} aria-hidden className={styles.spacer} />
      <PanelSwitcher panels={shown} open={open} active={active} onPick={panels.activate} />
    </div>
  )
}

interface PreviewStripColumnProps {
  id: string
  name: string
  nearness: PreviewNearnessTracker
  pinned: boolean
  active: boolean
  /** Another one has the whole view. */
  covered: boolean
  /** The column was closed, and keeps its state. */
  retained: boolean
  /**
   * Undefined in a grid, and while one panel stands alone.
   */
  style: CSSProperties | undefined
  /** What sizes it. */
  edge: ReactNode
  onActivate: () => void
  children: ReactNode
}

function PreviewStripColumn(props: PreviewStripColumnProps) {
  const { id, name, nearness, pinned, active, covered, retained, style, edge, onActivate, children } = props
  // Both reads below return plain booleans, so news from the tracker renders the column again only
  // if one of its own answers has changed.
  const subscribe = (listener: () => void) => nearness.subscribe(id, listener)
  // Being covered hides even a pinned column; pinning only helps against scrolling out of sight.
  // This value lags behind by the tracker's delay, whereas `isNear` below follows at once and only
  // sets a class.
  const isHidden = useSyncExternalStore(subscribe, () => nearness.isHidden(id, pinned)) || covered
  const isNear = useSyncExternalStore(subscribe, () => nearness.isNear(id)) && !covered
  // Bound to the capture phase, so the column becomes active even if something inside stops the
  // event. Only the separator that is a direct child is exempt; one deeper in the content
  // activates the column like anything else.
  const enter = ({ currentTarget, target }: SyntheticEvent) => {
    // Whoever sizes a column doesn't work in it yet, and it must not slide away from under the pointer.
    const isEdge = target instanceof Element && target.role === 'separator' && target.parentElement === currentTarget
    if (!isEdge) onActivate()
  }
  // A retained column carries its id in another attribute, so the observer's query and the search
  // for the active column pass it by. The hidden `Activity` keeps its state and DOM but cleans up
  // its effects, while a column that is merely covered keeps its effects running.
  return (
    <section
      {...{ [retained ? 'data-retained-column-id' : panelIdAttribute]: id }}
      aria-label={name}
      aria-hidden={retained || undefined}
      tabIndex={-1}
      hidden={covered || retained}
      style={style}
      data-active={active}
      className={mergeClassNames(styles.column, !isNear && styles.far)}
      onFocusCapture={enter}
      onPointerDownCapture={enter}
    >
      <Activity mode={retained ? 'hidden' : 'visible'}>
        <HiddenScope hidden={isHidden || retained} reason="out-of-view" defersAttach allowsAutoFocus={pinned}>
          {children}
        </HiddenScope>
      </Activity>
      {edge}
    </section>
  )
}

/** `grid`: what several rows of panels stand in. */
function usePanelCommands(panels: OpenPanels, grid: RefObject<HTMLElement | null> | undefined): void {
  const { open, active } = panels
  // Takes undefined because a number hotkey can point past the last panel: 5 with three panels
  // open does nothing.
  const go = (id: string | undefined) => {
    if (id === undefined) return
    panels.activate(id)
    focusPanel(id)
  }
  // The next region need not be a panel. One without a panel id is just focused, and the active
  // panel stays as it is.
  function cycleRegion(direction: 1 | -1): void {
    const next = findNextRegion(direction)
    const id = next?.getAttribute(panelIdAttribute)
    if (id) go(id)
    else next?.focus()
  }
  usePanelFocusHotkeys((number) => go(open[number - 1]), cycleRegion)
  const act = (action: (id: string) => void) => () => active !== null && action(active)
  usePageCommand('maximize-panel', act(panels.toggleSolo), active !== null)
  // Off for the first panel, and also without an active one, since the index is -1 then.
  usePageCommand(
    'move-panel-left',
    act((id) => panels.move(id, -1)),
    open.indexOf(active ?? '') > 0,
  )
  usePageCommand(
    'move-panel-right',
    act((id) => panels.move(id, 1)),
    active !== null && open.at(-1) !== active,
  )
  /** The panels that stand in one row now. */
  const readColumns = () =>
    grid?.current ? getComputedStyle(grid.current).gridTemplateColumns.split(' ').length : open.length
  // Moves by a whole row. The computed style lists one width per column, so "400px 400px 400px"
  // counts as 3 and the panel goes back 3 places. It is read when the command runs, so it fits the
  // layout of that moment.
  usePageCommand(
    'move-panel-up',
    act((id) => panels.move(id, -readColumns())),
    grid !== undefined && active !== null,
  )
  usePageCommand(
    'move-panel-down',
    act((id) => panels.move(id, readColumns())),
    grid !== undefined && active !== null,
  )
  usePageCommand('close-tab', act(panels.toggle), active !== null)
}
