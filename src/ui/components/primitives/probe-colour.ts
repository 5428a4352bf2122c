export interface ProbeColourOptions {
  document?: Document | undefined
  /** Painted first, so that a colour with an opacity of its own comes out as it is seen there. */
  over?: string | undefined
}

/** Any colour that a style sheet can name, as `#rrggbb`; null when it is fully transparent or can't be painted. */
export function probeColour(
  colour: string,
  { document = globalThis.document, over }: ProbeColourOptions = {},
): string | null {
  const canvas = document?.createElement('canvas')
  const context = canvas?.getContext('2d', { willReadFrequently: true })
  if (!canvas || !context) return null
  canvas.width = 1
  canvas.height = 1
  for (const layer of over === undefined ? [colour] : [over, colour]) {
    // A text that is no colour leaves the style as it was; it must not paint the one before it.
    context.fillStyle = 'transparent'
    context.fillStyle = layer
    context.fillRect(0, 0, 1, 1)
  }
  const [red = 0, green = 0, blue = 0, alpha = 0] = context.getImageData(0, 0, 1, 1).data
  if (alpha === 0) return null
  return `#${[red, green, blue].map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}
