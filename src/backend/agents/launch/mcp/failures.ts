import { stripVTControlCharacters } from 'node:util'
import { clipText } from '#common/text/clip-text.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'

const longestMessage = 200
/**
 * How long a value must be to be blanked as a secret. Shorter ones, such as `1` or `true`, are none, and blanking them
 * would garble the message.
 */
const shortestSecret = 6

/** A failure as a page may read it, without the secrets. */
export function describeFailure(err: unknown, secrets: readonly string[] = []): string {
  const blanked = secrets
    .filter((secret) => secret.length >= shortestSecret)
    .reduce((text, secret) => text.replaceAll(secret, '[redacted]'), errorMessage(err))
  return clipText(redactSecrets(blanked), longestMessage)
}

/** The line of a failed command's output that says why. */
export function findErrorLine(output: string): string | undefined {
  const lines = stripVTControlCharacters(output)
    .split(/[\r\n]+/)
    .map((line) => line.trim())
  const line = lines.find((one) => /\b(error|failed|cannot|couldn't|no mcp server|not found)\b/i.test(one))
  return line && describeFailure(line)
}
