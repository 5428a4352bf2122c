/*
 * Answers a window's requests about the tabs of its browser pane, and sends it their changes,
 * frames and closing as events. `tabs` records which owner made each tab, and requests for an
 * existing tab go through `find`, which yields nothing to another owner. A page is opened, then
 * attached under an id, may get a view while it is shown, and is forgotten once it is destroyed.
 * Handlers overlap while they await, so they compare what they started with what the tab holds now
 * before they reset it.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { GuestPage, GuestView } from '#platform/guest-browser.ts'
import type { Page } from '#platform/page.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { createBrowserPaneHost } from './browser-pane-host.ts'
import { toBrowserError } from './errors.ts'
import { parsePageAnswer, parsePageInput, parsePageMove, parsePageSize } from './parse-input.ts'

interface HeldTab {
  owner: Page
  /** The tab's picture and input, while the person sees the page. */
  view?: Promise<GuestView> | undefined
  /**
   * The latest pick of an element. It stays here after the pick has ended, so its presence doesn't
   * mean that one is running.
   */
  picking?: AbortController | undefined
}

/** Gives each window the tabs of its browser pane. */
export function installBrowserPane({ shell, offer }: Pick<DesktopContext, 'shell' | 'offer'>): void {
  const { guests, dialog } = shell
  if (!guests) return
  const tabs = new Map<string, HeldTab>()
  // Keeps an owner that opens several pages from getting the listeners more than once. It is weak,
  // so it doesn't hold a closed window's page in memory.
  const followedOwners = new WeakSet<Page>()
  const host = createBrowserPaneHost({
    guests,
    onWindowOpened: ({ openerTabId: openerId, contentId }) => {
      const url = guests.findPage(contentId)?.state().url
      tabs.get(openerId)?.owner.send(windowEvents.agentPageOpened, { openerId, contentId, url })
    },
  })

  /** A window knows only the tabs that it made itself. */
  function find(owner: Page, id: unknown): { id: string; tab: HeldTab; page: GuestPage } | undefined {
    const tab = typeof id === 'string' ? tabs.get(id) : undefined
    const page = tab?.owner === owner ? host.pageOf(id as string) : undefined
    return tab && page && { id: id as string, tab, page }
  }

  function closeTabsOf(owner: Page): void {
    // The entries leave `tabs` in the `destroyed` listener of `hold`, not here.
    for (const [id, tab] of tabs) if (tab.owner === owner) void host.close(id)
  }

  /** Tabs live in the document's memory, so they go with it. */
  function followOwner(owner: Page): void {
    if (followedOwners.has(owner)) return
    followedOwners.add(owner)
    // A change of the hash alone stays in the same document, so the tabs remain.
    owner.on('committed', (_url, isSameDocument) => isSameDocument || closeTabsOf(owner))
    owner.on('gone', () => closeTabsOf(owner))
    owner.on('destroyed', () => closeTabsOf(owner))
  }

  function hold(id: string, owner: Page, page: GuestPage): void {
    tabs.set(id, { owner })
    const tellState = () => owner.send(windowEvents.agentPageChanged, { id, state: page.state() })
    page.on('changed', tellState)
    page.on('destroyed', (isBrowserGone) => {
      tabs.delete(id)
      if (!owner.destroyed) owner.send(windowEvents.agentPageClosed, { id, isBrowserGone })
    })
    // The window hears of the first state here, since `changed` tells only of what comes later.
    tellState()
  }

  const closeView = (tab: HeldTab) => {
    tab.picking?.abort()
    // The view may still be opening, so it is closed once it is there. If it never opened, `show`
    // has already passed the error on. The field is cleared at once, so that the next `show` opens
    // a new view.
    tab.view?.then((view) => view.close()).catch(() => {})
    tab.view = undefined
  }

  offer({
    'native:agent-browser:open-page': (owner, profile) => {
      followOwner(owner)
      return host.openPage('about:blank', typeof profile === 'string' ? profile : '')
    },
    'native:agent-browser:attach': (owner, id, contentId) => {
      if (typeof id !== 'string' || typeof contentId !== 'string') return false
      // Attaching the same pair twice answers true. An id that belongs to another page or another
      // owner answers false, and so does a failed attach.
      if (tabs.has(id) || !host.attach(id, contentId)) return find(owner, id)?.page.contentId === contentId
      hold(id, owner, host.pageOf(id)!)
      return true
    },
    'native:agent-browser:detach': (owner, id) => find(owner, id)?.page.close(),
    'native:agent-browser:run': (owner, id, operation) => host.run(find(owner, id)?.id ?? '', operation),
    'native:agent-browser:go': async (owner, id, move) => {
      try {
        await find(owner, id)?.page.go(parsePageMove(move))
      } catch (err) {
        throw new Error(toBrowserError(err, { kind: 'navigate' }).message, { cause: err })
      }
    },
    'native:agent-browser:show': async (owner, tabId, size) => {
      const found = find(owner, tabId)
      if (!found) return
      const { id, tab, page } = found
      // `null` takes away the view only; the tab and its page stay.
      if (size === null) return closeView(tab)
      const wanted = parsePageSize(size)
      if (tab.view) return (await tab.view).resize(wanted)
      // The promise is stored before it is awaited: a second `show` during the opening then
      // resizes this view and doesn't open another.
      const view = (tab.view = page.openView(wanted, {
        onFrame: (frame) => owner.send(windowEvents.agentPageFrame, { id, frame }),
        // Nobody is asked for what an agent has clicked.
        chooseFiles: async (multiple) =>
          host.isActing(id) ? [] : ((await dialog.open?.(owner.window, { multiple })) ?? []),
      }))
      await view.catch((err: unknown) => {
        // The person may have left the page meanwhile, and come back to it.
        if (tab.view === view) tab.view = undefined
        throw err
      })
    },
    'native:agent-browser:take-frame': async (owner, id) => (await find(owner, id)?.tab.view)?.frameTaken(),
    'native:agent-browser:input': async (owner, id, input) =>
      (await find(owner, id)?.tab.view)?.input(parsePageInput(input)),
    'native:agent-browser:answer': async (owner, id, answer) =>
      (await find(owner, id)?.tab.view)?.answer(parsePageAnswer(answer)),
    'native:agent-browser:pick': async (owner, tabId) => {
      const found = find(owner, tabId)
      const view = await found?.tab.view
      if (!found || !view) return undefined
      const { id, tab } = found
      // A new pick ends the one before it, which then answers `undefined` and not an error.
      tab.picking?.abort()
      const picking = (tab.picking = new AbortController())
      host.setWaiting(id, true)
      try {
        return await view.pick(picking.signal)
      } catch (err) {
        if (picking.signal.aborted) return undefined
        throw err
      } finally {
        // When pick B replaces pick A, A gets here with B in `tab.picking` and must leave the
        // waiting on, as B still needs it.
        if (tab.picking === picking) host.setWaiting(id, false)
      }
    },
    'native:agent-browser:stop-picking': (owner, id) => find(owner, id)?.tab.picking?.abort(),
    'native:agent-browser:read-selection': async (owner, id) =>
      (await find(owner, id)?.tab.view)?.readSelection() ?? '',
  })
}
