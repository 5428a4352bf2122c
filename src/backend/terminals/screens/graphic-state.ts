/**
 * The attributes that "select graphic rendition" sequences set, with the codes that set each and the code that removes
 * it.
 */
const slots: { slot: string; on: (code: number) => boolean; off: number }[] = [
  { slot: 'bold', on: (code) => code === 1, off: 22 },
  { slot: 'dim', on: (code) => code === 2, off: 22 },
  { slot: 'italic', on: (code) => code === 3, off: 23 },
  { slot: 'underline', on: (code) => code === 4 || code === 21, off: 24 },
  { slot: 'blink', on: (code) => code === 5 || code === 6, off: 25 },
  { slot: 'inverse', on: (code) => code === 7, off: 27 },
  { slot: 'invisible', on: (code) => code === 8, off: 28 },
  { slot: 'strikethrough', on: (code) => code === 9, off: 29 },
  { slot: 'overline', on: (code) => code === 53, off: 55 },
  { slot: 'foreground', on: (code) => (code >= 30 && code <= 38) || (code >= 90 && code <= 97), off: 39 },
  { slot: 'background', on: (code) => (code >= 40 && code <= 48) || (code >= 100 && code <= 107), off: 49 },
  { slot: 'underline colour', on: (code) => code === 58, off: 59 },
]

/** Applies a sequence of colours and styles. `set` holds, for each attribute that is set, the parameters that do so. */
export function applyGraphicRendition(set: Map<string, string>, body: string): void {
  const parts = body.split(';')
  for (let index = 0; index < parts.length; index++) {
    let part = parts[index]!
    const code = part === '4:0' ? 24 : parseInt(part, 10) || 0
    if (code === 0) {
      set.clear()
      continue
    }
    // A colour may spread over the parameters that follow: 5 and an index, or 2 and three shares.
    if ((code === 38 || code === 48 || code === 58) && !part.includes(':')) {
      const length = parts[index + 1] === '2' ? 5 : 3
      part = parts.slice(index, index + length).join(';')
      index += length - 1
    }
    for (const { slot, on, off } of slots) {
      if (on(code)) set.set(slot, part)
      else if (code === off) set.delete(slot)
    }
  }
}
