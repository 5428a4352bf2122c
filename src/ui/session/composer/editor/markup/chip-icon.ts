import type { AppLinkKind } from '#common/prompts/app-links.ts'

/** SVG paths, drawn in a square of 16 in the colour of the text. */
const drawings: Record<AppLinkKind, string> = {
  task: 'M8 2A6 6 0 1 0 8 14A6 6 0 1 0 8 2ZM5.4 8.2L7.2 10L10.6 6.4',
  session: 'M2.5 3.5H13.5V11.5H7L4.2 13.8V11.5H2.5Z',
  note: 'M3 2.5H13V9.5L9.5 13.5H3ZM13 9.5H9.5V13.5M5.5 5.5H10.5M5.5 8H8.5',
}

/** Creates the icon as a plain element, because editor widgets can't render components. */
export function createChipIcon(kind: keyof typeof drawings): SVGElement {
  const icon = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  icon.setAttribute('viewBox', '0 0 16 16')
  icon.setAttribute('aria-hidden', 'true')
  const line = document.createElementNS(icon.namespaceURI, 'path')
  line.setAttribute('d', drawings[kind])
  icon.append(line)
  return icon
}
