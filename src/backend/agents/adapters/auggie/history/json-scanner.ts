/** Member names and places in lists, from the top. */
export type JsonPath = readonly (string | number)[]

/**
 * The path handed over is the scanner's own array and changes as reading goes on, so a listener
 * that keeps it must copy it. Member names are not reported through `onString`, and `onClose` gets
 * the same path as the matching `onOpen`.
 */
export interface JsonListener {
  /** Whether the string that begins here is passed to `onString`. */
  wants(path: JsonPath): boolean
  onString(path: JsonPath, text: string): void
  onOpen(path: JsonPath, bracket: '{' | '['): void
  onClose(path: JsonPath): void
}

/** How many characters of a longer string are passed on. */
const longestKept = 65_536
/**
 * Bounds both the nesting and the length of a number or word outside strings.
 */
const deepest = 512
const literalShape = /^(?:true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?)$/

/** Checks the structure of JSON that comes in pieces, and keeps only the strings that are wanted. Fails on a fault. */
export class JsonScanner {
  readonly #listener: JsonListener
  readonly #path: (string | number)[] = []
  #expected: 'value' | 'key' | 'colon' | 'separator' = 'value'
  /**
   * True just after an opening bracket, which lets `[]` pass while `[1,]` is refused.
   */
  #mayClose = false
  #literal = ''
  #string: { kept: string | undefined; isEscaped: boolean } | undefined

  constructor(listener: JsonListener) {
    this.#listener = listener
  }

  push(text: string): void {
    for (let at = 0; at < text.length;)
      at = this.#string ? this.#readString(text, at) : (this.#readMark(text[at]!), at + 1)
  }

  finish(): void {
    this.#endLiteral()
    // After a complete top value a separator is expected; empty input still expects a value and
    // fails.
    this.#check(!this.#string && this.#path.length === 0 && this.#expected === 'separator')
  }

  #readString(text: string, from: number): number {
    const open = this.#string!
    const special = /["\\]/g
    // If a piece ends in a backslash, `isEscaped` skips the first character of the next one. For
    // `a\` and then `"b"`, the search starts at 1 and finds the closing quote at 2, so `a\"b` is
    // kept.
    special.lastIndex = from + Number(open.isEscaped)
    let found = special.exec(text)
    for (; found?.[0] === '\\' && found.index + 1 < text.length; found = special.exec(text)) special.lastIndex++
    open.isEscaped = found?.[0] === '\\'
    const end = found?.[0] === '"' ? found.index : text.length
    if (open.kept !== undefined && open.kept.length < longestKept) open.kept += text.slice(from, end)
    if (end < text.length) this.#endString(open.kept)
    // One past the quote, or past the piece, which ends the loop in `push`.
    return end + 1
  }

  #endString(kept: string | undefined): void {
    this.#string = undefined
    // A cut may fall into an escape.
    const raw =
      kept !== undefined && kept.length >= longestKept
        ? kept.slice(0, longestKept).replace(/\\+(?:u\w{0,3})?$/, '')
        : kept
    const text = raw?.includes('\\') ? (JSON.parse(`"${raw}"`) as string) : raw
    if (this.#expected === 'key') this.#path[this.#path.length - 1] = text!
    else if (text !== undefined) this.#listener.onString(this.#path, text)
    this.#expected = this.#expected === 'key' ? 'colon' : 'separator'
  }

  #readMark(char: string): void {
    if (!' \n\r\t{}[]:,"'.includes(char)) return this.#check((this.#literal += char).length < deepest)
    this.#endLiteral()
    if (char <= ' ') return
    // Taken before `#mayClose` is set anew, because a closing bracket is judged by the former
    // value.
    const [path, expected, mayClose] = [this.#path, this.#expected, this.#mayClose]
    const place = path.at(-1)
    this.#mayClose = char === '{' || char === '['
    if (char === '"') {
      this.#check(expected === 'key' || expected === 'value')
      this.#string = { kept: expected === 'key' || this.#listener.wants(path) ? '' : undefined, isEscaped: false }
    } else if (char === '{' || char === '[') {
      this.#check(expected === 'value' && path.length < deepest)
      this.#listener.onOpen(path, char)
      // The type of this placeholder remembers the bracket: a string for an object, a number for a
      // list. The closing bracket is checked against it.
      path.push(char === '{' ? '' : 0)
      this.#expected = char === '{' ? 'key' : 'value'
    } else if (char === ':') {
      this.#check(expected === 'colon')
      this.#expected = 'value'
    } else if (char === ',') {
      this.#check(expected === 'separator' && place !== undefined)
      if (typeof place === 'number') path[path.length - 1] = place + 1
      this.#expected = typeof place === 'number' ? 'value' : 'key'
    } else {
      this.#check((expected === 'separator' || mayClose) && typeof place === (char === '}' ? 'string' : 'number'))
      path.pop()
      this.#listener.onClose(path)
      this.#expected = 'separator'
    }
  }

  /**
   * A number or word has no closing mark of its own, so the next mark or `finish` has to end it
   * before anything else is judged.
   */
  #endLiteral(): void {
    if (this.#literal === '') return
    this.#check(this.#expected === 'value' && literalShape.test(this.#literal))
    ;[this.#literal, this.#expected, this.#mayClose] = ['', 'separator', false]
  }

  #check(isSound: boolean): void {
    if (!isSound) throw new SyntaxError('Invalid JSON')
  }
}
