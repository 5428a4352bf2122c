const isBlank = (character: string | undefined) => character === ' ' || character === '\t'

/** Splits a command line as Windows programs do: the program by rules of its own, then arguments with escaped quotes. */
export function splitWindowsCommandLine(line: string): string[] {
  let at = 0
  const skipBlanks = () => {
    while (isBlank(line[at])) at += 1
  }
  skipBlanks()
  if (at === line.length) return []

  const program = line[at] === '"' ? /^"([^"]*)"?/.exec(line.slice(at)) : /^([^ \t]*)/.exec(line.slice(at))
  const argv = [program?.[1] ?? '']
  at += program?.[0].length ?? 0

  for (skipBlanks(); at < line.length; skipBlanks()) {
    let arg = ''
    let quoted = false
    while (at < line.length && (quoted || !isBlank(line[at]))) {
      const backslashes = /^\\*/.exec(line.slice(at))?.[0].length ?? 0
      at += backslashes
      if (line[at] !== '"') {
        arg += '\\'.repeat(backslashes)
        if (backslashes === 0) arg += line[at++]
        continue
      }
      arg += '\\'.repeat(backslashes / 2)
      const isLiteral = backslashes % 2 === 1
      if (isLiteral || (quoted && line[at + 1] === '"')) {
        arg += '"'
        at += isLiteral ? 1 : 2
      } else {
        quoted = !quoted
        at += 1
      }
    }
    argv.push(arg)
  }
  return argv
}

/**
 * Arguments as one text, which a program splits into the same ones again. What the command interpreter gets behind `/s /c`
 * stays as it is, since there a backslash escapes no quote.
 */
export function joinWindowsArguments(args: readonly string[]): string {
  const isForInterpreter = (at: number) => args[at - 2] === '/s' && args[at - 1] === '/c'
  return args.map((arg, at) => (isForInterpreter(at) ? arg : quoteArgument(arg))).join(' ')
}

const quoteArgument = (arg: string) =>
  /^[^\s"]+$/.test(arg) ? arg : `"${arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`

/**
 * The arguments with which Windows' command interpreter runs a command. Several lines are joined, since it would run
 * only the first of them.
 */
export const interpreterArguments = (command: string): string[] => {
  const lines = command.trim().split(/\s*\r?\n\s*/)
  return ['/d', '/s', '/c', `"${lines.join(' & ')}"`]
}
