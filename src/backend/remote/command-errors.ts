/** One message of a headline and what a program said, such as the end of its error output. */
export const withDetails = (message: string, details: string): string =>
  details.trim() ? `${message}: ${details.trim()}` : message

const redacted = '[REDACTED]'

export const redactPassword = (text: string, password: string | undefined): string =>
  password ? text.replaceAll(password, redacted) : text

/** Also where a text that was cut off ends in the middle of the password. */
export function redactCutPassword(text: string, password: string): string {
  const whole = redactPassword(text, password)
  for (let length = Math.min(whole.length, password.length - 1); length >= shortestPart; length--) {
    if (whole.endsWith(password.slice(0, length))) return whole.slice(0, -length) + redacted
  }
  return whole
}

const shortestPart = 4
