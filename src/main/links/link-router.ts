import { linkMachineOf } from '#common/links/entity-link.ts'
import { parseAppUrl } from '#common/links/link-route.ts'
import { parseDeepLink } from '#common/links/parse-deep-link.ts'
import { parseConnectionTarget } from '#common/records/connection-target.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from '../native/channels.ts'
import { reachInstance } from '../profiles/instances.ts'
import { buildLauncherArgs } from '../profiles/launcher-command.ts'
import { profileDataFolder } from '../profiles/profile-folders.ts'
import { findSavedConnection } from '../remote/hosts/find-saved-connection.ts'
import { showsRemotePage } from '../windows/outside-addresses.ts'
import { readRouteTarget } from '../windows/shown-target.ts'
import type { RevealTarget } from '../windows/target-reveal.ts'
import { findLinkOwner } from './link-owner.ts'

/** Brings each `orvane:` link to the page that suits it, which follows it. */
export interface LinkRouter {
  /** `holder`: the page that shows the link; without one it came from outside. */
  open(address: string, holder?: Page): void
  channels: NativeChannels
}

interface HeldLink {
  address: string
  isForHost: boolean
}

/** How many links may wait for their windows. More is no person's doing. */
const maxHeldLinks = 20
const maxAddressLength = 100_000
const isLink = (address: string) => address.length <= maxAddressLength && parseAppUrl(address) !== undefined

export function createLinkRouter({
  root,
  state,
  windows,
  tracker,
  logger,
  profiles,
}: Pick<DesktopContext, 'root' | 'state' | 'windows' | 'tracker' | 'logger' | 'profiles'>): LinkRouter {
  /** The links that each window's page has yet to take. */
  const held = tracker.byWindowId<HeldLink[]>()
  /** Windows whose page has taken what was held, and hears what follows. */
  const ready = tracker.windowIds()
  windows.onOpened(({ window }) =>
    window.page.on('committed', (_url, isSameDocument) => {
      if (!isSameDocument) ready.delete(window.id)
    }),
  )

  function deliver(window: ShellWindow, address: string, isForHost = false): void {
    windows.bringToFront(window)
    if (ready.has(window.id) && (!isForHost || showsRemotePage(window)))
      return window.page.send(windowEvents.openLink, address)
    const links = held.get(window.id) ?? []
    if (links.length < maxHeldLinks) held.set(window.id, [...links, { address, isForHost }])
  }

  /** Opens a link in a window on the machine that it names, which may have to be connected first. */
  async function deliverToHost(config: ConnectionConfig, address: string, holder: Page | undefined) {
    const from = holder?.window
    const isThere = from && windows.kindOf(from) === 'main' && windows.machineOf(from) === config.id
    const open = isThere ? from : windows.targets.pick(findTarget(root, address) ?? {}, config.id)
    const window = open ?? (await state.openHostWindowForDeepLink?.(config, holder))
    if (window) deliver(window, address, true)
  }

  function findHost(address: string): ConnectionConfig | undefined {
    const machine = linkMachineOf(address)
    const saved = state.savedConnectionsForDeepLinks?.() ?? []
    return machine === undefined ? undefined : findSavedConnection(parseConnectionTarget(machine), saved)
  }

  function open(address: string, holder?: Page): void {
    const host = isLink(address) && findHost(address)
    if (host) return void deliverToHost(host, address, holder)
    const from = holder?.window
    const owner = isLink(address) && !(from && showsRemotePage(from)) && findLinkOwner(profiles, address, logger)
    if (!owner) return openHere(address, from)
    openInProfile(owner.profileId, address).catch((err: unknown) => {
      logger.warn('the profile of a link did not open', { profileId: owner.profileId, err })
      openHere(address, from)
    })
  }

  /** Hands a link to another profile, which the default profile's instance starts, and no other. */
  async function openInProfile(profileId: string | null, url: string): Promise<void> {
    const { coordinator, root: profilesRoot } = profiles
    if (coordinator && profileId !== null) {
      if (!(await coordinator.open(profileId, { url }))) throw new Error('Unable to open the profile')
      return
    }
    const args = buildLauncherArgs({ kind: 'open', profileId, url }, profileId)
    await reachInstance(profileDataFolder(profilesRoot, null), args)
  }

  /** Opens a link in a window of this computer, unless it stands in one of a host. */
  function openHere(address: string, from?: ShellWindow): void {
    // A link may hold a prompt, which is nobody's business.
    if (!isLink(address)) return logger.warn('what was to be opened is no link', { length: address.length })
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

  function textOfLink(address: unknown): string {
    if (typeof address !== 'string') throw new Error('Invalid link')
    return address
  }
  return {
    open,
    channels: {
      'protocol:declare-deep-links': ({ window }) => {
        ready.add(window.id)
        const links = held.get(window.id) ?? []
        // A page of this computer stands in until the host is there, and knows nothing of what the link names.
        const isEarly = ({ isForHost }: HeldLink) => isForHost && !showsRemotePage(window)
        held.set(window.id, links.filter(isEarly))
        return links.filter((link) => !isEarly(link)).map(({ address }) => address)
      },
      'protocol:open-link': (page, address) => open(textOfLink(address), page),
      'protocol:open-on-this-computer': (_page, address) => openHere(textOfLink(address)),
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
