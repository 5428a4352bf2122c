/*
 * Shows one task's resources through a set of sibling parts that each fetch what they need by task
 * id or address. `TaskPanel` holds the pinned, maximized and open state and passes the worktrees
 * down. `Worktrees` and `Guidance` meet in the module's anchor registry and in the name
 * `worktrees`: the first attaches its element and registers a focus region, the second looks up
 * that anchor and asks for the focus. `Panels` resolves a mix of task ids and pull request
 * addresses into one list.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useRef, useState } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { promptPresets } from '#contract/prompts/presets.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { useTaskResourcesGuard } from '#ui/tasks/uncalled/use-task-resources-guard.tsx'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import { AccountAvatar } from '#ui/tasks/uncalled/account-avatar.tsx'
import { createAnchorPresence, createAnchorRegistry } from '#ui/tasks/guidance/anchors.ts'
import { chooseCallout } from '#ui/tasks/guidance/choose-callout.ts'
import { requestRegionFocus, useFocusRegion } from '#ui/tasks/uncalled/focus-regions.ts'
import { useSetupChecklist } from '#ui/tasks/guidance/setup-checklist.ts'
import { AggregateWorktreeIcon } from '#ui/tasks/uncalled/aggregate-worktree-icon.tsx'
import { useCollapsedSections } from '#ui/tasks/panes/chips/collapsed-sections.ts'
import { OpenLinkButton } from '#ui/tasks/panes/chips/open-link-button.tsx'
import { relatedSections } from '#ui/tasks/panes/chips/related-sections.ts'
import { resolvePanelItems, resolvePanelLookups, type PanelEntry } from '#ui/tasks/uncalled/panel-items.ts'
import { PreviewActionsMenu } from '#ui/tasks/panes/preview-actions.tsx'
import { PreviewContextMenu } from '#ui/tasks/panes/preview-context-menu.tsx'
import { PreviewHeaderControls } from '#ui/tasks/panes/preview-header-controls.tsx'
import { RefreshLinksButton } from '#ui/tasks/panes/worktrees/refresh-links-button.tsx'
import { useWorktreeRemovalChecks } from '#ui/tasks/uncalled/removal-checks.ts'
import { terminalTabLabels } from '#ui/tasks/panes/worktrees/terminal-labels.ts'

/**
 * `anchorId` has to be the same string that `Worktrees` attaches and `Guidance` registers. With
 * another one the required anchor would not be among those present.
 */
const callout = { id: 'look', anchorId: 'worktrees', priority: 1, anchorPolicy: 'required', views: ['panel'] } as const
/**
 * Lives outside the components because two siblings share it: `Worktrees` attaches its element,
 * and `Guidance` asks for the target before it draws the note.
 */
const anchors = createAnchorRegistry()

/** A task in a panel beside a list: its worktrees with what they hold, and all that has to do with it. */
export function TaskPanel({ taskId, pull }: { taskId: string; pull: string }) {
  const t = useTranslation()
  const { data: resources = [] } = useTaskResources(taskId)
  // Until the resources arrive the default is an empty list, so the parts below start with no
  // worktrees instead of waiting.
  const worktrees = resources.filter((resource) => resource.kind === 'worktree')
  const [isPinned, setPinned] = useState(true)
  const [isMaximized, setMaximized] = useState(true)
  // Nothing sets this back to true. A closed panel stays closed until it is mounted anew, also
  // when it gets another `taskId`.
  const [isOpen, setOpen] = useState(true)
  const close = () => setOpen(false)
  const address = { url: pull, provider: 'github' } as const
  // Comes after all hooks, so closing doesn't change their number. The parts below unmount, and
  // `Worktrees` thereby detaches its anchor.
  if (!isOpen) return <p>Closed</p>
  return (
    <section id="panel" aria-label="Panel" tabIndex={-1}>
      <PreviewContextMenu compact={false} address={address} onClose={close}>
        <header style={{ display: 'flex' }}>
          <AccountAvatar name="Ada Lovelace" avatarUrl={undefined} authenticated />
          <h2>{t('taskPreview.resources')}</h2>
          <RefreshLinksButton taskId={taskId} scope={{ worktrees: true }} />
          <PreviewHeaderControls
            active
            compact={false}
            condensed={false}
            terminalLabelShedAt={0}
            pin={{ pinned: isPinned, onToggle: () => setPinned(!isPinned) }}
            maximize={{ maximized: isMaximized, onToggle: () => setMaximized(!isMaximized) }}
            onClose={close}
            menu={<PreviewActionsMenu compact={false} address={address} onClose={close} />}
          />
        </header>
      </PreviewContextMenu>
      <Worktrees worktrees={worktrees} />
      <Related taskId={taskId} />
      <Panels ids={[taskId, pull, 'https://github.com/ada/shop/pull/999']} />
      <Guidance taskId={taskId} />
    </section>
  )
}

