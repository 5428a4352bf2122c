/*
 * Shows one issue or pull request in a column beside the list, or in its place when compact. The
 * item comes from two sources: the answer read for the link, and the copy in lists that are
 * already loaded, which fills in until that answer is there. `ItemPreviewPane` settles which one
 * counts and draws the header; the body then passes the item to `ItemStarts`, `EarlierTasks` and
 * `PreviewPanel`. Opening, pinning, maximizing and closing all go through the caller's `panels`,
 * so the pane keeps no such state itself.
 */
import { Archive, MessageSquare, PanelTop } from 'lucide-react'
import { useMemo } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import { useIsHidden } from '#ui/components/panes/hidden-scope.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIssueList } from '#ui/providers/data/issues/issue-lists.ts'
import { useAllPullRequests } from '#ui/providers/data/lists/pull-request-lists.ts'
import { PreviewPanel } from '#ui/session/previews/preview-panel.tsx'
import { usePreviewedItem } from '#ui/providers/previews/use-previewed-item.ts'
import { PromptTooltip } from '#ui/tasks/actions/prompt-tooltip.tsx'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { PreviewBackButton } from '#ui/tasks/panes/pane-controls.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { PreviewActionsMenu } from '#ui/tasks/panes/preview-actions.tsx'
import { PreviewHeaderControls } from '#ui/tasks/panes/preview-header-controls.tsx'
import { ProviderReadNotice } from '#ui/providers/previews/provider-read-notice.tsx'
import type { OpenItemLink } from '../items/open-item-links.ts'
import {
  dashboardItemsFromProviders,
  linkedTaskOf,
  linkedTasksByAddress,
  type LinkedTasks,
} from '../items/provider-items.ts'
import { addressOfItem } from '../items/todo-item.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { usePanelLinkedTaskHistory } from '../panels/use-panel-linked-task-history.ts'
import { ListToggle } from '../preview/list-toggle.tsx'
import { PanelItems } from '../preview/panel-items.tsx'
import previewStyles from '../preview/preview.module.css'
import { actionsForItem, useItemActions } from './item-actions.ts'
import styles from './todo.module.css'
import { useItemStarts } from './use-item-starts.ts'

interface ItemPreviewPaneProps {
  id: string
  link: OpenItemLink
  panels: OpenPanels
  /** The column takes the place of the list. */
  compact: boolean
}

/** An issue or a pull request beside the list, and what can be started from it. */
export function ItemPreviewPane({ id, link, panels, compact }: ItemPreviewPaneProps) {
  const t = useTranslation()
  const isHidden = useIsHidden()
  // `told` has three cases: `undefined` while there is no answer, `null` when the item is missing,
  // and otherwise the item.
  const { item: told, isReading, readAgain } = usePreviewedItem(link)
  const listed = useListedItem(id)
  // Only `undefined` falls back to the list. A `null` has to stand, so `??` would be wrong here:
  // it would show the listed copy of an item that the answer says is missing.
  const item = told === undefined ? listed : told
  const { providerId, title, url } = link
  // Closing is a toggle, so it counts on this panel being open.
  const close = () => panels.toggle(id)
  const isAlone = panels.soloId === id
  // Used in two places below. Above an item that only the list could give, `listed` is set and
  // `known` is `earlier`; in an otherwise empty body there is no listed copy, so it is `link`.
  const silence = (
    <ProviderReadNotice
      providerId={providerId}
      known={listed ? 'earlier' : 'link'}
      retrying={false}
      onRetry={readAgain}
    />
  )
  // The title and address come from the link, so the header is complete before any item is there.
  // When compact there is no list beside the pane, hence a back button in place of the list
  // toggle, and no maximizing or panel actions.
  return (
    <>
      <PaneToolbar aria-label={title} className={previewStyles.header}>
        {compact ? (
          <PreviewBackButton shortcutShown={false} onClose={panels.showList} />
        ) : (
          <ListToggle itemId={id} panels={panels} />
        )}
        <TruncationTooltip content={title}>
          <h2 className={styles.columnTitle}>{title}</h2>
        </TruncationTooltip>
        <PreviewHeaderControls
          pin={{ pinned: panels.pinned.includes(id), onToggle: () => panels.togglePin(id) }}
          maximize={compact ? undefined : { maximized: isAlone, onToggle: () => panels.toggleSolo(id) }}
          active={panels.active === id && !isHidden}
          compact={compact}
          condensed={false}
          terminalLabelShedAt={0}
          onClose={close}
          menu={
            <PreviewActionsMenu
              compact={false}
              address={{ url, provider: providerId }}
              onClose={close}
              panelActions={!compact && <PanelItems taskId={id} panels={panels} parts={dropdownMenuParts} />}
            />
          }
        />
      </PaneToolbar>
      <div className={styles.columnBody}>
        {item ? (
          <>
            <ItemStarts item={item} />
            <EarlierTasks panelId={id} item={item} />
            <PreviewPanel
              item={item}
              showsTitle={false}
              notice={told === undefined && (isReading ? <LoadingStatus label={t('common.loading')} /> : silence)}
            />
          </>
        ) : item === null ? (
          <p className={styles.hint}>{t('providers.preview.missing', { provider: providerNames[providerId] })}</p>
        ) : isReading ? (
          <LoadingStatus label={t('common.loading')} />
        ) : (
          silence
        )}
      </div>
    </>
  )
}

