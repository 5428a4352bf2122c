import type { Element, ElementContent, Nodes, Root, RootContent } from 'hast'
import { numberReferenceAttribute } from './number-references.ts'
import { autolinkMarker } from './text-links.ts'

export interface FinalizeOptions {
  /** The ids that the tree's own links may name begin with it. */
  idPrefix: string
  /** Images and links that lead nowhere keep their address as `data-local`, for whoever knows the files around the text. */
  keepsLocal: boolean
}

/** The last step before the page draws a tree: nothing in it runs, and links lead only where links may lead. */
export function finalizeHtmlTree(tree: Root, options: FinalizeOptions): void {
  finalizeChildren(tree, options)
}

function finalizeChildren(parent: Root | Element, options: FinalizeOptions): void {
  parent.children = (parent.children as Nodes[]).flatMap((node) => finalizeNode(node, options)) as ElementContent[]
}

function finalizeNode(node: Nodes, options: FinalizeOptions): (RootContent | ElementContent)[] {
  if (node.type === 'raw') return [{ type: 'text', value: node.value }]
  if (node.type !== 'element') return [node as RootContent]

  const isAutolink = node.properties[autolinkMarker] !== undefined
  delete node.properties[autolinkMarker]
  rewriteElement(node, options)
  finalizeChildren(node, options)
  return isAutolink && node.properties.href === '' ? node.children : [node]
}

function rewriteElement(element: Element, { idPrefix, keepsLocal }: FinalizeOptions): void {
  const { tagName, properties } = element
  if (tagName === 'a') {
    const address = String(properties.href ?? '')
    const isOwnLink = address.startsWith(`#${idPrefix}`) || properties[numberReferenceAttribute] !== undefined
    properties.href = isOwnLink ? address : rewriteLink(address)
    // Where a refused link wanted to lead is still worth knowing.
    if (properties.href === '') properties.title ??= address
    if (properties.href === '' && keepsLocal) properties.dataLocal = address
  }
  const source = String(properties.src ?? '')
  if (tagName === 'img' && !isImageAddress(source)) {
    delete properties.src
    if (keepsLocal) properties.dataLocal = source
  }
}

const linkProtocols = new Set(['http:', 'https:', 'mailto:', 'orvane:'])

/** The address to open; empty when it may not be opened from a text. */
function rewriteLink(address: string): string {
  if (/^(?:localhost|127\.0\.0\.1):\d/i.test(address)) return `http://${address}`
  const protocol = URL.parse(address)?.protocol
  return protocol && linkProtocols.has(protocol) ? address : ''
}

function isImageAddress(address: string): boolean {
  const protocol = URL.parse(address)?.protocol
  return protocol === 'https:' || protocol === 'http:' || /^data:image\//i.test(address)
}
