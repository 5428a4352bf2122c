import type { ShellSide } from './page-channels.ts'

/**
 * Makes a browser's page behave like a desktop window's: tells the shell what no protocol reports, and keeps the
 * browser's own windows, shortcuts and file viewing away.
 * Goes to pages as text (see `page-script.ts`), so it uses nothing but its arguments and what every page has.
 */
export function watchPage(shell: ShellSide): void {
  const { setup, tell } = shell

  const dark = matchMedia('(prefers-color-scheme: dark)')
  dark.addEventListener('change', () => tell('dark', dark.matches))
  tell('began', { dark: dark.matches, focused: document.hasFocus() })

  addEventListener('focus', () => tell('focus'))
  // The window keeps the focus when it moves into a frame.
  addEventListener('blur', () => !document.hasFocus() && tell('blur'))

  const screens: Screen & Partial<EventTarget & { availLeft: number; availTop: number }> = screen
  // Nothing reports that a window was moved, but the mouse, the size or the focus change with it.
  let place = ''
  const noticePlace = () => {
    const now = [screenX, screenY, outerWidth, outerHeight, devicePixelRatio, document.visibilityState].join()
    if (now !== place) tell('placed', { pixelRatio: devicePixelRatio, x: screens.availLeft, y: screens.availTop })
    place = now
  }
  noticePlace()
  for (const name of ['resize', 'focus', 'blur', 'mouseover']) addEventListener(name, noticePlace, { passive: true })
  for (const name of ['visibilitychange', 'mouseleave']) document.addEventListener(name, noticePlace)
  screens.addEventListener?.('change', () => tell('screens'))

  addEventListener(
    'contextmenu',
    (event) => event.isTrusted && tell('contextMenu', { x: event.clientX, y: event.clientY }),
  )

  let hold: unknown = null
  shell.on('holdClose', (next) => (hold = next))
  // Whoever loads the page anew is asked in the same task whether it may go, and closes nothing.
  let isMoving = false
  navigation.addEventListener('navigate', (event) => {
    if (event.destination.sameDocument) return
    if (hold === 'leave' && event.navigationType === 'reload') {
      event.preventDefault()
      return tell('reload')
    }
    isMoving = true
    setTimeout(() => (isMoving = false))
  })
  addEventListener('beforeunload', (event) => {
    if (hold === 'leave' || (hold === 'close' && !isMoving)) event.preventDefault()
  })

  const isOneOf = (keys: typeof setup.leftKeys, { key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) =>
    keys.some((wanted) => {
      const isNamed = wanted.key?.toLowerCase() === key.toLowerCase()
      // Where the layout yields a Latin character, that alone counts: another key has the one that is meant.
      const isThere = wanted.code === code && !(wanted.key !== undefined && /^[!-~]$/.test(key))
      const isHeld =
        ctrlKey === !!wanted.control &&
        metaKey === !!wanted.meta &&
        altKey === !!wanted.alt &&
        shiftKey === !!wanted.shift
      return isHeld && (isNamed || isThere)
    })
  const tellKey = (name: string, event: KeyboardEvent) => {
    const { key, code, ctrlKey: control, metaKey: meta, altKey: alt, shiftKey: shift, repeat: isAutoRepeat } = event
    tell(name, { key, code, control, meta, alt, shift, isAutoRepeat })
  }
  shell.on('keys', (keys) => (setup.keys = keys as typeof setup.keys))
  shell.on('leftKeys', (keys) => (setup.leftKeys = keys as typeof setup.leftKeys))
  addEventListener(
    'keydown',
    (event) => {
      // Behind every listener of the page, however late that was added.
      removeEventListener('keydown', takeLeftKey)
      addEventListener('keydown', takeLeftKey)
      if (!event.isTrusted || !(setup.keys === 'all' || isOneOf(setup.keys, event))) return
      event.preventDefault()
      event.stopImmediatePropagation()
      tellKey('key', event)
    },
    { capture: true },
  )

  // What a page leaves alone would open the browser's own windows, lists and tools, or close the window.
  const browserKeys = {
    plain: ['f1', 'f12'],
    control: 'dhjnopstuw'.split(''),
    shift: ['delete', ...'bcdijmnopt'.split('')],
  }
  function takeLeftKey(event: KeyboardEvent) {
    if (event.defaultPrevented) return
    if (event.isTrusted && isOneOf(setup.leftKeys, event)) {
      event.preventDefault()
      return tellKey('keyLeft', event)
    }
    // On a Mac, Control moves and deletes in text fields, and opens nothing of the browser's.
    const isCommand = event.metaKey || (event.ctrlKey && !navigator.platform.startsWith('Mac'))
    const group = !isCommand ? 'plain' : event.shiftKey ? 'shift' : 'control'
    if (browserKeys[group].includes(event.key.toLowerCase())) event.preventDefault()
  }

  // A new window is the main process's to open.
  window.open = (url) => {
    if (url) tell('open', new URL(url, document.baseURI).href)
    return null
  }
  const noticeLink = (event: MouseEvent) => {
    const link = event.composedPath().find((each) => each instanceof HTMLAnchorElement)
    if (event.defaultPrevented || !link?.href || event.button === 2) return
    const staysHere = ['', '_self', '_top', '_parent'].includes(link.target) && event.button === 0
    if (staysHere && !event.ctrlKey && !event.metaKey && !event.shiftKey) return
    event.preventDefault()
    tell('open', link.href)
  }
  addEventListener('click', noticeLink)
  addEventListener('auxclick', noticeLink)

  // A file dropped beside its target would replace the page.
  const keepPage = (event: DragEvent) => {
    const isFileField = event.target instanceof HTMLInputElement && event.target.type === 'file'
    if (event.dataTransfer?.types.includes('Files') && !isFileField) event.preventDefault()
  }
  addEventListener('dragover', keepPage)
  addEventListener('drop', keepPage)
}
