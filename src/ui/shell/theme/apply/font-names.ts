const isAccepted = (name: string) => CSS.supports('font-family', `${name}, monospace`)

/** As CSS takes them: names such as `0xProto` or `M+ 1m` need quotes, which nobody thinks of. */
export const quoteFontNames = (names: string): string =>
  names
    .split(',')
    .map((name) => name.replace(/["'\\\s]+/g, ' ').trim())
    .filter(Boolean)
    .map((name) => (isAccepted(name) ? name : `"${name}"`))
    .join(', ')
