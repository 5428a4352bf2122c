/*
 * Offers one icon to the panel: it exports an item and its menu on the session bus, takes a
 * service name for them and registers that name with the watcher. The panel fetches picture and
 * tooltip through getters, so a change goes into the shared variables first and is then announced
 * by a signal. Whether the icon shows follows from what the watcher says about its hosts, which is
 * read again at each sign of a change.
 */
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { Events } from '../events.ts'
import type { Picture } from '../picture.ts'
import type { Tray } from '../shell.ts'
import { exportDbusMenu } from './dbus-menu.ts'
import { escapeMarkup } from './markup.ts'
import { propertiesOf, type RemoteObject, type SessionBus } from './session-bus.ts'

const itemInterface = 'org.kde.StatusNotifierItem'
const itemPath = '/StatusNotifierItem'
const menuPath = '/StatusNotifierItem/Menu'
const watcher: RemoteObject = {
  service: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
/** GNOME takes all icons away while its screen is locked, and brings them back afterwards. */
const gnomeLock: RemoteObject = {
  service: 'org.gnome.ScreenSaver',
  path: '/org/gnome/ScreenSaver',
  interface: 'org.gnome.ScreenSaver',
}

/** An icon in the panel of a Linux desktop. Panels come and go; whenever there is one, it gets the icon. */
export async function createStatusNotifier(
  { bus, title, logger }: { bus: SessionBus; title: string; logger: ScopedLogger },
  images: readonly Picture[],
): Promise<Tray> {
  const events = new Events<{ click: []; shown: [isShown: boolean] }>()
  let pixmaps = images.map(toPixmap)
  let toolTip = ''
  let isShown = false
  let isLocked = false
  // The signal carries no value, so the new state must be in place before it is sent.
  const announce = (signal: string) => bus.sendSignal(itemPath, itemInterface, signal)

  const activate = () => {
    events.emit('click')
    return null
  }
  const doNothing = () => null
  const item = {
    Category: 'ApplicationStatus',
    Id: title.toLowerCase(),
    Title: title,
    Status: 'Active',
    WindowId: 0,
    IconName: '',
    // A getter, so that a panel that asks later gets the pictures of the last setImage and not
    // those of the export.
    get IconPixmap() {
      return pixmaps
    },
    OverlayIconName: '',
    OverlayIconPixmap: [],
    AttentionIconName: '',
    AttentionIconPixmap: [],
    AttentionMovieName: '',
    get ToolTip() {
      // Only the text is escaped, and at each read, so toolTip itself keeps what the caller gave.
      return ['', [], title, escapeMarkup(toolTip)]
    },
    ItemIsMenu: false,
    Menu: menuPath,
    Activate: activate,
    SecondaryActivate: activate,
    ContextMenu: doNothing,
    Scroll: doNothing,
  }
  const read = (type: string) => ({ type, access: 'read' }) as const
  bus.exportInterface(item, itemPath, {
    name: itemInterface,
    methods: {
      Activate: ['ii', '', ['x', 'y'], []],
      SecondaryActivate: ['ii', '', ['x', 'y'], []],
      ContextMenu: ['ii', '', ['x', 'y'], []],
      Scroll: ['is', '', ['delta', 'orientation'], []],
    },
    signals: {
      NewTitle: [''],
      NewIcon: [''],
      NewAttentionIcon: [''],
      NewOverlayIcon: [''],
      NewToolTip: [''],
      NewStatus: ['s'],
    },
    properties: {
      Category: read('s'),
      Id: read('s'),
      Title: read('s'),
      Status: read('s'),
      WindowId: read('i'),
      IconName: read('s'),
      IconPixmap: read('a(iiay)'),
      OverlayIconName: read('s'),
      OverlayIconPixmap: read('a(iiay)'),
      AttentionIconName: read('s'),
      AttentionIconPixmap: read('a(iiay)'),
      AttentionMovieName: read('s'),
      ToolTip: read('(sa(iiay)ss)'),
      ItemIsMenu: read('b'),
      Menu: read('o'),
    },
  })
  const setMenu = exportDbusMenu(bus, menuPath)
  // The process id keeps the names of two running programs apart.
  const service = `${itemInterface}-${process.pid}-1`
  await bus.ownName(service)

  const setShown = (next: boolean) => {
    // A repeated answer makes no event. The assignment happens before the listeners run, so one
    // that asks back finds the new value.
    if (next !== isShown) events.emit('shown', (isShown = next))
  }
  /** A watcher alone shows nothing: some panel has to ask it for the icons. */
  const readHost = async () => {
    const isThere = await bus.call(propertiesOf(watcher), 'Get', 'ss', [
      watcher.interface,
      'IsStatusNotifierHostRegistered',
    ])
    setShown(isThere === true)
  }
  const follow = async (isThere: boolean) => {
    if (!isThere) return setShown(false)
    // A watcher that has just come may not know the item, so each arrival registers it again
    // before asking for a host.
    await bus.call(watcher, 'RegisterStatusNotifierItem', 's', [service])
    await readHost()
  }
  const reportFailure = (err: unknown) => logger.warn('the panel did not take the tray icon', { err })
  for (const signal of ['StatusNotifierHostRegistered', 'StatusNotifierHostUnregistered'])
    await bus.onSignal(watcher, signal, () => void readHost().catch(reportFailure))
  await bus.onSignal(gnomeLock, 'ActiveChanged', (isActive) => void (isLocked = isActive === true))
  // Comes last because the listener is called at once: by then the item is exported, its name is
  // taken and the signals are heard.
  await bus.watchService(watcher.service, (isThere) => void follow(isThere).catch(reportFailure))

  return {
    setImage(images) {
      pixmaps = images.map(toPixmap)
      announce('NewIcon')
    },
    setToolTip(text) {
      toolTip = text
      announce('NewToolTip')
    },
    setMenu,
    onClick: (listener) => events.on('click', listener),
    // When the host goes during a lock, isShown is false but isLocked is true, and the answer
    // stays true.
    isShown: () => isShown || isLocked,
    onShownChanged: (listener) => events.on('shown', listener),
  }
}

type Pixmap = [width: number, height: number, argb: Buffer]

function toPixmap({ size, rgba }: Picture): Pixmap {
  const argb = Buffer.alloc(rgba.length)
  // Moves alpha to the front of each pixel: 10, 20, 30, 255 becomes 255, 10, 20, 30.
  for (let at = 0; at < rgba.length; at += 4) argb.set([rgba[at + 3]!, rgba[at]!, rgba[at + 1]!, rgba[at + 2]!], at)
  return [size, size, argb]
}