function Worktrees({ worktrees }: { worktrees: readonly WorktreeResource[] }) {
  // State instead of a ref: when React hands over the element, the component renders again, and
  // the focus region and the anchor effect get the real element in place of null.
  const [list, setList] = useState<HTMLElement | null>(null)
  const { inputs } = useWorktreeRemovalChecks(worktrees)
  const { data: terminals = [] } = useTerminals()
  // The button is looked up when the region asks for it, so it is the first one in the list at
  // that moment.
  useFocusRegion(
    'worktrees',
    list,
    () => list?.querySelector('button'),
    () => undefined,
  )
  // What `attach` returns becomes the effect's cleanup. It runs when the element changes or goes
  // away, so the registry doesn't keep an element that has left the page.
  useEffect(() => (list ? anchors.attach('worktrees', list) : undefined), [list])
  // Lets the terminal labels find a branch by worktree id. A worktree without a branch gets an
  // empty string, which keeps every value a string.
  const branches = new Map(worktrees.map(({ worktreeId, branch }) => [worktreeId, branch ?? '']))
  return (
    <div ref={setList}>
      <AggregateWorktreeIcon
        entries={[{ kind: 'worktree', count: worktrees.length, mergedCount: 0, hasChanges: false }]}
      />
      <Button>Worktrees</Button>
      <ul aria-label="Terminals">
        {terminalTabLabels(terminals, branches, true).map(({ id, primary, ordinal }) => (
          <li key={id}>{[primary, ordinal].filter(Boolean).join(' ')}</li>
        ))}
      </ul>
      <ul aria-label="Lost">
        {inputs.map(({ worktree, guard }) => (
          <li key={worktree.worktreeId}>{guard && `${worktree.branch}: ${guard.uncommittedFiles}`}</li>
        ))}
      </ul>
    </div>
  )
}

function Related({ taskId }: { taskId: string }) {
  const { data: resources = [] } = useTaskResources(taskId)
  const { collapsed, toggle } = useCollapsedSections('items-page')
  const links = resources.filter((resource) => resource.kind === 'link')
  // The number on a button counts all rows of the section, while an open section draws just those
  // of kind `link`.
  return relatedSections(links, resources, []).map(({ kind, rows }) => (
    <div key={kind}>
      <Button aria-expanded={!collapsed.has(kind)} onClick={() => toggle(kind)}>
        {kind} {rows.length}
      </Button>
      {!collapsed.has(kind) &&
        rows.map(
          (row) =>
            row.kind === 'link' && (
              <OpenLinkButton key={row.link.id} label={row.link.url} url={row.link.url} isTabStop />
            ),
        )}
    </div>
  ))
}

