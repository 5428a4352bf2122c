import { maxStderrTailLength } from '#common/records/launch-failure.ts'
import { isSensitiveFieldName, redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'

const maxLines = 20

/**
 * The end of a failed program's error output, fit to be stored and sent to support: the home folder reads `~`, and
 * secrets are blanked.
 */
export function redactHomePaths(text: string, homeFolder: string): string {
  const output = redactOutputSecrets(replaceHome(text.replace(/\r\n?/g, '\n'), homeFolder))
  const lines = output
    .split('\n')
    .map((line) => line.trimEnd())
    .filter(Boolean)
    .slice(-maxLines)
  while (lines.length > 1 && lines.join('\n').trim().length > maxStderrTailLength) lines.shift()
  return lines.join('\n').trim().slice(-maxStderrTailLength)
}

/** Replaces the home folder by `~`, also where programs write it with other slashes, or doubled ones in quotes. */
function replaceHome(text: string, homeFolder: string): string {
  const home = homeFolder.replace(/[\\/]+$/, '')
  if (home.length < 2) return text
  const ignoresCase = /^[a-z]:|\\/i.test(home)
  const segments = home.split(/[\\/]+/).map((segment) => RegExp.escape(segment))
  const pattern = segments.join('[\\\\/]+')
  // A longer name is another folder, but a full stop may also end a sentence.
  return text.replace(new RegExp(`${pattern}(?![.-]*[\\p{L}\\p{N}_])`, ignoresCase ? 'giu' : 'gu'), '~')
}

const assignment = /([\w.-]+)(["']?\s*[=:]\s*)("[^"]*"|'[^']*'|[^\s"',;]+)/g
const longToken = /(?<![\w./\\+=-])(?:eyJ[\w-]+(?:\.[\w-]+)+|[\w+=-]{32,})(?![\w./\\+=-])/g

function redactOutputSecrets(text: string): string {
  return redactSecrets(text)
    .replace(assignment, (whole: string, key: string, separator: string) =>
      isSensitiveFieldName(key) ? `${key}${separator}[redacted]` : whole,
    )
    .replace(longToken, (token: string) => (isHarmlessToken(token) ? token : '[redacted]'))
}

/**
 * Whether a long token is no secret: digests and ids keep to one case, and names of compiled functions begin with a
 * mark of their own.
 */
function isHarmlessToken(token: string): boolean {
  return /^_(?:ZN|R)/.test(token) || !(/[a-z]/.test(token) && /[A-Z]/.test(token) && /\d/.test(token))
}
