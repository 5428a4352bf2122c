/** Joins a headline with what a program said, such as the end of its error output. */
export const withDetails = (message: string, details: string): string =>
  details.trim() ? `${message}: ${details.trim()}` : message

/** Explains why a command failed on a host where somebody was signed in already, with what it printed until then. */
export const explainExit = (code: number | null, said: string): string =>
  code === lostConnectionCode ? `The connection to the host was lost. Try again.\n${said}`.trim() : said.trim()

/** The exit code of ssh itself. ssh says nothing else when its master connection breaks. */
const lostConnectionCode = 255

const redacted = '[REDACTED]'

export const redactPassword = (text: string, password: string | undefined): string =>
  password ? text.replaceAll(password, redacted) : text

/** Blanks the password in a text that was cut off, also where the cut goes through the password. */
export function redactCutPassword(text: string, password: string): string {
  const whole = redactPassword(text, password)
  for (let length = Math.min(whole.length, password.length - 1); length >= shortestPart; length--) {
    if (whole.endsWith(password.slice(0, length))) return whole.slice(0, -length) + redacted
  }
  return whole
}

const shortestPart = 4