/**
 * The lookup below only needs the item itself, so it passes no linked tasks.
 */
const noLinkedTasks: LinkedTasks = new Map()

/** An item as the person's lists have it: there at once, and also while its host is silent. */
function useListedItem(id: string): DashboardItem | undefined {
  // With `enabled: false` the pane uses the lists as they are and doesn't start reading them
  // itself.
  const { data: issues } = useIssueList({ enabled: false })
  const { data: pullRequests } = useAllPullRequests(undefined, { enabled: false })
  return useMemo(() => {
    const lists = {
      issues: issues?.pages.flatMap((page) => page.issues) ?? [],
      pullRequests: pullRequests?.pages.flatMap((page) => page.pullRequests) ?? [],
    }
    // Gives `undefined` for an item that is on none of the loaded pages, which sends the pane on
    // to its loading or silence case.
    return dashboardItemsFromProviders(lists, noLinkedTasks).find((item) => item.id === id)
  }, [id, issues, pullRequests])
}

/** Archived tasks that worked on the item. */
function EarlierTasks({ panelId, item }: { panelId: string; item: DashboardItem }) {
  const t = useTranslation()
  const revealTask = useRevealTask()
  const url = addressOfItem(item)
  const issues = item.kind === 'issue' ? [item.issue] : noIssues
  const history = usePanelLinkedTaskHistory({ kind: item.kind, panelId, urls: [url], issues })
  // The history is keyed by address and may have no entry for this one yet. That counts as no
  // tasks, and the section is left out rather than drawn empty.
  const tasks = history[url]?.filter(({ status }) => status === 'archived') ?? []
  if (tasks.length === 0) return null
  return (
    <section aria-label={t('dashboard.todo.earlierTasks')} className={styles.earlier}>
      <h3>{t('dashboard.todo.earlierTasks')}</h3>
      {tasks.map((task) => (
        <Button key={task.id} variant="ghost" size="sm" onClick={() => revealTask({ taskId: task.id })}>
          <Archive aria-hidden />
          {task.name}
        </Button>
      ))}
    </section>
  )
}

/**
 * Declared below its use, which works because `EarlierTasks` reads it only when it renders, after
 * the module has run.
 */
const noIssues: readonly never[] = []

/** The task that works on the item, or what a new one can begin with. */
function ItemStarts({ item }: { item: DashboardItem }) {
  const t = useTranslation()
  const revealTask = useRevealTask()
  const { run, compose, startingItemIds, dialog } = useItemStarts()
  // The order matters, as the first action may be drawn as the main one. On the person's own pull
  // request with `changes-requested`, for example, `actionsForItem` asks for
  // `default-address-feedback` first, unless the automatic pick is turned off.
  const actions = actionsForItem(item, useItemActions())
  const { data: tasks } = useTasks()
  const linkedTasks = useMemo(() => linkedTasksByAddress(tasks ?? []), [tasks])
  const { url } = itemRecord(item)
  // The lookup key is made from address and kind together and has to match the keys of the map. An
  // item without tasks gives an empty list, not `undefined`.
  const task = linkedTaskOf({ linkedTasks: linkedTasks.get(linkUrlKey(url, item.kind)) ?? [] })
  // Disables every action of this item while one is starting, so a second press can't start
  // another. Composing stays possible.
  const isStarting = startingItemIds.includes(item.id)
  // At most one button is primary. With three actions and no task it is the first action; with a
  // linked task it is the one that opens the task, and all three actions are secondary. `dialog`
  // comes from `useItemStarts` and has to be drawn here for it to appear.
  return (
    <div role="group" aria-label={t('dashboard.todo.starts')} className={styles.starts}>
      {task && (
        <Button variant="primary" size="sm" onClick={() => revealTask({ taskId: task.id })}>
          <PanelTop aria-hidden />
          {t('dashboard.todo.openTask', { name: task.name })}
        </Button>
      )}
      {actions.map((action, index) => (
        <PromptTooltip key={action.id} prompt={action.content}>
          <Button
            variant={index === 0 && !task ? 'primary' : 'secondary'}
            size="sm"
            disabled={isStarting}
            onClick={() => run(item, action)}
          >
            {action.title}
          </Button>
        </PromptTooltip>
      ))}
      <Button variant="ghost" size="sm" onClick={() => compose(item)}>
        <MessageSquare aria-hidden />
        {t('dashboard.todo.compose')}
      </Button>
      {dialog}
    </div>
  )
}
