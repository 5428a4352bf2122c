/*
 * Turns the person's next click in a page into a description of the element, its box and a
 * picture. `pickElement` switches the browser's inspect overlay on, waits for the click or for the
 * abort of the signal, and switches the overlay off before `describeNode` asks about the node. The
 * description comes from a function whose source text is sent to the page, the box and the picture
 * from commands of the protocol.
 */
import { rejectOnAbort, waitWithTimeout } from '#common/async/cancellation.ts'
import type { PageElement, PickedElement } from '#common/browser/pages.ts'
import type { DevtoolsSession } from './devtools.ts'
import { elementBoxFromBoxModel } from './element-box.ts'

const pictureMs = 3_000

const highlight = {
  contentColor: { r: 64, g: 132, b: 214, a: 0.3 },
  paddingColor: { r: 64, g: 132, b: 214, a: 0.15 },
  borderColor: { r: 64, g: 132, b: 214, a: 0.9 },
}

/** Lets the person point at an element. Their next click chooses it, and the page hears nothing of that. */
export async function pickElement(session: DevtoolsSession, signal: AbortSignal): Promise<PickedElement> {
  const picked = Promise.withResolvers<number>()
  // Listening starts before the inspect mode does, so that no click can come too early. Further
  // clicks change nothing, as a promise settles once.
  const stopListening = session.on<{ backendNodeId: number }>('Overlay.inspectNodeRequested', ({ backendNodeId }) =>
    picked.resolve(backendNodeId),
  )
  try {
    await session.send('DOM.enable')
    await session.send('Overlay.enable')
    await session.send('Overlay.setInspectMode', { mode: 'searchForNode', highlightConfig: highlight })
    const backendNodeId = await rejectOnAbort(picked.promise, signal)
    // The picture shows the page, and not how it was pointed at.
    await session.send('Overlay.disable')
    return await describeNode(session, backendNodeId)
  } finally {
    stopListening()
    // After a click the overlay is off already; this one is for an abort or a failure on the way.
    // It is not awaited and its own failure is dropped, so the first error reaches the caller.
    session.send('Overlay.disable').catch(() => {})
  }
}

async function describeNode(session: DevtoolsSession, backendNodeId: number): Promise<PickedElement> {
  const { object } = await session.send<{ object: { objectId: string } }>('DOM.resolveNode', { backendNodeId })
  // Only the source text of `describeElement` travels, so that function must not use imports or
  // constants of this module.
  const { result } = await session.send<{ result: { value: PageElement } }>('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: String(describeElement),
    arguments: [{ objectId: object.objectId }],
    returnByValue: true,
  })
  const box = elementBoxFromBoxModel(await session.send('DOM.getBoxModel', { backendNodeId })) ?? null
  // An element without any area, such as an empty `span`, gets no picture.
  const picture = box && box.width > 0 && box.height > 0 ? takePicture(session, box) : undefined
  return { element: result.value, box, picture: (await picture) ?? null }
}

async function takePicture(
  session: DevtoolsSession,
  { x, y, width, height }: NonNullable<PickedElement['box']>,
): Promise<string | undefined> {
  const { cssVisualViewport } = await session.send<{ cssVisualViewport: { pageX: number; pageY: number } }>(
    'Page.getLayoutMetrics',
  )
  const { pageX, pageY } = cssVisualViewport
  // The box counts from the visible part of the page, the clip from the top of the document: with
  // the page scrolled down by 800, a box at y 100 is clipped at y 900.
  const clip = { x: x + pageX, y: y + pageY, width, height, scale: 1 }
  const taken = session.send<{ data: string }>('Page.captureScreenshot', { format: 'png', clip })
  return (await waitWithTimeout(taken, pictureMs).catch(() => undefined))?.data
}

/** Runs in the page, for the element that was chosen. */
function describeElement(chosen: HTMLElement): PageElement {
  interface Fiber {
    return?: Fiber
    type?: { displayName?: string; name?: string } | string
    _debugSource?: { fileName: string; lineNumber: number }
  }
  const clip = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, 500)

  const path: string[] = []
  // Climbs until an id, the body or six steps. The third of four `li` in `ul#menu` gives `ul#menu
  // > li:nth-of-type(3)`.
  for (let element: Element | null = chosen; element && path.length < 6; element = element.parentElement) {
    const tag = element.localName
    if (element.id) {
      path.unshift(`${tag}#${CSS.escape(element.id)}`)
      break
    }
    const { parentElement } = element
    const alike = [...(parentElement?.children ?? [])].filter(({ localName }) => localName === tag)
    path.unshift(alike.length > 1 ? `${tag}:nth-of-type(${alike.indexOf(element) + 1})` : tag)
    if (element === document.body) break
  }

  // Pages that are built with React keep their components beside the elements.
  const key = Object.keys(chosen).find((name) => name.startsWith('__reactFiber$'))
  const components: string[] = []
  let source: string | null = null
  let fiber = key === undefined ? undefined : (chosen as unknown as Record<string, Fiber>)[key]
  // Goes outwards from the element, so `source` is the nearest place known, and the eight nearest
  // names end up outermost first.
  for (; fiber && components.length < 8; fiber = fiber.return) {
    const { type, _debugSource: place } = fiber
    if (place && source === null) source = `${place.fileName}:${place.lineNumber}`
    const name = typeof type === 'function' || typeof type === 'object' ? (type?.displayName ?? type?.name) : undefined
    if (name) components.unshift(name)
  }

  const text = clip(chosen.innerText ?? chosen.textContent ?? '')
  const attributes = ['aria-label', 'alt', 'title', 'placeholder', 'name']
  // An empty attribute counts as missing, and the next one is tried before the text.
  const name = clip(attributes.map((each) => chosen.getAttribute(each)).find(Boolean) ?? text).slice(0, 60)
  const role = chosen.getAttribute('role') ?? chosen.localName
  return {
    url: location.href.slice(0, 2000),
    selector: path.join(' > ').slice(0, 500),
    components,
    source,
    text,
    name,
    displayName: name ? `${role} “${name}”` : role,
  }
}
