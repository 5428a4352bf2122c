/** What decides where the characters of a text stand. */
const textStyles = [
  'direction',
  'font-family',
  'font-feature-settings',
  'font-kerning',
  'font-size',
  'font-style',
  'font-variant-ligatures',
  'font-variation-settings',
  'font-weight',
  'letter-spacing',
  'line-height',
  'overflow-wrap',
  'tab-size',
  'text-align',
  'text-indent',
  'text-transform',
  'white-space',
  'word-break',
  'word-spacing',
]

/**
 * Lays `overlay` exactly over the text of a control, so that what is drawn in it lines up with that text. Both stand in
 * the same offset parent; the overlay is positioned absolutely there.
 */
export function alignOverlayToContentBox(source: HTMLElement, overlay: HTMLElement): void {
  const style = getComputedStyle(source)
  const px = (property: string) => Number.parseFloat(style.getPropertyValue(property)) || 0
  const [left, top] = [px('padding-left'), px('padding-top')]
  Object.assign(overlay.style, {
    left: `${source.offsetLeft + px('border-left-width') + left}px`,
    top: `${source.offsetTop + px('border-top-width') + top}px`,
    width: `${Math.max(0, source.clientWidth - left - px('padding-right'))}px`,
    height: `${Math.max(0, source.clientHeight - top - px('padding-bottom'))}px`,
  })
  for (const property of textStyles) overlay.style.setProperty(property, style.getPropertyValue(property))
}
