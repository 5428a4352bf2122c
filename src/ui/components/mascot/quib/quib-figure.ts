/**
 * Builds the SVG of Quib. `draw` makes one element, sets its attributes and appends it, so the
 * order of calls is also the order of painting. `buildQuibFigure` puts the outline, a gradient and
 * a clip into `defs` under ids that begin with `prefix`, then refers to them by those ids. The
 * caller gets the outer group and the legs, to move and fade.
 */
const namespace = 'http://www.w3.org/2000/svg'

export function draw(parent: Element, name: string, attributes: Record<string, string | number>): SVGGraphicsElement {
  const element = document.createElementNS(namespace, name) as SVGGraphicsElement
  for (const [key, value] of Object.entries(attributes)) element.setAttribute(key, String(value))
  parent.append(element)
  return element
}

const body =
  'M70 56C58 20 64 4 80 3 97 6 106 21 110 32 123 26 136 23 150 23 164 23 177 26 190 32 194 21 203 6 220 3 236 4 242 20 230 56 264 82 284 118 286 160 287 194 284 218 280 244L20 244C16 218 13 194 14 160 16 118 36 82 70 56Z'
const eyes =
  'M112 104A15 19 0 1 0 112 142 15 19 0 1 0 112 104ZM188 104A15 19 0 1 0 188 142 15 19 0 1 0 188 104ZM133 166Q150 182 167 166L163 162Q150 173 137 162Z'
/** Each begins behind the body. */
const legTable = [
  [-19, 6],
  [-7, 9],
  [7, 9],
  [19, 6],
] as const

export interface QuibFigure {
  /** Hidden until somebody shows it. */
  g: SVGGraphicsElement
  legs: SVGGraphicsElement
}

/** Quib, who catches things. Its feet stand at 0. */
export function buildQuibFigure(parent: Element, defs: Element, prefix: string, legWidth: number): QuibFigure {
  draw(defs, 'path', { id: `${prefix}body`, d: body })
  const glow = draw(defs, 'radialGradient', {
    id: `${prefix}glow`,
    cx: 0,
    cy: 0,
    r: 1,
    gradientUnits: 'userSpaceOnUse',
    gradientTransform: 'translate(110 70) scale(190 170)',
  })
  draw(glow, 'stop', { class: 'quib-glow-in' })
  draw(glow, 'stop', { offset: 1, class: 'quib-glow-out' })
  draw(draw(defs, 'clipPath', { id: `${prefix}clip` }), 'rect', { width: 300, height: 229 })

  const g = draw(parent, 'g', { opacity: 0 })
  const legs = draw(g, 'g', {})
  for (const [x, length] of legTable) {
    draw(legs, 'path', { class: 'quib-leg', d: `M${x} -14L${x} ${length}`, 'stroke-width': legWidth })
  }
  // The outline's middle, 150, lands on 0: 150 * .22 - 33. The clip's lower edge, 229, lands at
  // about -1.6, just above the feet.
  const figure = draw(g, 'g', { transform: 'translate(-33 -52) scale(.22)' })
  const skin = draw(figure, 'g', { 'clip-path': `url(#${prefix}clip)` })
  draw(skin, 'use', { href: `#${prefix}body`, class: 'quib-skin' })
  draw(skin, 'use', { href: `#${prefix}body`, fill: `url(#${prefix}glow)` })
  // Leaves out the flat bottom and the left side, and ends at the height of the clip. Both
  // replacements match the text of `body`, so a change to those points there must be made here
  // too.
  draw(figure, 'path', { class: 'quib-ink', d: body.replace(/L20 244.*$/, '').replace('280 244', '281 229') })
  draw(figure, 'path', { class: 'quib-eyes', d: eyes })
  return { g, legs }
}
