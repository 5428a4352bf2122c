/*
 * Serves a menu over the session bus. Setting one builds a tree of nodes with an index by id and
 * signals a new revision; panels then ask for the layout and properties, and send events back by
 * id. Lookups go through the indexes of recent menus, so reading and clicking share one way to
 * find an item.
 */
import { encodePng } from '../picture.ts'
import type { MenuItem } from '../shell.ts'
import { toDictionary, type SessionBus, type TypedValues } from './session-bus.ts'

const menuInterface = 'com.canonical.dbusmenu'
const rootId = 0
/** A panel may show a menu that has been replaced meanwhile; a click there still does what the person read. */
const keptMenus = 5

interface Node {
  id: number
  properties: TypedValues
  children: Node[]
  click?: MenuItem['click']
}

/** Shows a menu to panels: they read it as data, draw it themselves, and tell what was clicked. Answers how to set it. */
export function exportDbusMenu(
  bus: Pick<SessionBus, 'exportInterface' | 'sendSignal'>,
  path: string,
): (items: readonly MenuItem[]) => void {
  // Counts on across menus and is never reset, so an id from a replaced menu can't hit an item of
  // a newer one.
  let lastId = rootId
  let revision = 0
  let root: Node = { id: rootId, properties: {}, children: [] }
  let menus: Map<number, Node>[] = []
  // The root's id is the same in each menu and stands for the current one. Other ids are sought
  // from the newest menu back.
  const find = (id: number) =>
    id === rootId
      ? root
      : menus
          .values()
          .map((nodes) => nodes.get(id))
          .find(Boolean)

  // A parent takes its id before its children: an item with two plain children gets 1, they get 2
  // and 3. Disabled items lose their click here, so an event for them does nothing.
  const build = (item: MenuItem, nodes: Map<number, Node>): Node => {
    const node: Node = {
      id: ++lastId,
      properties: describeItem(item),
      children: (item.submenu ?? []).map((child) => build(child, nodes)),
      ...(item.click && item.enabled !== false && { click: item.click }),
    }
    nodes.set(node.id, node)
    return node
  }
  // Depth counts down per level. 1 gives the children with empty lists of their own; -1 never
  // meets 0 and so gives the whole tree.
  const layoutOf = ({ id, properties, children }: Node, depth: number, names: readonly string[]): unknown[] => [
    id,
    pick(properties, names),
    depth === 0 ? [] : children.map((child) => ['(ia{sv}av)', layoutOf(child, depth - 1, names)]),
  ]
  // Answers whether the id is known, not whether something ran: other kinds of events on a known
  // item are ignored without an error.
  const onEvent = (id: number, kind: string) => {
    const node = find(id)
    if (node && kind === 'clicked') node.click?.(null)
    return node !== undefined
  }

  const implementation = {
    Version: 3,
    Status: 'normal',
    TextDirection: 'ltr',
    IconThemePath: [],
    GetLayout(parentId: number, depth: number, names: string[]) {
      const parent = find(parentId)
      if (!parent) throw new Error('The menu has no such item')
      return [revision, layoutOf(parent, depth, names)]
    },
    // Without ids this covers the items of the newest menu, but not its root. Unknown ids are left
    // out instead of failing the call.
    GetGroupProperties: (ids: number[], names: string[]) =>
      (ids.length > 0 ? ids : [...(menus[0]?.keys() ?? [])]).flatMap((id) => {
        const node = find(id)
        return node ? [[id, pick(node.properties, names)]] : []
      }),
    GetProperty(id: number, name: string) {
      const property = find(id)?.properties[name]
      if (!property) throw new Error('The item has no such property')
      return property
    },
    Event(id: number, kind: string) {
      onEvent(id, kind)
      return null
    },
    // Answers the ids that weren't found; the remaining events still take effect.
    EventGroup: (events: [id: number, kind: string][]) =>
      events.flatMap(([id, kind]) => (onEvent(id, kind) ? [] : [id])),
    AboutToShow: () => false,
    // The first list is empty because changes are announced by signal, never on opening.
    AboutToShowGroup: (ids: number[]) => [[], ids.filter((id) => !find(id))],
  }
  bus.exportInterface(implementation, path, {
    name: menuInterface,
    methods: {
      GetLayout: ['iias', 'u(ia{sv}av)', ['parentId', 'recursionDepth', 'propertyNames'], ['revision', 'layout']],
      GetGroupProperties: ['aias', 'a(ia{sv})', ['ids', 'propertyNames'], ['properties']],
      GetProperty: ['is', 'v', ['id', 'name'], ['value']],
      Event: ['isvu', '', ['id', 'eventId', 'data', 'timestamp'], []],
      EventGroup: ['a(isvu)', 'ai', ['events'], ['idErrors']],
      AboutToShow: ['i', 'b', ['id'], ['needUpdate']],
      AboutToShowGroup: ['ai', 'aiai', ['ids'], ['updatesNeeded', 'idErrors']],
    },
    signals: { ItemsPropertiesUpdated: ['a(ia{sv})a(ias)'], LayoutUpdated: ['ui'], ItemActivationRequested: ['iu'] },
    properties: {
      Version: { type: 'u', access: 'read' },
      Status: { type: 's', access: 'read' },
      TextDirection: { type: 's', access: 'read' },
      IconThemePath: { type: 'as', access: 'read' },
    },
  })

  return (items) => {
    const nodes = new Map<number, Node>()
    root = {
      id: rootId,
      properties: { 'children-display': ['s', 'submenu'] },
      children: items.map((item) => build(item, nodes)),
    }
    // The newest stands first, so the sixth menu pushes out the first, whose ids are unknown from
    // then on.
    menus = [nodes, ...menus].slice(0, keptMenus)
    // Naming the root as parent tells panels that the whole tree is out of date. The revision must
    // rise before they read the layout again.
    bus.sendSignal(path, menuInterface, 'LayoutUpdated', 'ui', [++revision, rootId])
  }
}

/** Picks properties by their names; no names stand for all. */
const pick = (properties: TypedValues, names: readonly string[]) =>
  toDictionary(properties).filter(([name]) => names.length === 0 || names.includes(name))

/**
 * Sends only what differs from the protocol's defaults: an item without `enabled` counts as
 * enabled.
 */
function describeItem({ type, label = '', enabled = true, checked, icon, submenu }: MenuItem): TypedValues {
  if (type === 'separator') return { type: ['s', 'separator'] }
  return {
    // A single one would underline the letter behind it.
    label: ['s', label.replaceAll('_', '__')],
    ...(!enabled && { enabled: ['b', false] }),
    ...(icon && { 'icon-data': ['ay', encodePng(icon)] }),
    ...(submenu && { 'children-display': ['s', 'submenu'] }),
    ...((type === 'checkbox' || type === 'radio') && {
      'toggle-type': ['s', type === 'radio' ? 'radio' : 'checkmark'],
      'toggle-state': ['i', checked ? 1 : 0],
    }),
  }
}
