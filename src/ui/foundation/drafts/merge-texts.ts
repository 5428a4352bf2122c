/** One below the other. */
export function mergeTexts(first: string, second: string): string {
  if (first.trim() === '' || first.trim() === second.trim()) return second
  if (second.trim() === '') return first
  return `${first.trimEnd()}\n\n${second.trimStart()}`
}

/** What was written behind a text that still stands at the beginning; nothing when that is only a part of a word by now. */
export function findWrittenBehind(text: string, before: string): string | undefined {
  const now = text.trimStart()
  const behind = now.slice(before.length)
  return now.startsWith(before) && !/^[\p{L}\p{N}]/u.test(behind) ? behind.trimStart() : undefined
}

/** The stretch of `base` in whose place `text` has something else. */
export function findChange(base: string, text: string): { start: number; end: number } {
  const shorter = Math.min(base.length, text.length)
  let [start, tail] = [0, 0]
  while (start < shorter && base[start] === text[start]) start++
  while (tail < shorter - start && base.at(-1 - tail) === text.at(-1 - tail)) tail++
  return { start, end: base.length - tail }
}

function findEdit(base: string, text: string): { start: number; end: number } {
  let { start, end } = findChange(base, text)
  const changed = [base.slice(start, end), text.slice(start, text.length - base.length + end)]
  // Whole words, so that two edits never make up a third word, or half a character.
  if (changed.some((part) => /^\S/.test(part))) while (start > 0 && /\S/.test(base[start - 1]!)) start--
  if (changed.some((part) => /\S$/.test(part))) while (end < base.length && /\S/.test(base[end]!)) end++
  return { start, end }
}

/** Joins two edits of one text. Where both changed the same stretch, both versions of it stay, theirs first. */
export function mergeEdits(base: string, theirs: string, ours: string): string {
  if (theirs === base || theirs === ours) return ours
  if (ours === base) return theirs
  const [their, our] = [findEdit(base, theirs), findEdit(base, ours)]
  const shift = (text: string, position: number) => position + text.length - base.length
  if (their.end < our.start) return theirs.slice(0, shift(theirs, our.start)) + ours.slice(our.start)
  if (our.end < their.start) return ours.slice(0, shift(ours, their.start)) + theirs.slice(their.start)

  const [start, end] = [Math.min(their.start, our.start), Math.max(their.end, our.end)]
  const [theirPart, ourPart] = [theirs.slice(start, shift(theirs, end)), ours.slice(start, shift(ours, end))]
  // Theirs may be an earlier write of ours whose answer was lost.
  const both = ourPart.startsWith(theirPart) ? ourPart : mergeTexts(theirPart, ourPart)
  return base.slice(0, start) + both + base.slice(end)
}
