/*
 * Gives the command that runs a JavaScript for Automation script in `osascript`, which shows a
 * status item with its menu and holds a global key. Orders come in as lines of JSON: `read`
 * gathers bytes until a line is whole, and `follow` acts on it. Clicks on items, key presses and
 * the answer to each order of hotkeys go back as lines of JSON through `report`. All of it happens
 * in the one event loop at the script's end, which input wakes through a notification that `read`
 * must ask for anew each time. An empty read means the input has ended, and the script exits.
 */
import type { HelperCommand } from './helper-link.ts'

/**
 * Gives neighbouring keys neighbouring codes, so the order of the characters below is data:
 * 'asdfhgzxcv' from 0 makes `a` 0, `s` 1 and `v` 9. The next run starts at 11 because 10 is left
 * out, and `b` gets 11, `q` 12 and `p` 35. A character added or dropped within a run shifts the
 * code of every later one in it, so a new key wants an entry of its own.
 */
const numbered = (first: number, keys: readonly string[]) =>
  Object.fromEntries(keys.map((key, at) => [key, first + at]))

/** The codes of keys by their place on the keyboard, which is how macOS knows them. */
const keyCodes = {
  ...numbered(0, 'asdfhgzxcv'.split('')),
  ...numbered(11, 'bqweryt123465=97-80]ou[ip'.split('')),
  ...numbered(36, ['enter', ...`lj'k;\\,/nm.`.split(''), 'tab', ' ', '`', 'backspace']),
  escape: 53,
  ...numbered(96, ['f5', 'f6', 'f7', 'f3', 'f8', 'f9']),
  f11: 103,
  f10: 109,
  f12: 111,
  ...numbered(115, ['home', 'pageup', 'delete', 'f4', 'end', 'f2', 'pagedown', 'f1']),
  ...numbered(123, ['arrowleft', 'arrowright', 'arrowdown', 'arrowup']),
}

/**
 * Carbon's keys arrive as events of the application when nobody handles them. They don't say which key it was, so only one
 * is held at a time.
 */
const script = `
ObjC.import('AppKit')
ObjC.import('Carbon')
ObjC.import('stdlib')
ObjC.bindFunction('GetApplicationEventTarget', ['void *', []])
ObjC.bindFunction('RegisterEventHotKey', ['int', ['unsigned int', 'unsigned int', 'unsigned long', 'void *', 'unsigned int', 'void **']])
ObjC.bindFunction('UnregisterEventHotKey', ['int', ['void *']])
const keyCodes = ${JSON.stringify(keyCodes)}
const utf8 = 4

function run() {
  const app = $.NSApplication.sharedApplication
  app.setActivationPolicy(1)
  const input = $.NSFileHandle.fileHandleWithStandardInput
  const output = $.NSFileHandle.fileHandleWithStandardOutput
  const report = (what) => output.writeData($(JSON.stringify(what) + '\\n').dataUsingEncoding(utf8))
  const pictureOf = (text, size) => {
    const data = $.NSData.alloc.initWithBase64EncodedStringOptions(text, 0)
    const picture = $.NSImage.alloc.initWithData(data)
    picture.size = $.NSMakeSize(size, size)
    return picture
  }

  let rest = $.NSMutableData.data
  let statusItem = null
  let menu = $.NSMenu.alloc.init
  let held = null

  const fill = (target, items) => {
    target.autoenablesItems = false
    for (const given of items) {
      if (given.kind === 'separator') { target.addItem($.NSMenuItem.separatorItem); continue }
      const item = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(given.label, 'chosen:', '')
      item.target = listener
      item.tag = given.id
      item.enabled = given.enabled
      item.state = given.checked ? 1 : 0
      if (given.icon) item.image = pictureOf(given.icon, 16)
      if (given.items.length > 0) {
        const submenu = $.NSMenu.alloc.init
        fill(submenu, given.items)
        item.submenu = submenu
      }
      target.addItem(item)
    }
  }
  const hold = (key) => {
    const code = keyCodes[key.key]
    if (code === undefined) return null
    const modifiers = (key.mod ? 256 : 0) | (key.shift ? 512 : 0) | (key.alt ? 2048 : 0) | (key.ctrl ? 4096 : 0)
    const reference = Ref()
    const failure = $.RegisterEventHotKey(code, modifiers, key.id, $.GetApplicationEventTarget(), 0, reference)
    return failure === 0 ? { id: key.id, reference: reference[0] } : null
  }
  const follow = (order) => {
    if (order.part === 'tray') {
      if (!statusItem) {
        statusItem = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1)
        statusItem.menu = menu
      }
      statusItem.button.image = pictureOf(order.icon, 18)
      statusItem.button.toolTip = order.toolTip
    }
    if (order.part === 'menu') {
      menu.removeAllItems
      fill(menu, order.items)
    }
    if (order.part === 'hotkeys') {
      if (held) $.UnregisterEventHotKey(held.reference)
      held = order.keys.length > 0 ? hold(order.keys[0]) : null
      report({ event: 'held', ids: held ? [held.id] : [] })
    }
  }
  const read = () => {
    const data = input.availableData
    if (data.length == 0) $.exit(0)
    rest.appendData(data)
    const text = $.NSString.alloc.initWithDataEncoding(rest, utf8)
    // The last character may still be on its way.
    if (!text.isNil()) {
      const lines = text.js.split('\\n')
      rest = $.NSMutableData.dataWithData($(lines.pop()).dataUsingEncoding(utf8))
      lines.forEach((line) => follow(JSON.parse(line)))
    }
    input.waitForDataInBackgroundAndNotify
  }

  ObjC.registerSubclass({
    name: 'OrvaneListener',
    methods: {
      'chosen:': { types: ['void', ['id']], implementation: (item) => report({ event: 'chosen', id: Number(item.tag) }) },
      'read:': { types: ['void', ['id']], implementation: read },
    },
  })
  const listener = $.OrvaneListener.alloc.init
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    listener, 'read:', 'NSFileHandleDataAvailableNotification', input)
  input.waitForDataInBackgroundAndNotify

  app.finishLaunching
  const anyEvent = 0xffffffff
  const [systemDefined, hotKeyPressed] = [14, 6]
  for (;;) {
    const event = app.nextEventMatchingMaskUntilDateInModeDequeue(anyEvent, $.NSDate.distantFuture, 'kCFRunLoopDefaultMode', true)
    if (event.isNil()) continue
    if (event.type == systemDefined && event.subtype == hotKeyPressed && held) report({ event: 'pressed', id: held.id })
    app.sendEvent(event)
  }
}`

/**
 * The script travels as an argument, which leaves the standard input to the orders. Of an order's
 * keys only the first is tried: with one key held, the report for a second names the first alone,
 * and registering the second fails. The old key is released before the next is asked for;
 * Mod+Shift asks with 256 | 512 = 768. A key without a code, or one that macOS refuses, yields an
 * empty list. Methods without arguments, such as `menu.removeAllItems`, run by being named, so
 * those lines do have an effect.
 */
export const macHelper: HelperCommand = { program: '/usr/bin/osascript', args: ['-l', 'JavaScript', '-e', script] }
