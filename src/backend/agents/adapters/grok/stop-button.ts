/**
 * A mouse click on the stop button, as terminal input. Ctrl+C would first clear what the person has typed, and would
 * quit a program that rests.
 */
export function clickStop(screen: readonly string[]): string | undefined {
  const row = screen.findLastIndex((line) => /\[stop\]\s*$/.test(line)) + 1
  // The edge of the input box ends in the same column, and has no wide characters before it.
  const edge = screen.findLast((line) => /^\s*╭─+╮\s*$/.test(line))
  if (row === 0 || !edge) return undefined
  const place = `${edge.trimEnd().length - 1};${row}`
  return `\x1b[<0;${place}M\x1b[<0;${place}m`
}
