/**
 * One word of a shell command. The line is taken apart as far as that is possible without running it: what a
 * substitution would give isn't known, so its word is marked.
 */

export interface ShellWord {
  text: string
  quoted: boolean
}

/** Features of the shell that a command line uses. */
export type ShellFeature =
  | 'variable'
  | 'subst'
  | 'dquote_dollar'
  | 'redirect'
  | 'stderr_merge'
  | 'multi'
  | 'pipe'
  | 'heredoc'

export interface ShellText {
  commands: ShellWord[][]
  /** The files that the command line reads from and writes to. */
  redirections: string[]
  features: Set<ShellFeature>
}

/** Words that only frame the commands around them, such as `if` and `do`. */
const framing = new Set(['if', 'then', 'elif', 'else', 'while', 'until', 'do', '!', '{', '}', 'fi', 'done', 'esac'])
/** Words after which the rest of the line is no command, such as `for`. */
const headers = new Set(['for', 'case', 'select', 'function'])

export function parseShellText(text: string): ShellText {
  const commands: ShellWord[][] = []
  const redirections: string[] = []
  const features = new Set<ShellFeature>()
  const heredocEnds: string[] = []
  let words: ShellWord[] = []
  let word: ShellWord | null = null
  /** What the next word is when it doesn't belong to the command. */
  let target: 'file' | 'heredoc' | null = null
  let at = 0

  const grow = (part: string, quoted = false) => {
    word ??= { text: '', quoted: false }
    word.text += part
    word.quoted ||= quoted
  }
  function endWord() {
    if (!word) return
    if (target === 'heredoc') heredocEnds.push(word.text)
    if (target === 'file') redirections.push(word.text)
    const isFrame = words.length === 0 && !word.quoted && framing.has(word.text)
    if (target === null && !isFrame) words.push(word)
    word = null
    target = null
  }
  function endCommand() {
    endWord()
    const [first] = words
    if (first && (first.quoted || !headers.has(first.text))) commands.push(words)
    words = []
  }
  /** Answers the position after the bracket that closes the one before `from`. */
  function skipNested(from: number, open: string, close: string): number {
    let depth = 1
    let index = from
    for (; index < text.length && depth > 0; index += 1) {
      const character = text[index]
      if (character === '\\') index += 1
      else if (character === "'" && open === '(') index = Math.max(index, text.indexOf("'", index + 1))
      else if (character === close) depth -= 1
      else if (character === open) depth += 1
    }
    return index
  }
  /**
   * Reads an expansion, which begins with a dollar sign or a backtick and stands for something that only the shell
   * knows.
   */
  function readExpansion() {
    const start = at
    const next = text[at + 1] ?? ''
    if (text[at] === '`') {
      features.add('subst')
      const end = text.indexOf('`', at + 1)
      at = end === -1 ? text.length : end + 1
    } else if (next === '(') {
      features.add('subst')
      at = skipNested(at + 2, '(', ')')
    } else if (next === '{') {
      features.add('variable')
      at = skipNested(at + 2, '{', '}')
    } else {
      if (/[\w?!@*#$-]/.test(next)) features.add('variable')
      at += 1
    }
    grow(text.slice(start, at))
  }
  function readDoubleQuoted() {
    grow('', true)
    at += 1
    while (at < text.length && text[at] !== '"') {
      if (text[at] === '$' || text[at] === '`') {
        features.add('dquote_dollar')
        readExpansion()
      } else {
        if (text[at] === '\\' && /["\\$`]/.test(text[at + 1] ?? '')) at += 1
        grow(text[at]!)
        at += 1
      }
    }
    at += 1
  }
  function readRedirection() {
    const [operator] = /^(?:<<<|<<-?|<>|<|>>|>\||>&|>)/.exec(text.slice(at, at + 3))!
    // The number before an operator names a stream and is no word.
    const stream = word && !word.quoted && /^\d+$/.test(word.text) ? word.text : ''
    if (stream) word = null
    endWord()
    at += operator.length
    features.add(operator.startsWith('<<') && operator !== '<<<' ? 'heredoc' : 'redirect')
    if (operator === '>&' && stream === '2' && text[at] === '1') features.add('stderr_merge')
    target = operator === '<<' || operator === '<<-' ? 'heredoc' : 'file'
  }
  function skipHeredocs() {
    for (const end of heredocEnds.splice(0)) {
      while (at < text.length) {
        const lineEnd = text.indexOf('\n', at)
        const line = text.slice(at, lineEnd === -1 ? text.length : lineEnd)
        at = lineEnd === -1 ? text.length : lineEnd + 1
        if (line.trim() === end) break
      }
    }
  }

  while (at < text.length) {
    const character = text[at]!
    if (character === '\\') {
      if (text[at + 1] !== '\n') grow(text[at + 1] ?? '', true)
      at += 2
    } else if (character === "'") {
      const end = text.indexOf("'", at + 1)
      grow(text.slice(at + 1, end === -1 ? text.length : end), true)
      at = end === -1 ? text.length : end + 1
    } else if (character === '"') readDoubleQuoted()
    else if (character === '$' || character === '`') readExpansion()
    else if (character === '#' && !word) at = text.indexOf('\n', at) === -1 ? text.length : text.indexOf('\n', at)
    else if (character === '<' || character === '>') readRedirection()
    else if (character === '&' && text[at + 1] === '>') {
      features.add('stderr_merge')
      at += 1
    } else if (';&|()\n'.includes(character)) {
      if (character === '|' && text[at + 1] !== '|' && text[at - 1] !== '|') features.add('pipe')
      endCommand()
      at += 1
      if (character === '\n') skipHeredocs()
    } else {
      if (/\s/.test(character)) endWord()
      else grow(character)
      at += 1
    }
  }
  endCommand()
  if (commands.length > 1) features.add('multi')
  return { commands, redirections, features }
}
