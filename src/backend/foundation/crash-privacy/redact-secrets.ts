const quoted = (quote: string) => `${quote}[^${quote}\\\\]*(?:\\\\[\\s\\S][^${quote}\\\\]*)*`
const argumentValue = `"[^"]*"|'[^']*'`
const secretKeys =
  'access_token|refresh_token|id_token|api_key|api-key|apikey|client_secret|secret|password|passphrase|token'

/** The rules are applied in this order, each to the result of the one before. */
const rules: readonly [pattern: RegExp, replacement: string][] = [
  // A `pat` field; its value may be cut off by the end of the text.
  [
    new RegExp(`((["'])pat\\2\\s*:\\s*)(?:${quoted('"')}(?:"|\\\\?$)|${quoted("'")}(?:'|\\\\?$))`, 'gi'),
    '$1"[redacted]"',
  ],
  [/\bBearer\s+[A-Za-z0-9._\-+/=]+/g, 'Bearer [redacted]'],
  [/\bBasic\s+[A-Za-z0-9+/=_-]+/g, 'Basic [redacted]'],
  [new RegExp(`--token=(?:${argumentValue}|[^\\s"'\`]+)`, 'g'), '--token=[redacted]'],
  [new RegExp(`--token\\s+(?:${argumentValue}|(?!-)[^\\s"'\`]+)`, 'g'), '--token [redacted]'],
  [/\bgh[pousr]_[A-Za-z0-9]{16,}/g, '[redacted]'],
  [/\bgithub_pat_[A-Za-z0-9_]{20,}/g, '[redacted]'],
  [/\bglpat-[A-Za-z0-9_.-]{19,}[A-Za-z0-9_-]/g, '[redacted]'],
  [/\blin_api_[A-Za-z0-9]{20,}/g, '[redacted]'],
  [/\bATATT[A-Za-z0-9_=-]{20,}/g, '[redacted]'],
  [/\b(oauth_token=\\?")[^"\\]*/g, '$1[redacted]'],
  [/\bxox[abprs]-[A-Za-z0-9-]{10,}/g, '[redacted]'],
  [/\bsk-(?:ant-[A-Za-z0-9_-]+|[A-Za-z0-9_-]{20,})/g, '[redacted]'],
  [/\b(X-Api-Key|X-Auth-Token|Api-Key|Auth-Token)\b\s*[:=]\s*[^\s,;]+/gi, '$1: [redacted]'],
  // A password may hold an at sign itself, so everything up to the last one goes.
  [/([a-z][a-z0-9+.-]{0,31}:\/\/)(?:[^/\s@]*@)+/gi, '$1[redacted]@'],
  [new RegExp(`("(?:${secretKeys})"\\s*:\\s*)${quoted('"')}"`, 'gi'), '$1"[redacted]"'],
  // Sign-in codes and tokens in an address.
  [new RegExp(`([?&#](?:${secretKeys}|pat|code)=)[^&#\\s"'<>\`]+`, 'gi'), '$1[redacted]'],
]

/** Blanks the credentials in a free text: an error message, a command line, the output of a program. */
export function redactSecrets(text: string): string {
  return rules.reduce((current, [pattern, replacement]) => current.replace(pattern, replacement), text)
}

const secretNameEndings =
  /(?:token|secret|password|passwd|passphrase|apikey|privatekey|authorization|cookie|credentials?)$|^pat$/

/** Whether a field of this name holds a credential, in any spelling: `accessToken`, `GITHUB_TOKEN`, `x-api-key`. */
export function isSensitiveFieldName(name: string): boolean {
  return secretNameEndings.test(name.replace(/[^A-Za-z0-9]/g, '').toLowerCase())
}
