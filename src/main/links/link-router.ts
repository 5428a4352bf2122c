import { parseAppUrl } from '#common/links/link-route.ts'
import { parseDeepLink } from '#common/links/parse-deep-link.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from '../native/channels.ts'
import { showsRemotePage } from '../windows/outside-addresses.ts'
import { readRouteTarget } from '../windows/shown-target.ts'
import type { RevealTarget } from '../windows/target-reveal.ts'

/** Brings each `orvane:` link to the page that suits it, which follows it. */
export interface LinkRouter {
  /** `from`: the window whose page holds the link; without one it came from outside. */
  open(address: string, from?: ShellWindow): void
  channels: NativeChannels
}

/** More than this is no person's doing. */
const maxHeldLinks = 20
const maxAddressLength = 100_000

export function createLinkRouter({
  root,
  windows,
  tracker,
  logger,
}: Pick<DesktopContext, 'root' | 'windows' | 'tracker' | 'logger'>): LinkRouter {
  /** By window: the links that its page has yet to take. */
  const held = tracker.byWindowId<string[]>()
  /** Windows whose page has taken what was held, and hears what follows. */
  const ready = tracker.windowIds()
  windows.onOpened(({ window }) =>
    window.page.on('committed', (_url, isSameDocument) => {
      if (!isSameDocument) ready.delete(window.id)
    }),
  )

  function deliver(window: ShellWindow, address: string): void {
    windows.bringToFront(window)
    if (ready.has(window.id)) return window.page.send(windowEvents.openLink, address)
    const links = held.get(window.id) ?? []
    if (links.length < maxHeldLinks) held.set(window.id, [...links, address])
  }

  function open(address: string, from?: ShellWindow): void {
    // A link may hold a prompt, which is nobody's business.
    const link = address.length <= maxAddressLength ? parseAppUrl(address) : undefined
    if (!link) return logger.warn('what was to be opened is no link', { length: address.length })
    const isMain = from && windows.kindOf(from) === 'main'
    if (isMain && (showsRemotePage(from) || !findTarget(root, address))) return deliver(from, address)
    const window = windows.targets.pick(findTarget(root, address) ?? {}, 'local') ?? windows.reopenLastWindow()
    deliver(window, address)
  }

  function openInWindowShowingTask(link: unknown, route: unknown, from: ShellWindow): boolean {
    if (typeof link !== 'string' || typeof route !== 'string') throw new Error('Invalid link')
    const { draft, ...shown } = readRouteTarget(route)
    const taskId = shown.taskId ?? findTarget(root, link)?.taskId
    const machine = windows.machineOf(from)
    if (taskId === undefined || machine === undefined) return false
    const window = windows.targets.pick({ taskId }, machine)
    if (!window || windows.shows(window)?.taskId !== taskId) return false
    windows.targets.show(window, { ...shown, taskId, ...(draft && { draft }) })
    return true
  }

  const openGiven = (address: unknown, from?: ShellWindow) => {
    if (typeof address !== 'string') throw new Error('Invalid link')
    open(address, from)
  }
  return {
    open,
    channels: {
      'protocol:declare-deep-links': ({ window }) => {
        ready.add(window.id)
        const missed = held.get(window.id) ?? []
        held.delete(window.id)
        return missed
      },
      'protocol:open-link': ({ window }, address) => openGiven(address, window),
      'protocol:open-on-this-computer': (_page, address) => openGiven(address),
      'protocol:open-in-window-showing-task': ({ window }, link, route) => openInWindowShowingTask(link, route, window),
    },
  }
}

/** The task or session that a link names, so that the window which shows it gets the link. */
function findTarget({ db }: DesktopContext['root'], address: string): RevealTarget | undefined {
  const intent = parseDeepLink(address)?.intent
  switch (intent?.target) {
    case 'task-open':
    case 'session-new':
      return intent.taskId ? { taskId: intent.taskId } : undefined
    case 'note-open': {
      const taskId = db.findNoteHead(intent.noteId)?.taskId
      return taskId ? { taskId } : undefined
    }
    case 'session-open': {
      const { sessionId } = intent
      const taskId = sessionId && db.getSessionMetadata(sessionId)?.taskId
      return sessionId ? { sessionId, ...(taskId && { taskId }) } : undefined
    }
    default:
      return undefined
  }
}