/** What the address of a dashboard names, whether or not a list has it. */
function Panels({ ids }: { ids: readonly string[] }) {
  const { provider } = useBackendClient()
  const { data: tasks } = useTasks()
  // The ids go by position: the task comes first and is skipped here, then the pull request, then
  // an address that is meant not to be found. The defaults cover a shorter list.
  const [, pull = '', missing = ''] = ids
  // Turns an answer without a row into `gone`, so that a pull request that isn't there is a result
  // and not a failure. A call that throws still makes the query fail.
  const read = async (url: string): Promise<PanelEntry> => {
    const row = await provider.getPullRequest({ providerId: 'github', url })
    return row ? { kind: 'pull-request', row } : { kind: 'gone' }
  }
  // Both hooks are written out, so their number stays the same however many ids come in. The keys
  // start with `panel` because the page keeps the bare row under `[url]`, and these hold a
  // `PanelEntry`. Without retries a failure shows at once, not after the library's usual repeats.
  const queries = new Map([
    [pull, useQuery({ queryKey: ['panel', pull], queryFn: () => read(pull), retry: false })],
    [missing, useQuery({ queryKey: ['panel', missing], queryFn: () => read(missing), retry: false })],
  ])
  // While the tasks load, `new Map(undefined)` gives an empty pool. `tasksLoaded` is what tells
  // that apart from a task that isn't in the list.
  const items = resolvePanelItems(ids, {
    pool: new Map(tasks?.map((task) => [task.id, { kind: 'task', id: task.id, task }])),
    lookups: resolvePanelLookups([pull, missing], () => true, queries, false),
    pendingLaunch: () => undefined,
    // An id that starts with `https:` is a pull request, any other a task. Of the three ids that
    // the panel passes, the last two are thus `pr`.
    subjectOf: (id) => (id.startsWith('https:') ? 'pr' : 'task'),
    title: (subject) => subject,
    tasksLoaded: tasks !== undefined,
    signedOut: false,
  })
  // A placeholder shows its status, a pull request its title and anything else its kind, so the
  // text of a row tells how its id was resolved.
  return (
    <ul aria-label="Panels">
      {items.map((item) => (
        <li key={item.id}>{item.kind === 'placeholder' ? item.status : item.kind === 'pr' ? item.title : item.kind}</li>
      ))}
    </ul>
  )
}

/** Leads a new person to the worktrees, and a guarded action to the task's own items. */
function Guidance({ taskId }: { taskId: string }) {
  const { progress, ready } = useSetupChecklist()
  const [present, setPresent] = useState<ReadonlySet<string>>(new Set())
  // The ref keeps the first presence object through later renders, so registering and its cleanup
  // reach the same one. `onChange` puts the anchors into state, and that render runs
  // `chooseCallout` again with them.
  const presence = useRef(createAnchorPresence({ onChange: setPresent, onDuplicate: () => {} }))
  useEffect(() => presence.current.register('worktrees'), [])
  const choice = chooseCallout([callout], () => true, {
    ready,
    view: 'panel',
    forced: null,
    anchorsPresent: present,
    anchorsGivenUp: new Set(),
    answeredThisVisit: false,
    automaticCallouts: true,
    replayAll: false,
  })
  // `told` stays empty until the guard runs the callback that it gets below. The dialog has to be
  // drawn for the guard to be able to ask anything.
  const { guard, dialog } = useTaskResourcesGuard()
  const [told, setTold] = useState('')
  // Has to name the same issue as the `ref` and the button's label, number 7.
  const url = 'https://github.com/ada/shop/issues/7'
  return (
    <>
      {choice && 'callout' in choice && anchors.target('worktrees') && (
        <p role="note">
          Set up {progress.done} of {progress.total}
        </p>
      )}
      <Button onClick={() => requestRegionFocus('worktrees')}>Back to the worktrees</Button>
      <Button onClick={() => void guard(taskId, [{ kind: 'issue', url, ref: '#7' }], () => setTold('Told'))}>
        {promptPresets[0]?.title} #7
      </Button>
      <p>{told}</p>
      {dialog}
    </>
  )
}
