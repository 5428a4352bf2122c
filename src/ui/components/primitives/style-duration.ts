/** The time in a style variable of the root, such as `--delay-pending`, in milliseconds. */
export function readStyleDurationMs(variable: `--${string}`, fallbackMs: number): number {
  const text = getComputedStyle(document.documentElement).getPropertyValue(variable).trim()
  const amount = Number.parseFloat(text)
  if (Number.isNaN(amount)) return fallbackMs
  // The build writes `400ms` as `.4s`.
  return text.endsWith('ms') ? amount : amount * 1000
}
