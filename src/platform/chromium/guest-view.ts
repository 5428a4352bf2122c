import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { Viewport } from '#common/browser/operations.ts'
import type { PageChoice, PageInput, PageSize } from '#common/browser/pages.ts'
import type { GuestView, GuestViewer } from '../guest-browser.ts'
import type { Browser } from './browser.ts'
import type { DevtoolsSession } from './devtools.ts'
import { pickElement } from './element-picker.ts'

const ignore = () => {}
/** A page that hangs gets its clicks when it goes on. */
const lookMs = 500

/** How large a page is: as its pane has it, unless an agent wants to see it in another viewport. */
interface GuestSize {
  fit: (size: PageSize) => void
  emulate: (viewport: Viewport | null) => Promise<void>
}

export function createGuestSize(browser: Browser, targetId: string, page: DevtoolsSession): GuestSize {
  let isEmulated = false
  let wanted: PageSize | undefined

  async function applySize(): Promise<void> {
    // A window that changes under an emulated viewport would cut it off.
    if (isEmulated || !wanted) return
    const { windowId } = await browser.session.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId })
    await browser.session.send('Browser.setContentsSize', { windowId, ...wanted })
  }

  return {
    fit(size) {
      wanted = size
      applySize().catch(ignore)
    },
    async emulate(viewport) {
      const enabled = viewport?.mobile ?? false
      isEmulated = viewport !== null
      await Promise.all([
        viewport
          ? page.send('Emulation.setDeviceMetricsOverride', viewport)
          : page.send('Emulation.clearDeviceMetricsOverride'),
        page.send('Emulation.setTouchEmulationEnabled', { enabled, ...(enabled && { maxTouchPoints: 5 }) }),
      ])
      await applySize().catch(ignore)
    },
  }
}

interface ScreencastFrame {
  data: string
  /** The number of the frame. */
  sessionId: number
  metadata: { deviceWidth: number; deviceHeight: number; pageScaleFactor: number }
}

type PagePlace = Pick<Extract<PageInput, { type: 'mouseWheel' }>, 'x' | 'y' | 'modifiers'>

interface ViewOptions extends GuestViewer {
  size: GuestSize
  wanted: PageSize
  onChoice: (choice: PageChoice | null) => void
}

interface ChromiumView extends Omit<GuestView, 'answer'> {
  choose: (index: number | null) => void
}

/**
 * Shows a page to a person. The view has a session of its own, so that a driver who comes and goes takes nothing of it
 * along.
 */
export async function openGuestView(
  browser: Browser,
  targetId: string,
  { size, wanted, onFrame, onChoice, chooseFiles }: ViewOptions,
): Promise<ChromiumView> {
  const { sessionId } = await browser.session.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  })
  const session = browser.devtools.sessionOf(sessionId)
  const untaken: number[] = []
  /** A phone shows a page that doesn't fit it smaller, and input goes by the page. */
  let pageScale = 1
  session.on<ScreencastFrame>('Page.screencastFrame', ({ data, sessionId: frame, metadata }) => {
    untaken.push(frame)
    pageScale = metadata.pageScaleFactor || 1
    onFrame({ data, width: metadata.deviceWidth, height: metadata.deviceHeight })
  })
  session.on<{ mode: string; backendNodeId?: number }>('Page.fileChooserOpened', ({ mode, backendNodeId }) => {
    chooseFiles(mode === 'selectMultiple')
      .then((files) => files.length > 0 && session.send('DOM.setFileInputFiles', { files, backendNodeId }))
      .catch(ignore)
  })
  /** Inputs reach the page in their order, also when one of them waits for a look at the page. */
  let inputs = Promise.resolve()
  let list: string | undefined
  let isPicking = false
  let lastMove: PagePlace = { x: 0, y: 0, modifiers: 0 }
  /** What the person drags from one place of the page to another, which takes a window to follow, or us. */
  let dragged: object | undefined
  session.on<{ data: object }>('Input.dragIntercepted', ({ data }) => {
    dragged = data
    drag('dragEnter', lastMove)
  })
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop', { x, y, modifiers }: PagePlace) =>
    void session
      .send('Input.dispatchDragEvent', { type, x: x / pageScale, y: y / pageScale, modifiers, data: dragged })
      .catch(ignore)

  async function pass(input: PageInput): Promise<void> {
    if (input.type === 'mousePressed' && input.button === 'left' && !isPicking) {
      const found = await waitWithTimeout(findList(session, input.x / pageScale, input.y / pageScale), lookMs)
      list = found?.objectId
      if (found) {
        return onChoice({ ...found.choice, box: scaleBox(found.choice.box, pageScale) })
      }
    }
    // The press did not reach the page either.
    if (input.type === 'mouseReleased' && list) return
    if (input.type === 'mouseMoved') lastMove = input
    if (dragged && (input.type === 'mouseMoved' || input.type === 'mouseReleased')) {
      drag(input.buttons === 0 ? 'drop' : 'dragOver', input)
      if (input.buttons === 0) dragged = undefined
      return
    }
    // Not awaited: a page that asks something answers only when it was answered itself.
    session.send(...inputCommand(input, pageScale)).catch(ignore)
  }

  const startFrames = () => session.send('Page.startScreencast', { format: 'jpeg', quality: 85 })
  const close = () => void browser.session.send('Target.detachFromTarget', { sessionId }).catch(ignore)

  size.fit(wanted)
  await Promise.all([
    // A page that hangs is shown as it stands, and doesn't answer the second.
    Promise.all([startFrames(), session.send('Page.enable')])
      // The only frame of a page that stands still may be lost while another document takes the page over.
      .then(() => session.send('Page.stopScreencast'))
      .then(startFrames),
    // Of the tabs that share a window only the front one paints.
    session.send('Page.bringToFront'),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Input.setInterceptDrags', { enabled: true }),
    session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
  ]).catch((err: unknown) => {
    // Else the frames of a page that crashed meanwhile would come as soon as it is reloaded, and nobody would take them.
    close()
    throw err
  })

  return {
    resize: size.fit,
    input: (input) => void (inputs = inputs.then(() => pass(input)).catch(ignore)),
    async pick(signal) {
      isPicking = true
      try {
        const picked = await pickElement(session, signal)
        const { box } = picked
        return { ...picked, box: box && scaleBox(box, pageScale) }
      } finally {
        isPicking = false
      }
    },
    choose(index) {
      onChoice(null)
      if (list && index !== null) chooseInList(session, list, index).catch(ignore)
      list = undefined
    },
    frameTaken() {
      const frame = untaken.shift()
      if (frame !== undefined) session.send('Page.screencastFrameAck', { sessionId: frame }).catch(ignore)
    },
    async readSelection() {
      const { result } = await session.send<{ result: { value?: unknown } }>('Runtime.evaluate', {
        expression: 'String(getSelection())',
      })
      return typeof result.value === 'string' ? result.value : ''
    },
    close,
  }
}

