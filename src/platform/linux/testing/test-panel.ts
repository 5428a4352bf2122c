/*
 * Plays the watcher, the panel and the dock on the session bus for a program that brings an icon.
 * The program registers its service here first; reading, clicking and choosing then go over the
 * bus to the service registered last. Counts for the dock arrive apart from that, as signals, and
 * are gathered in a list in the order they come.
 */
import { sessionBus } from 'dbus-native'

const watcherName = 'org.kde.StatusNotifierWatcher'
const itemInterface = 'org.kde.StatusNotifierItem'
const launcherInterface = 'com.canonical.Unity.LauncherEntry'
const lockName = 'org.gnome.ScreenSaver'

/** An item of a menu as a panel reads it. */
export interface PanelMenuItem {
  id: number
  label?: string
  enabled?: boolean
  hasIcon: boolean
  items: PanelMenuItem[]
}

/** What a Linux desktop's panel and dock do, without showing anything. */
export interface TestPanel {
  /** The services whose icons it would show. */
  readonly registered: string[]
  /** The counts that the dock heard, the last one at the end. */
  readonly counts: number[]
  readIcon(): Promise<{ sizes: number[]; toolTip: string }>
  readMenu(): Promise<PanelMenuItem[]>
  /** Chooses a menu item by its labels from the top. */
  choose(...labels: string[]): Promise<void>
  chooseId(id: number): Promise<void>
  click(): Promise<void>
  /** Tells that the screen is locked, as GNOME does. */
  lock(): Promise<void>
  end(): Promise<void>
}

export async function startTestPanel(): Promise<TestPanel> {
  const bus = sessionBus()
  const registered: string[] = []
  const counts: number[] = []
  // Without this match the bus would not pass on signals that are broadcast, and the listener
  // below would hear no counts.
  await bus.addMatch(`type='signal',interface='${launcherInterface}'`)
  bus.connection.on('message', ({ member, body }) => {
    // The listener gets the other messages of this connection too, so it picks out the one it
    // wants by name.
    if (member !== 'Update') return
    const [application, { count, 'count-visible': isVisible }] = body as [string, Record<string, unknown>]
    // A hidden count is noted as 0: a count of 5 with count-visible false adds 0. Updates of other
    // applications add nothing.
    if (application === 'application://orvane.desktop') counts.push(isVisible ? Number(count) : 0)
  })
  const watcher = {
    IsStatusNotifierHostRegistered: true,
    RegisterStatusNotifierItem(service: string) {
      registered.push(service)
      return null
    },
  }
  bus.exportInterface(watcher, '/StatusNotifierWatcher', {
    name: watcherName,
    methods: { RegisterStatusNotifierItem: ['s', '', ['service'], []] },
    signals: { StatusNotifierHostRegistered: [''] },
    properties: { IsStatusNotifierHostRegistered: { type: 'b', access: 'read' } },
  })
  await bus.ownName(lockName)
  // Taken after the export and after the name of the lock, so a program that sees the watcher come
  // can register at once.
  await bus.ownName(watcherName)

  // Needs a registered service: before the first registration there is no destination.
  const call = async (path: string, target: string, member: string, signature: string, body: unknown[]) =>
    bus.invoke<unknown>({ destination: registered.at(-1)!, path, interface: target, member, signature, body })
  const read = (name: string) =>
    call('/StatusNotifierItem', 'org.freedesktop.DBus.Properties', 'Get', 'ss', [itemInterface, name])
  // The path of the menu is asked from the item at each call, so no fixed path is assumed.
  const callMenu = async (member: string, signature: string, body: unknown[]) =>
    call(String(await read('Menu')), 'com.canonical.dbusmenu', member, signature, body)

  const panel: TestPanel = {
    registered,
    counts,
    async readIcon() {
      const pixmaps = (await read('IconPixmap')) as [number, number, Buffer][]
      const [, , , toolTip] = (await read('ToolTip')) as string[]
      return { sizes: pixmaps.map(([width]) => width), toolTip: toolTip! }
    },
    async readMenu() {
      // Asks from the root, 0, down through all levels, -1, and with no names given for all
      // properties. The revision in front of the layout is dropped.
      const [, layout] = (await callMenu('GetLayout', 'iias', [0, -1, []])) as [number, Layout]
      // The root is no item that a person sees, so only its children are handed out.
      return toItem(layout).items
    },
    // Each label is looked for among the children of the one before, in a menu read afresh. Needs
    // at least one label; an unknown one throws and lists those of its level.
    async choose(...labels) {
      let items = await panel.readMenu()
      let chosen: PanelMenuItem | undefined
      for (const label of labels) {
        chosen = items.find((each) => each.label === label)
        if (!chosen) throw new Error(`No "${label}" among ${items.map((each) => each.label).join(', ')}`)
        items = chosen.items
      }
      await panel.chooseId(chosen!.id)
    },
    async chooseId(id) {
      // The method takes a list of events, here a single click with an unused value and time.
      await callMenu('EventGroup', 'a(isvu)', [[[id, 'clicked', ['i', 0], 0]]])
    },
    async click() {
      await call('/StatusNotifierItem', itemInterface, 'Activate', 'ii', [10, 10])
    },
    async lock() {
      bus.sendSignal('/org/gnome/ScreenSaver', lockName, 'ActiveChanged', 'b', [true])
      // Whoever answers has heard what was said before.
      await read('Menu')
    },
    end: () => bus.close(),
  }
  return panel
}

type Layout = [id: number, properties: Record<string, unknown>, children: Layout[]]

/**
 * A label or enabled state that the menu leaves out stays out here as well, so a reader can tell
 * unset from false.
 */
const toItem = ([id, properties, children]: Layout): PanelMenuItem => ({
  id,
  ...(properties.label !== undefined && { label: properties.label as string }),
  ...(properties.enabled !== undefined && { enabled: properties.enabled === true }),
  hasIcon: properties['icon-data'] !== undefined,
  items: children.map(toItem),
})
