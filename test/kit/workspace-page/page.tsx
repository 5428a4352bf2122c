/*
 * Draws a bare page around the real session, place and terminal components of one task, so that
 * they can be worked without the rest of the app. The task id and the token are read from the
 * address once, while the module loads, and the components take the id from there instead of
 * through props. Sessions and places stand in a pane stack on the left, terminals in a tab strip
 * on the right. The parts share no state with one another here: what they show in common comes
 * from the data hooks.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import terminalEvents from '#ui/foundation/terminals/terminals.events.ts'
import { SessionCardDetails } from '#ui/session/cards/session-card-details.tsx'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { useCloseTerminal, useStartTerminal, useTerminals } from '#ui/session/terminal/list/terminal-actions.ts'
import { newSessionFromSourceRequest } from '#ui/session/workspace/sources/new-session-from-source.ts'
import { useSessionPlaces } from '#ui/session/workspace/sources/session-places.ts'
import { useQueuedNewSessionFromSource } from '#ui/session/workspace/sources/use-new-session-from-source.ts'
import { PaneStack, type StoredPaneStates } from '#ui/session/uncalled/pane-stack.tsx'
import { TabStrip } from '#ui/session/workspace/strips/tab-strip.tsx'
import { NewTerminalMenu } from '#ui/session/workspace/terminals/new-terminal-menu.tsx'
import { groupTaskTerminalsByWorktree } from '#ui/session/workspace/terminals/task-terminals.ts'
import { rerunRequestOf, TaskTerminalTab } from '#ui/session/workspace/terminals/task-terminal-tab.tsx'
import { TerminalCloseConfirmDialog, useTerminalCloseRequest } from '#ui/session/workspace/terminals/terminal-close.tsx'
import { useTerminalCommandRerun } from '#ui/session/workspace/terminals/use-terminal-command-rerun.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { drawPage } from '../draw-page.tsx'

// The sessions, places and terminals of a task, as the address names it: `?token=…&task=ID`.

const parameters = new URLSearchParams(location.search)
/**
 * A missing `task` becomes an empty string, so the hooks below get a string in either case.
 */
const taskId = parameters.get('task') ?? ''
const client = createHttpTransport({ token: parameters.get('token') ?? '' })

function Sessions() {
  // Until the data has arrived the list is empty, and the `ul` is there already with an empty
  // `data-started`.
  const { data: sessions = [] } = useTaskSessions(taskId)
  const [started, setStarted] = useState<string[]>([])
  // The callback appends with an updater function, so two starts that report before the next
  // render are both kept. After `a` and then `b`, `data-started` reads `a,b`.
  const startFrom = useQueuedNewSessionFromSource(taskId, (id) => setStarted((ids) => [...ids, id]))
  return (
    <ul aria-label="Sessions" data-started={started.join()}>
      {sessions.map((session) => {
        const { id, label, adapterId, accountId, sourceSessionId } = session
        // Spreading a falsy value adds nothing, so a session without a source has no
        // `sourceSessionId` key at all, rather than one that is undefined.
        const data = { facts: [], background: { shown: [], more: 0 }, ...(sourceSessionId && { sourceSessionId }) }
        return (
          <li key={id}>
            {label}
            <SessionCardDetails data={data} session={session} showContext />
            <Button onClick={() => startFrom(newSessionFromSourceRequest(session, { adapterId, accountId }))}>
              Go on from {label}
            </Button>
          </li>
        )
      })}
    </ul>
  )
}

/**
 * Empty parts are dropped before joining, so a place without `sub` reads `shop` and not `shop, `,
 * while one with `sub` reads `shop, main`.
 */
function Places() {
  const { workdirs } = useSessionPlaces(taskId)
  return (
    <ul aria-label="Places">
      {workdirs.map(({ key, name, sub }) => (
        <li key={key}>{[name, sub].filter(Boolean).join(', ')}</li>
      ))}
    </ul>
  )
}

function Terminals() {
  const { data: listed = [] } = useTerminals()
  // The groups are flattened in their own order, which keeps the tabs of one worktree side by
  // side.
  const terminals = [...groupTaskTerminalsByWorktree(listed, taskId).values()].flat()
  // No tab is active at first. The strip, a start and a rerun share this one setter, so an id
  // reported by a start or a rerun replaces the tab chosen by hand.
  const [activeId, setActive] = useState<string>()
  const { workdirs } = useSessionPlaces(taskId)
  const starting = useStartTerminal(setActive)
  // Used for the forced close alone, which goes past the confirmation. The ordinary close goes
  // through `requestClose`, which can fill `confirm` and so bring up the dialog at the end.
  const closing = useCloseTerminal()
  const { requestClose, confirm, cancelConfirm, confirmClose } = useTerminalCloseRequest(() => {})
  const { onRunTerminalCommandAgain, onStopTerminalCommand, isRunningAgain } = useTerminalCommandRerun(setActive)
  // The menu wants a label and a repository name where a place has `name` and `sub`; a missing
  // `sub` becomes an empty `repoName`.
  const targets = workdirs.map(({ name, sub = '', worktreeId, repoId, isFolder }) => ({
    worktreeId,
    repoId,
    isFolder,
    label: name,
    repoName: sub,
  }))
  return (
    <>
      <TabStrip
        activeId={activeId}
        onSelect={setActive}
        onClose={(id) => void requestClose(id)}
        actions={
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton label="New terminal">
                <Plus />
              </IconButton>
            </DropdownMenuTrigger>
            <DropdownMenuContent>
              <NewTerminalMenu
                targets={targets}
                activeWorktreeId={undefined}
                onSelect={(worktreeId, repoId) => starting.mutate({ taskId, worktreeId, repoId })}
              />
            </DropdownMenuContent>
          </DropdownMenu>
        }
        tabs={terminals.map((terminal) => ({
          id: terminal.id,
          name: terminal.label,
          content: (
            <TaskTerminalTab
              terminal={terminal}
              name={terminal.label}
              active={terminal.id === activeId}
              shownSessionId={undefined}
              focusOnMount
              onClose={(id) => void requestClose(id)}
              onForceClose={(terminalId) => closing.mutate({ terminalId, force: true })}
              onRunAgain={onRunTerminalCommandAgain}
              onStopCommand={onStopTerminalCommand}
              isRunningAgain={isRunningAgain(rerunRequestOf(terminal))}
            />
          ),
        }))}
      />
      <TerminalCloseConfirmDialog target={confirm} onCancel={cancelConfirm} onConfirm={confirmClose} />
    </>
  )
}

/**
 * Built once, outside the components, so the array and its elements stay the same objects over all
 * renders. The ids are also the keys under which the pane states are stored.
 */
const panes = [
  {
    id: 'sessions',
    title: { label: 'Sessions of the task' },
    collapsible: false,
    flexible: true,
    content: <Sessions />,
  },
  { id: 'places', title: { label: 'Places of the task' }, size: { initial: 160 }, content: <Places /> },
]

function Page() {
  // `places` has to match the pane's id, or its opening state would belong to no pane. The states
  // live in memory alone, so a reload begins with this value again.
  const [states, setStates] = useState<StoredPaneStates>({ places: { expanded: true } })
  return (
    <div style={{ display: 'grid', gridTemplateColumns: '300px 1fr', height: '100vh' }}>
      <PaneStack panes={panes} states={states} onStore={setStates} />
      <Terminals />
      <ToastHost />
    </div>
  )
}

// The client is handed over once here, and none of the components above takes it as a prop.
drawPage(client, [terminalEvents], <Page />)
