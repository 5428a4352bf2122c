const blanks = /[ \t\r\n]*/y
const numberOrLiteral = /-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null/y
// oxlint-disable-next-line no-control-regex -- JSON allows none of them in a string.
const plainRun = /[^"\\\u0000-\u001f]*/y
const escaped = /\\(?:["\\/bfnrt]|u[0-9a-fA-F]{4})/y

function skip(pattern: RegExp, text: string, at: number): number {
  if (at < 0) return -1
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : -1
}

function skipString(text: string, start: number): number {
  if (text[start] !== '"') return -1
  for (let at = start + 1; at >= 0; at = skip(escaped, text, at)) {
    at = skip(plainRun, text, at)
    if (text[at] === '"') return at + 1
  }
  return -1
}

function skipKey(text: string, start: number): number {
  const at = skip(blanks, text, skipString(text, skip(blanks, text, start)))
  return text[at] === ':' ? at + 1 : -1
}

/** The index after the JSON value at `start`, or -1. Builds nothing, and no depth overflows the stack. */
export function skipJsonValue(text: string, start: number): number {
  const closers: string[] = []
  let at = start
  while (at >= 0) {
    at = skip(blanks, text, closers.at(-1) === '}' ? skipKey(text, at) : at)
    const closer = text[at] === '{' ? '}' : text[at] === '[' ? ']' : undefined
    if (closer) {
      at = skip(blanks, text, at + 1)
      if (text[at] !== closer) {
        closers.push(closer)
        continue
      }
      at++
    } else {
      at = text[at] === '"' ? skipString(text, at) : skip(numberOrLiteral, text, at)
    }
    for (;;) {
      if (at < 0 || closers.length === 0) return at
      at = skip(blanks, text, at)
      const next = text[at++]
      if (next === ',') break
      if (next !== closers.pop()) return -1
    }
  }
  return -1
}