const scaleBox = ({ x, y, width, height }: PageChoice['box'], scale: number) => ({
  x: x * scale,
  y: y * scale,
  width: width * scale,
  height: height * scale,
})

/** What a press at this place would open, if that is a list. Runs in the page. */
function listAt(x: number, y: number) {
  let element = document.elementFromPoint(x, y)
  while (element?.shadowRoot) element = element.shadowRoot.elementFromPoint(x, y)
  const list = element?.closest('select')
  return list && !list.disabled && !list.multiple && list.size < 2 ? list : null
}

function readList(this: HTMLSelectElement) {
  const { x, y, width, height } = this.getBoundingClientRect()
  this.focus()
  return {
    box: { x, y, width, height },
    selected: this.selectedIndex,
    options: Array.from(this.options, (option) => {
      const group = option.parentElement instanceof HTMLOptGroupElement ? option.parentElement : null
      const isDisabled = option.disabled || group?.disabled === true
      return { label: option.label, group: group?.label ?? '', isDisabled }
    }),
  }
}

function selectInList(this: HTMLSelectElement, index: number) {
  if (this.selectedIndex === index) return
  this.selectedIndex = index
  for (const name of ['input', 'change']) this.dispatchEvent(new Event(name, { bubbles: true }))
}

async function findList(
  session: DevtoolsSession,
  x: number,
  y: number,
): Promise<{ objectId: string; choice: PageChoice } | undefined> {
  const expression = `(${String(listAt)})(${x}, ${y})`
  const { result } = await session.send<Evaluated>('Runtime.evaluate', { expression })
  const { objectId } = result
  if (!objectId) return undefined
  const read = { objectId, functionDeclaration: String(readList), returnByValue: true }
  const { result: choice } = await session.send<Evaluated>('Runtime.callFunctionOn', read)
  return { objectId, choice: choice.value as PageChoice }
}

const chooseInList = (session: DevtoolsSession, objectId: string, index: number) =>
  session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: String(selectInList),
    arguments: [{ value: index }],
  })

interface Evaluated {
  result: { objectId?: string; value?: unknown }
}

function inputCommand(input: PageInput, pageScale: number): [method: string, params: object] {
  switch (input.type) {
    case 'text':
      return ['Input.insertText', { text: input.text }]
    case 'keyDown':
    case 'keyUp': {
      const { type, ...key } = input
      // Without a text it is a key that types nothing, and is told to the page as that.
      return ['Input.dispatchKeyEvent', { ...key, type: type === 'keyDown' && !key.text ? 'rawKeyDown' : type }]
    }
    default:
      return ['Input.dispatchMouseEvent', { ...input, x: input.x / pageScale, y: input.y / pageScale }]
  }
}
