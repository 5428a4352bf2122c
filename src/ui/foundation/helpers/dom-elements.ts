/* For code that makes and measures elements itself, such as views with one element for each line. */

type DataAttributes = string | readonly string[] | Readonly<Record<string, string>>

interface ElementExtras {
  /** The whole inline style, or single properties of it. */
  style?: string | Partial<CSSStyleDeclaration>
  /** Names alone stand for empty attributes. */
  dataset?: DataAttributes
  children?: readonly (Node | string)[]
}

type ElementProperties<Tag extends keyof HTMLElementTagNameMap> = ElementExtras &
  Partial<Omit<HTMLElementTagNameMap[Tag], keyof ElementExtras>>

export const assignProperties = <Target extends object>(target: Target, properties: object): Target =>
  Object.assign(target, properties)

const toDataset = (attributes: DataAttributes): object => {
  if (typeof attributes === 'string') return { [attributes]: '' }
  return Array.isArray(attributes) ? Object.fromEntries(attributes.map((name: string) => [name, ''])) : attributes
}

export function createElementWith<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  { style, dataset, children, ...properties }: ElementProperties<Tag> = {},
  parent?: ParentNode,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag)
  if (typeof style === 'string') element.style.cssText = style
  else if (style) assignProperties(element.style, style)
  if (dataset !== undefined) assignProperties(element.dataset, toDataset(dataset))
  if (children) element.replaceChildren(...children)
  assignProperties(element, properties)
  parent?.append(element)
  return element
}

/** Answers what removes the listener. */
export function listen<Event extends keyof GlobalEventHandlersEventMap>(
  target: EventTarget,
  type: Event,
  handler: (event: GlobalEventHandlersEventMap[Event]) => void,
  options?: AddEventListenerOptions | boolean,
): () => void {
  const listener = handler as EventListener
  target.addEventListener(type, listener, options)
  return () => target.removeEventListener(type, listener, options)
}

/** A whole number, such as that of a line. @uncalled */
export function readDatasetNumber(element: HTMLElement, name = 'line'): number | undefined {
  const number = Number.parseInt(element.dataset[name] ?? '', 10)
  return Number.isNaN(number) ? undefined : number
}

/** A place in a node that was changed since may lie behind its end, and a range there throws. @uncalled */
export function clampDomOffset(node: Node, offset: number): number {
  const end = node instanceof Text ? node.length : node instanceof Element ? node.childNodes.length : 0
  return Math.max(0, Math.min(offset, end))
}

/** @uncalled */
export const roundTo = (value: number, factor = 1000): number => Math.round(value * factor) / factor
